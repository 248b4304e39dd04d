// A finished control table for the types of a test, laid out as generated code has it.
//
// DEFAULT values and information objects are built once, through the library's own sinks, in memory that
// belongs to the table.
#pragma once

#include <deque>
#include <functional>

#include "core/world.h"
#include "support/constraint.h"
#include "support/exer_table.h"
#include "support/type_set.h"

namespace qorvun::test {

using Link = std::function<void(ZeqGlobal*)>;

struct TableOptions {
    std::vector<Link> links = {};  // what the init routine calls: zeqLinkBer, ...
    // Every extensible type gets a last component, "unknown", for the extensions that it doesn't know.
    bool relaySafe = false;
    bool identifiesPdus = false;  // by their outermost tags
    uint16_t flags = 0x4011;      // has names, constraints, open types
    uint32_t builtFor = 0x1F5BF;  // a bit for each of the rules; 0: the library's own choice
};

class Table {
public:
    // The types become PDU 1, 2, ...; what they are made of needs no mention.
    explicit Table(std::vector<Type> pdus, TableOptions options = {});
    Table(const Table&) = delete;
    Table& operator=(const Table&) = delete;

    operator ControlTable*() { return &header_; }
    const ControlTable* operator->() const { return &header_; }

    static Table& of(ZeqGlobal* record) { return *static_cast<Header*>(record->controlTable)->owner; }
    ExerTable& exer() { return exer_.value(); }  // of a table that is linked with Exer{}

    unsigned index(const Type& type) const { return types_.index(type); }
    int pdu(const Type& type) const { return static_cast<int>(types_.pdu(type)); }

private:
    friend class TableWriter;
    friend class ConstraintWriter;

    // A value in a constraint. It is built last, like a DEFAULT; its place takes a copy of it or its address.
    struct Operand {
        unsigned type;
        std::string text;
        uint8_t* place;
        bool byAddress;
        bool isOperand = false;  // its address replaces that of the place
    };

    struct Header : ControlTable {
        Table* owner;
    };
    static void initialise(ZeqGlobal* record);
    void add_values();
    void* room(uint64_t size) { return rooms_.emplace_back((size + 7) / 8 + 1).data(); }

    TypeSet types_;
    TableOptions options_;
    Header header_{};
    std::optional<ExerTable> exer_;

    std::vector<uint16_t> pduMap_;
    std::vector<TypeRecord> typeRecords_;
    std::vector<FieldRecord> fields_;
    std::vector<std::string> defaults_;  // value texts, by field
    std::vector<Slot> slots_;
    std::vector<uint16_t> tagTable_;
    std::vector<uint16_t> componentTags_;
    std::vector<ConstraintRecord> constraints_;
    std::vector<ComponentsEntry> componentsEntries_;
    std::vector<Operand> operands_;
    std::vector<ObjectSetRecord> objectSets_;
    std::vector<uint16_t> objectSetFlags_;
    std::vector<TimePropertyTable> timeProperties_;
    ExtParmsBlock extParms_{};

    std::deque<std::string> texts_;
    std::deque<std::vector<uint64_t>> rooms_;
};

}  // namespace qorvun::test
