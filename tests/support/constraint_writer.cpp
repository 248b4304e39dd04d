/*
 * Turns the constraints of a type spec into the flat records that a control table holds.
 * add_constraints joins what the spec states into one constraint, records_of makes a list of
 * records of it, and operand_of fills in their operands, coming back to records_of for lists
 * inside of lists. Inner lists are thus in the table before the list that refers to them. Values
 * that can't be written as plain numbers are queued in operands_ for Table::add_values to build.
 * Type and field records have to be there first, since operands look fields up by name.
 */
#include "support/constraint_writer.h"

#include <algorithm>
#include <stdexcept>

namespace qorvun::test {

namespace {

// Without an operator given, the record stands as the last of its list, as in the one-record lists
// below.
ConstraintRecord record_of(uint8_t kind, uint64_t operand, Operator op = Operator::Last) {
    return {.op = static_cast<uint8_t>(op), .kind = kind, .operand = {.number = operand}};
}

// The bounds as a constraint; PER's have their own kinds.
Constraint range_of(const Bounds& bounds, bool isSigned) {
    // A bound is 64 bits whose sign depends on the type: all ones read as -1 if isSigned, else as
    // 18446744073709551615.
    const auto text = [&](uint64_t n) {
        return isSigned ? std::to_string(static_cast<int64_t>(n)) : std::to_string(n);
    };
    return is::range(text(bounds.lower), bounds.open ? "MAX" : text(bounds.upper));
}

// Gives 64 bits, of which the caller stores the low width octets. The width has to be 1 to 8, as a
// shift by 64 is undefined. std::stoull takes a minus sign and wraps, so "-5" becomes 2^64 - 5,
// whose low octets are -5 in two's complement. Text that doesn't start with a number throws.
uint64_t native_number(const std::string& text, unsigned width, bool isSigned) {
    // Width 1 leaves 255 after the first shift and 127 after the second, if signed; ~127 is then
    // -128 for MIN.
    const uint64_t largest = ~uint64_t{0} >> (64 - 8 * width) >> (isSigned ? 1 : 0);
    if (text == "MAX") return largest;
    if (text == "MIN") return isSigned ? ~largest : 0;
    return std::stoull(text);
}

}  // namespace

// A type without constraints returns early: its flags stay as they were, and its list index stays
// 0, the empty record that TableWriter::write puts first.
void ConstraintWriter::add_constraints(unsigned typeIndex) {
    const Subject subject{typeIndex};
    const TypeSpec& spec = spec_of(subject);
    const bool isSigned = spec.kind != Kind::UnsignedInteger;
    // The extension mark goes around a range but inside of a size, which becomes
    // is::size(is::extensible(range)). The other constraints aren't marked here.
    const auto marked = [&](const Constraint& root) {
        return spec.isExtensible ? is::extensible(root) : root;
    };

    std::vector<Constraint> all;
    if (spec.statedRange) all.push_back(marked(range_of(*spec.statedRange, isSigned)));
    if (spec.statedSize) all.push_back(is::size(marked(range_of(*spec.statedSize, false))));
    if (!spec.statedAlphabet.empty()) all.push_back(is::from(spec.statedAlphabet));
    // Other kinds of open type name their inner type in the type record; add_open_type does that.
    if (spec.kind == Kind::OpenType && !spec.inner.empty()) all.push_back(is::holding(spec.inner.front()));
    if (spec.relation) all.push_back(is::related(*spec.relation));
    for (const auto& constraint : spec.constraints) all.push_back(*constraint);
    if (all.empty()) return;

    Constraint whole = all.front();
    for (const Constraint& next : std::span(all).subspan(1)) whole = whole & next;
    // Held back until the end of the method: operand_of appends inner lists to the table on the
    // way, and this list has to stay in one piece.
    std::vector<ConstraintRecord> records = records_of(whole, subject);

    // The bounds for PER go in front, marked as passed over. A range wins over a size; with just a
    // size the subject is the lengths, so the numbers are unsigned. Of 5..MAX just the 5 is kept,
    // under a kind of its own.
    if (const auto& bounds = spec.range ? spec.range : spec.size) {
        const Constraint range = range_of(*bounds, spec.range && isSigned);
        const Subject bounded{typeIndex, !spec.range};
        records.insert(records.begin(),
                       bounds->open
                           ? record_of(ZEQ_CK_PER_LOWER_BOUND,
                                       add_values(is::value(range->texts[0]), bounded), Operator::PassedOver)
                           : record_of(ZEQ_CK_PER_RANGE, add_values(range, bounded), Operator::PassedOver));
        t.typeRecords_[typeIndex].flags |= 0x0080;
    }
    t.typeRecords_[typeIndex].flags |= 0x0040;
    t.typeRecords_[typeIndex].constraints = append(records);
}

// A constraint without operators makes a list of one. Otherwise part i goes with operators[i], so
// there have to be at least as many operators as parts.
std::vector<ConstraintRecord> ConstraintWriter::records_of(const Constraint& c, Subject subject) {
    if (c->operators.empty()) return {record_of(c->kind, operand_of(c, subject))};
    std::vector<ConstraintRecord> records;
    for (size_t i = 0; i < c->parts.size(); ++i)
        records.push_back(record_of(c->parts[i]->kind, operand_of(c->parts[i], subject),
                                    static_cast<Operator>(c->operators[i])));
    return records;
}

// Adds the list as one block and returns the index of its first record. Indexes have 16 bits, so
// that two fit into an operand side by side; the table has to stay within 65536 records.
uint16_t ConstraintWriter::append(const std::vector<ConstraintRecord>& records) {
    const auto index = static_cast<uint16_t>(t.constraints_.size());
    t.constraints_.insert(t.constraints_.end(), records.begin(), records.end());
    return index;
}

// Copies the data into the table's room, so a caller may pass its locals, and returns the address
// of the copy as an operand.
uint64_t ConstraintWriter::keep(const void* data, size_t size) {
    return reinterpret_cast<uint64_t>(memcpy(t.room(size), data, size));
}

// Depending on the kind, an operand is an index, two packed indexes, an address in the table's
// room, or the number that came with the constraint. The subject changes on the way down, to
// lengths or to the element type, and decides how the values further in are written.
uint64_t ConstraintWriter::operand_of(const Constraint& c, Subject subject) {
    switch (c->kind) {
        case ZEQ_CK_SINGLE_VALUE:
        case ZEQ_CK_VALUE_RANGE:
        case ZEQ_CK_VALUE_RANGE_LOWER_OPEN:
        case ZEQ_CK_VALUE_RANGE_UPPER_OPEN:
        case ZEQ_CK_VALUE_RANGE_OPEN:
            return add_values(c, subject);
        case ZEQ_CK_RECURRENCE_RANGE:
            // Recurrences are counts and not values of the type, so they are written as lengths
            // are.
            return add_values(c, {subject.type, true});
        case ZEQ_CK_CONTAINED_SUBTYPE:
        case ZEQ_CK_DURATION_COMPONENTS:
            return types.index(*c->type);
        case ZEQ_CK_OPEN_TYPE_PDU:
            return types.pdu(*c->type);
        case ZEQ_CK_NESTED:
            // Relies on c having operators: records_of then goes through the parts, while without
            // operators it would come back here for the same c without end.
            return add_list(c, subject);
        case ZEQ_CK_SIZE:
            return add_list(c->parts[0], {subject.type, true});
        case ZEQ_CK_SINGLE_TYPE:
            // The first of a list type is the index of its element type, as add_type sets it, so
            // the inner constraint is about the elements.
            return add_list(c->parts[0], {t.typeRecords_[subject.type].first});
        case ZEQ_CK_EXTENSIBLE: {
            // Root list 5 with additions 9 gives 0x90005. A high half of 0 means no additions, as
            // record 0 is the empty one.
            const uint64_t root = add_list(c->parts[0], subject);
            return root | (c->parts.size() > 1 ? uint64_t{add_list(c->parts[1], subject)} << 16 : 0);
        }
        case ZEQ_CK_FULL_COMPONENTS:
        case ZEQ_CK_PARTIAL_COMPONENTS:
            return add_entries(c, subject);
        case ZEQ_CK_PERMITTED_ALPHABET: {
            // The 16-bit length is stored over the two blanks, in front of the characters: 3
            // characters take 5 octets.
            std::string counted = "  " + c->texts[0];
            store(counted.data(), static_cast<uint16_t>(c->texts[0].size()));
            return keep(counted.data(), counted.size());
        }
        case ZEQ_CK_PLANE_ALPHABET: {
            const std::string& codes = c->texts[0];
            // The codes are copied before the structure, which holds the address of their copy.
            const PlaneAlphabet plane{static_cast<uint32_t>(c->operand), 0,
                                      static_cast<uint16_t>(codes.size()),
                                      reinterpret_cast<const uint8_t*>(keep(codes.data(), codes.size()))};
            return keep(&plane, sizeof plane);
        }
        case ZEQ_CK_MULTI_PLANE_ALPHABET:
        case ZEQ_CK_PATTERN: {
            const std::vector<uint32_t> words =
                c->kind == ZEQ_CK_PATTERN ? c->words : compiled_alphabet(c->ranges, false);
            return keep(words.data(), words.size() * sizeof(uint32_t));
        }
        case ZEQ_CK_PROPERTY_SETTINGS: {
            // An index and not an address, since timeProperties_ may still grow and move.
            const uint64_t first = t.timeProperties_.size();
            t.timeProperties_.insert(t.timeProperties_.end(), c->words.begin(), c->words.end());
            return first << 16 | c->operand;
        }
        case ZEQ_CK_TABLE:
            return field_in_set(*c->relation);
        case ZEQ_CK_COMPONENT_RELATION:
            return add_relation(c, subject);
        default:
            return c->operand;
    }
}

// ---- values

void ConstraintWriter::add_value(Subject subject, std::string text, uint8_t* place, bool byAddress) {
    // Writes a number into place at once. Other text is queued, because it takes the library,
    // running on a written table, to parse it.
    const TypeSpec& spec = spec_of(subject);
    const bool isOpenEnd = text == "MIN" || text == "MAX";
    // An integer that starts in lower case is a value's name and is queued too. Lengths are taken
    // as unsigned numbers whatever the type.
    if (subject.lengths || (traits_of(spec.kind).family == Family::Integer && !islower(text[0])))
        return put_uint(place, spec.width,
                        native_number(text, spec.width, !subject.lengths && spec.kind == Kind::Integer));
    // An open end has no value to build, so nothing is queued and place stays as it was.
    if (isOpenEnd && spec.kind == Kind::HugeInteger) return;
    // The value notation of REAL has these words for its ends, but neither MIN nor MAX.
    if (isOpenEnd) text = text == "MIN" ? "MINUS-INFINITY" : "PLUS-INFINITY";
    // ASN.1 writes time values between quotes.
    if (spec.kind == Kind::Time && !text.starts_with('"')) text = '"' + text + '"';
    t.operands_.push_back({subject.type, std::move(text), place, byAddress});
}

// Numbers lie side by side; of other bounds, their addresses do. The operand of a single value that is no
// number is replaced when that has been built.
uint64_t ConstraintWriter::add_values(const Constraint& c, Subject subject) {
    const TypeSpec& spec = spec_of(subject);
    const bool isNumber = subject.lengths || spec.kind == Kind::Real ||
                          traits_of(spec.kind).family == Family::Integer ||
                          traits_of(spec.kind).family == Family::Enumerated;
    const size_t step = isNumber ? spec.width : sizeof(void*);
    // Room for two, even if there is one value. The numbers 1..10 in width 4 lie at octets 0 and
    // 4.
    auto* const room = static_cast<uint8_t*>(t.room(2 * step));
    for (size_t i = 0; i < c->texts.size(); ++i) add_value(subject, c->texts[i], room + i * step, !isNumber);
    // Until then the record's operand is the address of this room. Table::add_values searches the
    // records for that address to put the value's own in its place.
    if (!isNumber && c->texts.size() == 1) t.operands_.back().isOperand = true;
    return reinterpret_cast<uint64_t>(room);
}

// ---- components

std::optional<uint16_t> ConstraintWriter::find_field(const TypeRecord& parent,
                                                     const std::string& name) const {
    // The flag is tested first, because add_fields sets name to the next free slot even for a
    // nameless field, and that slot may hold something else.
    for (uint64_t i = parent.first; i < parent.first + parent.count; ++i)
        if (t.fields_[i].flags & 0x02 &&
            name == static_cast<const char*>(t.slots_[t.fields_[i].name].address))
            return static_cast<uint16_t>(i);
    return std::nullopt;
}

// For "a.b" this finds a in parent, then b in the type of a, and so on for further dots. The
// result is an index into the whole field table, not a position within parent.
uint16_t ConstraintWriter::field_named(const TypeRecord& parent, const std::string& name) const {
    if (const size_t dot = name.find('.'); dot != name.npos) {  // of an object inside of an object
        const FieldRecord& outer = t.fields_[field_named(parent, name.substr(0, dot))];
        return field_named(t.typeRecords_[outer.type], name.substr(dot + 1));
    }
    if (const auto field = find_field(parent, name)) return *field;
    throw std::invalid_argument("a constraint names a field that isn't there: " + name);
}

// Entries are gathered locally, since add_list may add entries of inner constraints that would
// otherwise fall between them. At least one component is needed, as the last entry gets a mark.
uint64_t ConstraintWriter::add_entries(const Constraint& c, Subject subject) {
    std::vector<ComponentsEntry> entries;
    for (const OnComponent& on : c->components) {
        const uint16_t field = field_named(t.typeRecords_[subject.type], on.name);
        entries.push_back({static_cast<uint8_t>(on.presence),
                           static_cast<uint8_t>(on.inner ? ZEQ_ENTRY_HAS_LIST : 0), field,
                           on.inner ? add_list(*on.inner, {t.fields_[field].type}) : uint16_t{0}});
    }
    // Brings the entries into the order of the field records, whatever order the constraint names
    // them in; the mark for the last one has to wait for this.
    std::ranges::sort(entries, {}, &ComponentsEntry::field);
    entries.back().flags |= ZEQ_ENTRY_LAST;
    const uint64_t first = t.componentsEntries_.size();
    t.componentsEntries_.insert(t.componentsEntries_.end(), entries.begin(), entries.end());
    return first;
}

// ---- object sets

// The component that selects, preferably beside the constrained one; that structure then opens the scope in
// which the two find each other. A test sets the scope's flag itself when they lie in different ones.
uint16_t ConstraintWriter::selecting_field(Subject subject, const std::string& name) {
    // Holds the latest match, used if no structure has both the named component and a field of the
    // constrained type. The scope flag isn't touched then.
    std::optional<uint16_t> elsewhere;
    for (TypeRecord& type : t.typeRecords_) {
        if (traits_of(static_cast<Kind>(type.kind)).family != Family::Components) continue;
        const std::optional<uint16_t> field = find_field(type, name);
        if (!field) continue;
        elsewhere = field;
        for (uint64_t i = type.first; i < type.first + type.count; ++i)
            if (t.fields_[i].type == subject.type) {
                if (!numbers_scope(type)) type.flags |= 0x0100;
                return *field;
            }
    }
    if (!elsewhere) throw std::invalid_argument("a relation names a component that isn't there: " + name);
    return *elsewhere;
}

// Field 7 in set 2 gives 0x20007. The set has to be one of types.object_sets(); if it were not
// found, the position would be one past the last.
uint64_t ConstraintWriter::field_in_set(const Relation& relation) const {
    const auto& sets = types.object_sets();
    const auto set = static_cast<uint64_t>(std::ranges::find(sets, relation.set) - sets.begin());
    return field_named(t.typeRecords_[types.index(relation.set->objectClass)], relation.type) | set << 16;
}

uint64_t ConstraintWriter::add_relation(const Constraint& c, Subject subject) {
    const Relation& relation = *c->relation;
    const uint16_t row[] = {selecting_field(subject, relation.component),
                            field_named(t.typeRecords_[types.index(relation.set->objectClass)], relation.key),
                            static_cast<uint16_t>(c->operand)};
    t.fields_[row[0]].flags |= 0x10;
    // For an outer field the operand is the address of all three numbers. Otherwise the two field
    // indexes are packed into it, and the third number isn't used.
    const uint64_t path =
        append({record_of(c->row, c->row == ZEQ_CK_RELATION_OUTER_FIELD ? keep(row, sizeof row)
                                                                        : row[0] | uint64_t{row[1]} << 16)});
    const uint64_t target = append({record_of(ZEQ_CK_COMPONENT_RELATION, field_in_set(relation))});
    // Both halves are indexes of one-record lists: the low one leads to the selecting component,
    // the high one to the field and the object set.
    return path | target << 16;
}

}  // namespace qorvun::test
