// The constraint records of a control table whose types and fields are written.
#pragma once

#include "support/constraint.h"
#include "support/control_table.h"

namespace qorvun::test {

// TableWriter::write makes one per type, after all type records are written. It owns nothing: both
// references lead into the table, which has to outlive it and is the state that the private
// methods share while they call one another.
class ConstraintWriter {
public:
    explicit ConstraintWriter(Table& table) : t(table), types(table.types_) {}

    void add_constraints(unsigned typeIndex);

private:
    // What a list constrains: values of a type, or their lengths.
    struct Subject {
        unsigned type;
        // Set for sizes, recurrences and PER's size bounds; numbers are then unsigned, whatever
        // the type.
        bool lengths = false;
    };

    // One index serves both the specs and typeRecords_, since TableWriter adds the records in the
    // order of types().
    const TypeSpec& spec_of(Subject subject) const { return types[types.types()[subject.type]]; }

    std::vector<ConstraintRecord> records_of(const Constraint& constraint, Subject subject);
    uint16_t append(const std::vector<ConstraintRecord>& records);
    // The index fits into half an operand, which operand_of relies on when it packs two.
    uint16_t add_list(const Constraint& constraint, Subject subject) {
        return append(records_of(constraint, subject));
    }
    uint64_t operand_of(const Constraint& constraint, Subject subject);
    uint64_t keep(const void* data, size_t size);

    void add_value(Subject subject, std::string text, uint8_t* place, bool byAddress);
    uint64_t add_values(const Constraint& constraint, Subject subject);
    uint64_t add_entries(const Constraint& constraint, Subject subject);

    std::optional<uint16_t> find_field(const TypeRecord& parent, const std::string& name) const;
    uint16_t field_named(const TypeRecord& parent, const std::string& name) const;
    uint16_t selecting_field(Subject subject, const std::string& name);
    uint64_t field_in_set(const Relation& relation) const;
    uint64_t add_relation(const Constraint& constraint, Subject subject);

    Table& t;
    const TypeSet& types;
};

}  // namespace qorvun::test
