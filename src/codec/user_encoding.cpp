/*
 * Lets functions of the application write the text of values. remember() files the addresses of
 * values under the numbers that their types give, so it has to run before encode() meets a value
 * that refers to them. encode() looks up the function, passes that address along and marks the
 * work memory on both sides of the call, and release() uses the two marks to give the memory back.
 */
#include "codec/user_encoding.h"

#include "core/application_call.h"

namespace qorvun {

// Only JSON takes the one entry of a short name record for its function.
bool UserEncoding::has(const TypeRecord& type, unsigned flag) const {
    const bool takesShortForm = flag == flags_.function && flag == kJson.function;
    return has_own_entry(world_, type.name, flag) ||
           (takesShortForm && world_.userFunctions && is_short_form(type.name));
}

void UserEncoding::remember(const ValueRef& value) {
    constexpr unsigned kRemembered = 2;
    if (!has(value.type.record(), kRemembered)) return;
    const auto number = zeqGetUserFunction<uint64_t>(world_, value.type->name, kRemembered);
    if (number >= capacity_) {
        if (number > UINT32_MAX) fail(world_, Row::OutOfMemory, number);
        // Number 5 makes room for 2 * 5 + 8 = 18 entries. The new ones are null, so encode()
        // passes null for a number that was skipped, as it does for one beyond the capacity.
        const uint64_t capacity = 2 * number + 8;
        auto* const grown = static_cast<void**>(take_loose_piece(world_, capacity * sizeof(void*)));
        std::fill(std::copy_n(remembered_, capacity_, grown), grown + capacity, nullptr);
        if (remembered_) release_loose_piece(world_, remembered_);
        remembered_ = grown;
        capacity_ = capacity;
    }
    remembered_[number] = value.place;
}

UserEncodingResult UserEncoding::encode(const ValueRef& value) {
    const NameRecord* const name = value.type->name;
    const auto function = zeqGetUserFunction<UserFunctionTable>(world_, name, flags_.function);
    if (!function) fail(world_, Row::NullPointerInValue);
    UserEncodingResult result{};
    before_ = world_.work.mark;
    const int code = call_application(world_, [&] {
        if (!has(value.type.record(), flags_.reference))
            return reinterpret_cast<UserEncodingFunction>(function)(world_.record, value.place, &result,
                                                                    ZeqSafeWorkMalloc);
        const auto number = zeqGetUserFunction<uint64_t>(world_, name, flags_.reference);
        return reinterpret_cast<UserEncodingFunctionWithReference>(function)(
            world_.record, value.place, number < capacity_ ? remembered_[number] : nullptr, &result,
            ZeqSafeWorkMalloc);
    });
    behind_ = world_.work.mark;
    if (code > 0) fail(world_, Row::ApplicationError, code);
    if (!result.text) result.length = 0;
    return result;
}

void UserEncoding::release() {
    const WorkMark& now = world_.work.mark;
    // If the mark has moved since encode(), going back to before_ would also free what was taken
    // later, so the text stays.
    if (now.chunk == behind_.chunk && now.next == behind_.next) release_work(world_, before_);
}

}  // namespace qorvun
