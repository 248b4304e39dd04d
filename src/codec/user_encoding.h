// Values whose text a function of the application writes, and the earlier values that it may refer to.
#pragma once

#include "core/memory/memory.h"
#include "core/user_functions.h"
#include "model/value.h"
#include "qorvun/user_encoding.h"

namespace qorvun {

// One for each call of an encoder. Values are given as they lie behind their pointers.
class UserEncoding {
public:
    // The flags of a name record that give the function, and the number of the value it refers to.
    struct Flags {
        unsigned function;
        unsigned reference;
    };
    static constexpr Flags kXml{0, 1}, kJson{9, 10};

    UserEncoding(World& world, Flags flags) : world_(world), flags_(flags) {}

    // Most names have no flags at all: then neither remember() nor encodes() needs to be asked.
    static bool may_concern(const TypeRecord& type) {
        return type.name && static_cast<signed char>(*type.name) < 0x20 && *type.name;
    }

    // Keeps the value's address, if its type says that functions refer to it.
    void remember(const ValueRef& value);

    bool encodes(const TypeRecord& type) const { return has(type, flags_.function); }

    // Calls the function; its error ends the call. What a length of 0 means is for the rule to say.
    UserEncodingResult encode(const ValueRef& value);
    // The last text has been written. Its memory goes back, unless something newer lies on top of it.
    void release();

private:
    bool has(const TypeRecord& type, unsigned flag) const;

    World& world_;
    Flags flags_;
    void** remembered_ = nullptr;  // by number, in a piece that outlives marks
    uint64_t capacity_ = 0;
    WorkMark before_, behind_;  // the last text
};

}  // namespace qorvun
