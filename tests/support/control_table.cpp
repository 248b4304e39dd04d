/*
 * Builds a control table in memory from type specs, in steps whose order the constructor of Table
 * keeps. TableWriter first writes the records of types, fields, names, tags and constraints, and
 * points the header at them. Table::add_values then starts the library on this table and has it
 * parse the default values, constraint operands and information objects that are still text. At
 * the end, initialise becomes the header's routine, which gives a record the table's parameters
 * and links. Records refer to one another mostly by index, so the order in which they are added
 * matters throughout.
 */
#include "support/control_table.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <limits>
#include <stdexcept>

#include "codec/value_slot.h"
#include "core/call.h"
#include "qorvun/link.h"
#include "qorvun/variables.h"
#include "support/constraint_writer.h"
#include "support/value_layout.h"
#include "support/value_text.h"

namespace qorvun::test {

namespace {

bool is_list(Family family) {
    return family == Family::SetOf || family == Family::SequenceOf;
}

// Kinds described by field records. Contained needs those too, but callers ask for it separately.
bool has_components(Kind kind) {
    const Family family = traits_of(kind).family;
    return family == Family::Components || family == Family::Choice || kind == Kind::InfoObject;
}

// The alphabet that the packed rules need to know of each known-multiplier string.
std::string built_in_alphabet(unsigned universalTag) {
    const auto from = [](char first, char last) {
        std::string all;
        // Counted in an int: where char is signed, it can't go past 127, and the loop from 0 to
        // 127 would not end.
        for (int c = first; c <= last; ++c) all += static_cast<char>(c);
        return all;
    };
    switch (universalTag) {
        case 18:
            return " " + from('0', '9');
        case 19:
            return " '()+,-./" + from('0', ':') + "=?" + from('A', 'Z') + from('a', 'z');
        case 22:
            return from(0, 127);
        case 26:
            return from(32, 126);
        default:
            return "";
    }
}

// As UNALIGNED PER sends them.
unsigned bits_per_character(const TypeSpec& spec) {
    // The highest character index decides: NumericString has 11 characters and bit_width(10) is 4,
    // PrintableString has 74 and takes 7. A single character takes 0 bits. Ranges of a wide
    // alphabet, both ends included, replace the count. If no alphabet is known, the count is 0 and
    // a character takes its full unit.
    uint64_t count =
        spec.alphabet.empty() ? built_in_alphabet(spec.universalTag).size() : spec.alphabet.size();
    if (!spec.wideAlphabet.empty()) count = 0;
    for (const CharacterRange& range : spec.wideAlphabet) count += range.last - range.first + 1;
    return count ? static_cast<unsigned>(std::bit_width(count - 1)) : 8u * traits_of(spec.kind).unit;
}

// Octets in which the octet rules keep numbers of a range; 0: any number of octets (X.696 10).
unsigned fixed_octets(const Bounds& range) {
    const auto lower = static_cast<int64_t>(range.lower);
    const auto upper = static_cast<int64_t>(range.upper);
    if (range.open) return 0;
    for (const unsigned octets : {1u, 2u, 4u, 8u}) {
        // From a lower bound of 0 up the numbers are unsigned, and the upper bound decides alone;
        // below 0 both have to fit as signed numbers. So 0..255 takes 1 octet, but -1..255 takes
        // 2.
        const bool fits = lower >= 0 ? fits_unsigned(range.upper, octets)
                                     : fits_signed(lower, octets) && fits_signed(upper, octets);
        if (fits) return octets;
    }
    return 0;
}

// Bits of the offset from the lower bound, as the packed rules need them for HUGE INTEGERs; a range of
// exactly 256 values has a number of its own.
unsigned offset_bits(const Bounds& range) {
    // Unsigned subtraction gives the distance for negative bounds too: -1..1 gives 2, which takes
    // 2 bits. 0..254 takes 8 bits, 0..255 gives the special 256, and 0..256 takes 9.
    const uint64_t largest = range.upper - range.lower;
    return range.open ? 0 : largest == 255 ? 256 : static_cast<unsigned>(std::bit_width(largest));
}

// Packs the octets above the offset bits: a HUGE INTEGER of 0..255 gives 0x10100. An extensible
// range fixes no octets, as its additions may lie outside of it. spec.range has to be set.
uint64_t number_sizes(const TypeSpec& spec) {
    const uint64_t octets = spec.isExtensible ? 0 : fixed_octets(*spec.range);
    return octets << 16 | (spec.kind == Kind::HugeInteger ? offset_bits(*spec.range) : 0);
}

}  // namespace

// Fills the vectors of a Table. Lists are found by the index of their first entry alone, so the
// entries of a list have to be added without anything in between.
class TableWriter {
public:
    explicit TableWriter(Table& table) : t(table), types(table.types_), layout(types) {}

    void write() {
        t.slots_.emplace_back();  // index 0 means none, here and below
        t.tagTable_.push_back(0);
        t.constraints_.emplace_back();
        for (const Type& type : types.types()) add_type(types[type]);
        // A second pass, because constraints look up fields and element types of any type record,
        // including later ones.
        for (unsigned i = 0; i < types.types().size(); ++i) ConstraintWriter(t).add_constraints(i);
        for (const auto& set : types.object_sets()) {
            // The objects aren't there yet: first stays null until Table::add_values links them
            // in, while their number is already known.
            t.objectSets_.push_back({.first = nullptr,
                                     .classType = static_cast<uint16_t>(types.index(set->objectClass)),
                                     .index = nullptr,
                                     .bucketCount = 0,
                                     .reserved = {},
                                     .objectCount = static_cast<uint32_t>(set->objects.size())});
            t.objectSetFlags_.push_back(set->extensible ? 4 : 0);
        }
        for (const Type& pdu : types.pdus()) t.pduMap_.push_back(static_cast<uint16_t>(types.index(pdu)));
        // Takes addresses of the vectors' data, so it comes when they have stopped growing. After
        // this, entries may change in place, but none may be added to a vector that the header
        // points at.
        write_header();
    }

private:
    void write_header() {
        ControlTable& h = t.header_;
        // Stands before the addresses are taken, because pdu_lookup still adds to tagTable_.
        // Without a lookup it is -1, which no index can be.
        h.tagLookup = t.options_.identifiesPdus ? static_cast<int64_t>(pdu_lookup()) : -1;
        h.layoutVersion = 15;
        h.flags = static_cast<uint16_t>(t.options_.flags | (t.options_.relaySafe ? 0x1000 : 0));
        h.pduCount = static_cast<uint16_t>(t.pduMap_.size());
        h.typeCount = static_cast<uint16_t>(t.typeRecords_.size());
        h.pduMap = t.pduMap_.data();
        h.types = t.typeRecords_.data();
        h.fields = t.fields_.data();
        h.slots = t.slots_.data();
        h.tagTable = t.tagTable_.data();
        h.constraints = t.constraints_.data();
        h.withComponents = t.componentsEntries_.data();
        h.objectSets = t.objectSets_.data();
        h.objectSetCount = static_cast<uint16_t>(t.objectSets_.size());
        t.extParms_.compilerVersion = 1070;
        t.extParms_.words[5] = kListCountOffset;
        t.extParms_.words[6] = kLinkWidth;
        t.extParms_.words[7] = reinterpret_cast<uint64_t>(t.componentTags_.data());
    }

    // The address holds as long as the string stays where it is: short text may lie inside of the
    // string object, so moving that would change the address.
    const char* keep(const std::string& text) { return t.texts_.emplace_back(text).c_str(); }

    uint16_t add_slot(Slot slot) {
        t.slots_.push_back(slot);
        return static_cast<uint16_t>(t.slots_.size() - 1);
    }

    // ---- types

    void add_type(const TypeSpec& spec) {
        // Several members of a type record change their meaning with the family. first, for one,
        // is the index of the first field, of a list's element type, or of the slots for an
        // alphabet or names. The record is pushed at the end and lands at the type's index in
        // types.types().
        const KindTraits& traits = traits_of(spec.kind);
        const Structure structure =
            has_components(spec.kind) || spec.kind == Kind::Contained
                ? layout.structure(spec)
                : Structure{.width = spec.width, .dataOffset = layout.data_offset(spec)};
        TypeRecord r{};
        r.tags = add_tags(types.tags_of(spec));
        r.universalTag = spec.universalTag;
        r.name = spec.name.empty() ? nullptr : keep(spec.name);
        r.valueSize = layout.value(spec).size;
        // A start value: fields, lists and arcs replace it, while character strings and ranges add
        // their bits to it.
        r.count = spec.countBits;
        r.fieldWidth = static_cast<uint16_t>(structure.width);
        r.dataOffset = static_cast<uint16_t>(structure.dataOffset);
        r.flags = static_cast<uint16_t>(spec.typeFlags | (spec.isPointer ? 0x0001 : 0) |
                                        (spec.isExtensible ? 0x0004 : 0) | (spec.name.empty() ? 0x0020 : 0));
        r.kind = static_cast<uint32_t>(spec.kind);

        if (has_components(spec.kind) || spec.kind == Kind::Contained) {
            add_fields(spec, structure, r);
        } else if (is_list(traits.family)) {
            const Type& element = spec.inner.front();
            r.first = static_cast<uint16_t>(types.index(element));
            // The size of one element as it lies in the list, not the number of elements.
            r.count = layout.in_parent(element).size;
            if (!spec.elementName.empty()) r.universalTag = add_element_name(spec);
        } else if (traits.family == Family::Arcs) {
            r.count = spec.width;
        } else if (traits.family == Family::CharString) {
            r.first = add_alphabet(spec);
            r.count |= bits_per_character(spec);
        } else if (!spec.names.empty()) {
            r.first = add_names(spec);
        }
        if (spec.kind == Kind::Enumerated || spec.kind == Kind::UnsignedEnumerated) {
            if (!spec.isExtensible) r.flags |= 0x0010;
            if (!spec.additionNames.empty()) r.flags |= 0x0800;
        }
        if (traits.family == Family::OpenType) add_open_type(spec, r);
        if (spec.range) r.count |= number_sizes(spec);
        set_bound(spec, r);
        t.typeRecords_.push_back(r);
    }

    // Here too the meaning goes by family: a capacity, a sign, encoding rules or an index into
    // timeProperties_. Families without a case keep what they have, which for components and
    // choices is the count that add_fields made.
    void set_bound(const TypeSpec& spec, TypeRecord& r) {
        const KindTraits& traits = traits_of(spec.kind);
        const bool hasSize = spec.size && !spec.size->open;
        switch (traits.family) {
            case Family::BitString:
            case Family::OctetString:
            case Family::CharString:
            case Family::EncodedOid:
            case Family::Arcs:
            case Family::Any:
            case Family::SetOf:
            case Family::SequenceOf: {
                const bool inPlace = traits.storage == Storage::Inline ||
                                     traits.storage == Storage::Terminated ||
                                     traits.storage == Storage::Fixed || spec.kind == Kind::BitsInInteger;
                // There is a capacity if the size has an upper end, if the spec gives one, or if
                // the value lies in its parent and so needs a fixed amount of space. Encoded
                // storage has none in any case.
                const bool bounded = spec.store != Store::Encoded &&
                                     (hasSize || spec.capacity || spec.store == Store::EncodedInline ||
                                      (inPlace && !spec.isPointer));
                // Terminated strings need one more for the terminator, so a capacity of 5 is
                // written as 6.
                r.bound =
                    bounded ? layout.capacity(spec) + (traits.storage == Storage::Terminated ? 1 : 0) : kNone;
                if (bounded) r.flags |= 0x0010;
                // Relies on the order in Family: of the families listed above, those of strings
                // have to come first, with CharString as the last of them.
                const bool isString = traits.family <= Family::CharString;
                // SIZE(4) sets the flag. SIZE(1..4) doesn't, and neither does an extensible
                // SIZE(4), which admits other lengths.
                if (isString && hasSize && spec.size->lower == spec.size->upper && !spec.isExtensible)
                    r.flags |= 0x2000;
                if (isString && spec.size && spec.isExtensible) r.flags |= 0x0400;
                break;
            }
            case Family::HugeInteger:
                r.bound = spec.range && static_cast<int64_t>(spec.range->lower) >= 0 ? 0 : 1;  // 0: unsigned
                break;
            case Family::Contained:
                r.bound = spec.encodingRules;
                break;
            case Family::IsoTime:
                r.first = spec.timeParts;
                // Read before the entry is added, so it is the index of that entry.
                // ConstraintWriter adds to the same vector later, which leaves the index valid.
                r.bound = spec.fractionDigits ? t.timeProperties_.size() : kNone;
                if (spec.fractionDigits) t.timeProperties_.push_back(spec.fractionDigits);
                break;
            default:
                break;
        }
    }

    void add_open_type(const TypeSpec& spec, TypeRecord& r) {
        if (spec.packed) r.count = 2 | 16 << 8 | 8 << 16;
        // The number of a PDU, not a type index.
        if (spec.kind != Kind::OpenType) r.first = static_cast<uint16_t>(types.pdu(spec.inner.front()));
        if (spec.replacesTag) r.dataOffset |= 1;
    }

    // Appends the fields as one block and completes the type record with what can be counted on
    // the way: grouped fields go to r.bound, components with a bit in the preamble to
    // r.dataOffset.
    void add_fields(const TypeSpec& spec, const Structure& structure, TypeRecord& r) {
        std::vector<Member> components = types.components(spec);
        if (spec.kind == Kind::Contained) {
            // The two inner types act as nameless components. The PDU number of the second one
            // takes the place of the field width.
            components = {{"", spec.inner[0]}, {"", spec.inner[1]}};
            r.fieldWidth = static_cast<uint16_t>(types.pdu(spec.inner[1]));
        }
        r.first = static_cast<uint16_t>(t.fields_.size());
        r.count = components.size();
        int group = 0;
        uint8_t groupFlags = 0;
        for (size_t i = 0; i < components.size(); ++i) {
            const Member& component = components[i];
            // name is the next free slot. The component's name takes it and the default value's
            // slot follows; without a name the default takes it itself. Table::add_values finds
            // the default by this rule, so the two additions below have to keep their order.
            FieldRecord f{.offset = structure.offsets[i],
                          .type = static_cast<uint16_t>(types.index(component.type)),
                          .presence = structure.presence[i],
                          .name = static_cast<uint16_t>(t.slots_.size()),
                          .flags = component.flags};
            if (!component.name.empty()) {
                f.flags |= 0x02;
                add_slot({.address = keep(component.name)});
            }
            if (!component.defaultText.empty()) add_slot({});
            // Neighbouring groups differ in flag 0x08.
            if (component.group && component.group != group) groupFlags = groupFlags == 0x80 ? 0x88 : 0x80;
            // Components in groups 1, 1, 2, 3 get 0x80, 0x80, 0x88, 0x80, so a change of 0x08
            // tells where a group ends even if the next one follows directly.
            if (component.group) f.flags |= groupFlags;
            group = component.group;
            if (f.flags & 0x88) {
                // Counts the fields and not their groups.
                ++r.bound;
                r.flags |= 0x0800;
            }
            // Mandatory components and extension additions have no bit in the preamble, and
            // neither has a first component whose identification is fixed.
            const bool isInPreamble = !extension_addition(f) && !mandatory(f) &&
                                      !(i == 0 && spec.typeFlags & ZEQ_TYPE_FIXED_IDENTIFICATION);
            if (isInPreamble && traits_of(spec.kind).family == Family::Components) ++r.dataOffset;
            t.fields_.push_back(f);
            // Added even if empty: defaults_ runs parallel to fields_, and Table::add_values pairs
            // them by index.
            t.defaults_.push_back(component.defaultText);
        }
        if (spec.extensionStart) {
            // Shares dataOffset with the count of preamble bits, which has to stay below 2048 to
            // keep clear of this flag.
            r.dataOffset |= 0x0800;
            r.universalTag = add_component_tags(components, spec.extensionStart);
        }
        if (spec.kind == Kind::Choice) {
            // An alternative that is an untagged choice itself has several first tags, which all
            // lead to its number, counted from 1. The index of the lookup can stand in
            // universalTag because a choice has no universal tag.
            std::vector<std::pair<uint16_t, uint16_t>> alternatives;
            for (size_t i = 0; i < components.size(); ++i)
                for (const uint16_t tag : types.first_tags(components[i].type))
                    alternatives.emplace_back(tag, static_cast<uint16_t>(i + 1));
            r.universalTag = add_tag_lookup(std::move(alternatives));
        }
    }

    // The size is read after the addition, so this returns the field's index plus 1 and never 0.
    // add_type puts it in place of the list's universal tag. The empty default keeps defaults_
    // parallel to fields_.
    uint64_t add_element_name(const TypeSpec& spec) {
        const Type& element = spec.inner.front();
        t.fields_.push_back({.offset = 0,
                             .type = static_cast<uint16_t>(types.index(element)),
                             .presence = -1,
                             .name = add_slot({.address = keep(spec.elementName)}),
                             .flags = 0x02});
        t.defaults_.emplace_back();
        return t.fields_.size();
    }

    // ---- names and alphabets

    uint16_t add_name_list(const std::vector<NamedNumber>& names, unsigned width) {
        // Takes slots in a row: the number of names, the address of the values, then the names
        // themselves if flag 0x0001 is set. Three names make 5 slots, or 2 without the flag. The
        // values lie side by side, width octets for each.
        const uint16_t index = add_slot({.number = names.size()});
        auto* values = static_cast<uint8_t*>(t.room(names.size() * width));
        add_slot({.address = values});
        for (const NamedNumber& named : names) {
            put_uint(values, width, static_cast<uint64_t>(named.value));
            values += width;
            if (t.options_.flags & 0x0001) add_slot({.address = keep(named.name)});
        }
        return index;
    }

    uint16_t add_names(const TypeSpec& spec) {
        const bool isEnumerated = traits_of(spec.kind).family == Family::Enumerated;
        const uint16_t index = add_name_list(spec.names, isEnumerated ? 4 : spec.width);
        if (!spec.additionNames.empty()) {
            // The last addition stands for all that this version doesn't know.
            std::vector<NamedNumber> additions = spec.additionNames;
            additions.push_back({"unknown", -1});
            // Has to follow the first list directly, as its own index is given to no one.
            add_name_list(additions, 4);
        }
        return index;
    }

    // Three slots: the size, the characters and a table that starts with alphabetBase in 8 octets;
    // the 257 octets after it aren't written here. The result is 0, the empty slot, if no alphabet
    // is known, and also for UTF8String (tag 12) unless it has a wide alphabet.
    uint16_t add_alphabet(const TypeSpec& spec) {
        if (!spec.wideAlphabet.empty()) return add_compiled_alphabet(spec.wideAlphabet);
        // The conditional makes a temporary string, which the const reference keeps alive until
        // the method returns.
        const std::string& characters =
            spec.alphabet.empty() ? built_in_alphabet(spec.universalTag) : spec.alphabet;
        if (characters.empty() || spec.universalTag == 12) return 0;
        const uint16_t index = add_slot({.number = characters.size()});
        add_slot({.address = keep(characters)});
        void* const indexTable = t.room(8 + 257);
        store<uint64_t>(indexTable, spec.alphabetBase);
        add_slot({.address = indexTable});
        return index;
    }

    uint16_t add_compiled_alphabet(const std::vector<CharacterRange>& ranges) {
        const std::vector<uint32_t> words = compiled_alphabet(ranges, true);
        const size_t size = words.size() * sizeof(uint32_t);
        // 0x1000 stands where a plain alphabet has its size, and an empty slot fills the third
        // place, so both forms take three slots.
        const uint16_t index = add_slot({.number = 0x1000});
        add_slot({.address = memcpy(t.room(size), words.data(), size)});
        add_slot({});
        return index;
    }

    // ---- tags

    uint64_t add_tags(const std::vector<uint16_t>& tags) {
        // Without tags the index is 0, where write has put a count of 0. Two tags make three
        // entries: 2, then the tags in their order.
        if (tags.empty()) return 0;
        const uint64_t index = t.tagTable_.size();
        t.tagTable_.push_back(static_cast<uint16_t>(tags.size()));
        t.tagTable_.insert(t.tagTable_.end(), tags.begin(), tags.end());
        return index;
    }

    uint64_t add_tag_lookup(std::vector<std::pair<uint16_t, uint16_t>> pairs) {
        // Entries are the number of pairs, then tag and number in turn, by ascending tag. Pairs
        // with the same tag keep the order in which they came.
        std::ranges::stable_sort(pairs, {}, &std::pair<uint16_t, uint16_t>::first);
        const uint64_t index = t.tagTable_.size();
        t.tagTable_.push_back(static_cast<uint16_t>(pairs.size()));
        for (const auto& [tag, number] : pairs) {
            t.tagTable_.push_back(tag);
            t.tagTable_.push_back(number);
        }
        return index;
    }

    // The first tag of each component, if it has only one, and where unknown additions may stand.
    uint64_t add_component_tags(const std::vector<Member>& components, unsigned extensionStart) {
        // Component i has its tag at index + i, and the extension start follows the last one. A 0
        // stands for no tag as well as for several.
        const uint64_t index = t.componentTags_.size();
        for (const Member& component : components) {
            const std::vector<uint16_t> tags = types.first_tags(component.type);
            t.componentTags_.push_back(tags.size() == 1 ? tags.front() : 0);
        }
        t.componentTags_.push_back(static_cast<uint16_t>(extensionStart));
        return index;
    }

    // Has the same form as the lookup of a choice, with PDUs numbered from 1. A PDU with several
    // first tags has a pair for each.
    uint64_t pdu_lookup() {
        std::vector<std::pair<uint16_t, uint16_t>> pairs;
        for (size_t i = 0; i < types.pdus().size(); ++i)
            for (const uint16_t tag : types.first_tags(types.pdus()[i]))
                pairs.emplace_back(tag, static_cast<uint16_t>(i + 1));
        return add_tag_lookup(std::move(pairs));
    }

    Table& t;
    const TypeSet& types;
    ValueLayout layout;
};

// Gives the first link that holds an Exer, or null. The result points into options and is valid no
// longer than they are.
static const Exer* exer_link(const TableOptions& options) {
    for (const Link& link : options.links)
        if (const Exer* exer = link.target<Exer>()) return exer;
    return nullptr;
}

// types_ reads the parameter options, so it has to be initialised before options_ takes them over.
// The order of declaration in the class decides that, not the order written here. The Exer is
// looked up again afterwards, in the options that the table keeps.
Table::Table(std::vector<Type> pdus, TableOptions options)
    : types_(std::move(pdus), options.relaySafe, exer_link(options)), options_(std::move(options)) {
    TableWriter(*this).write();
    if (const Exer* exer = exer_link(options_)) exer_.emplace(types_, *exer);
    // While add_values runs, the header has a routine that does nothing, since what initialise
    // hands out isn't complete until the values are built.
    header_.initRoutine = [](ZeqGlobal*) {};
    // The header now holds the table's address, so the table has to stay where it is.
    header_.owner = this;
    add_values();
    header_.initRoutine = initialise;
}

// Gives a record the addresses of data that the table owns, so the table has to live as long as
// the record is in use.
void Table::initialise(ZeqGlobal* record) {
    Table& table = of(record);
    zeqSetExtParms(record, &table.extParms_);
    if (table.options_.builtFor)
        zeqPrivateSetMoreFlags(record, 16, reinterpret_cast<const uint8_t*>(&table.options_.builtFor));
    if (!table.objectSets_.empty())
        zeqInitObjectSetInfo(record, reinterpret_cast<uint8_t*>(table.objectSetFlags_.data()));
    if (!table.timeProperties_.empty())
        zeqLinkPropertySettingsConstraint(record, table.timeProperties_.data());
    zeqConstrainFp = nullptr;  // it belongs to the process, and an earlier table may have linked it
    // Comes after the line above, which would otherwise undo a link that sets zeqConstrainFp.
    for (const Link& link : table.options_.links) link(record);
}

void Table::add_values() {
    // With no text to build and no Exer the library isn't started at all.
    const bool none =
        objectSets_.empty() && operands_.empty() && std::ranges::all_of(defaults_, &std::string::empty);
    if (none && !exer_) return;

    ZeqGlobal record{};
    if (const int code = zeqinit(&record, &header_))
        throw std::runtime_error("zeqinit gives " + std::to_string(code));
    // Done by hand, as the header's routine does nothing yet.
    zeqSetExtParms(&record, &extParms_);
    World& world = *world_of(&record);
    record.userPointer = this;
    // The values have to outlast this record, so their memory comes from the table's room and
    // freeing it does nothing.
    record.getMemory = [](ZeqGlobal* r, uint64_t size) {
        return static_cast<Table*>(r->userPointer)->room(size);
    };
    record.freeMemory = [](ZeqGlobal*, void*) {};

    // Parses text into the given place. It runs as a decoding call of its own, with the output
    // opened and closed around it.
    const auto build = [&](const TypeRef& type, uint8_t* place, const std::string& text) {
        run_call(world, {.operation = ZEQ_DECODING}, [&](World& w) {
            dopenOut(w, nullptr, 0, 0);
            write_value(w, ValueSlot::in_parent(type, place), text);
            dclosOut(w);
            return 0;
        });
    };
    // A value lies either in the slot itself or in memory that the slot points at. To find out
    // which, the slot is pointed at new room: if value_in_slot then names that room, the value
    // goes there; if not, the slot is cleared and takes the value itself.
    const auto fill = [&](const TypeRef& type, const void*& slot, const std::string& text) {
        slot = room(type->valueSize);
        if (value_in_slot(type, slot).place != slot) slot = nullptr;  // it is the place itself
        build(type, value_in_slot(type, slot).place, text);
    };
    for (size_t i = 0; i < fields_.size(); ++i)
        if (const FieldRecord& field = fields_[i]; !defaults_[i].empty())
            fill(world.type(field.type), slots_[field.name + (field.flags & 0x02 ? 1 : 0)].address,
                 defaults_[i]);
    if (exer_)
        for (const auto& [type, text, slot] : exer_->empty_values()) fill(world.type(type), *slot, text);
    // Operands are built as outermost values, because they belong to no parent that would give
    // them a place.
    for (const Operand& operand : operands_) {
        const TypeRef type = world.type(operand.type);
        void* built = nullptr;
        run_call(world, {.operation = ZEQ_DECODING}, [&](World& w) {
            dopenOut(w, nullptr, 0, 0);
            write_value(w, ValueSlot::outermost(w, type, &built), operand.text);
            dclosOut(w);
            return 0;
        });
        // follow() leads from the place of the outermost value to the value itself, past pointers
        // in between.
        uint8_t* const value = ValueRef{type, static_cast<uint8_t*>(built)}.follow().place;
        // Either the address of the value goes into the constraint's room or the value itself, as
        // add_values of ConstraintWriter chose when it laid out the room.
        operand.byAddress ? store(operand.place, value) : copy_short(operand.place, value, type->valueSize);
        // A lone value that is no number: the record that pointed at the room now points at the
        // value. The records change in place, so the header's address of them stays valid.
        for (ConstraintRecord& constraint : constraints_)
            if (operand.isOperand && constraint.operand.address == operand.place)
                constraint.operand.address = value;
    }
    // Makes a linked list of each set's objects, in the order of their texts. The first node hangs
    // on the set, later ones on the node before.
    for (size_t i = 0; i < objectSets_.size(); ++i) {
        const TypeRef type = world.type(objectSets_[i].classType);
        InfoObjectNode* last = nullptr;
        for (const std::string& text : types_.object_sets()[i]->objects) {
            auto* node = static_cast<InfoObjectNode*>(room(sizeof(InfoObjectNode)));
            node->value = room(type->valueSize);
            node->prev = last;
            (last ? last->next : objectSets_[i].first) = node;
            last = node;
            build(type, static_cast<uint8_t*>(node->value), text);
        }
    }
    // Ends the record used for building. The values stay in the table, as freeMemory has no
    // effect.
    zeqterm(&record);
}

}  // namespace qorvun::test
