// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF.
#include <optional>
#include <utility>

#include "codec/components.h"
#include "oer/encoder.h"
#include "values/contents_check.h"

namespace qorvun::oer {

// ---- components (X.696 16) --------------------------------------------------------------------------------

// A SET or SEQUENCE while it is encoded.
struct Encoder::Record {
    // Entered before a component is refused or handed to a slower path, so that a failure names
    // that component.
    Frame frame;
    const Plan& plan;
    uint8_t* place;

    const TypeRecord& type() const { return *plan.type; }
    unsigned index_of(const FieldRecord& field) const { return plan.index_of(field); }
    // In this rule's messages components without names count from 0.
    void enter(const FieldRecord& field) { frame.enter(field, index_of(field)); }

    // Moves the frame to the absent component first, as it may still stand at another one. The
    // number passed counts from 1: index 2 is reported as 3.
    [[noreturn]] void lacks(World& world, const FieldRecord& mandatory) {
        enter(mandatory);
        fail(world, Row::MandatoryExtensionAbsent, index_of(mandatory) + 1);
    }
};

// What a holder keeps of the additions that this version doesn't know.
struct Encoder::Relayed {
    // Has a bit for each unknown addition. Its set bits must equal the encodings in number, which
    // relayed_additions checks.
    StringView bitmap{nullptr, 0, 0};
    std::span<const DataBuffer> encodings = {};
};

// A component equal to its default is left out only under canonical_; otherwise its presence
// decides and no comparison is made.
inline bool Encoder::sends(const Record& record, const FieldRecord& field) {
    if (removed(field) || !is_sent(schema_, field, record.place, record.type().fieldWidth)) return false;
    if (!canonical_ || !has_default(field)) return true;
    return !equals_default(world_,
                           {&field, 0, {schema_.type(field.type), record.place + field.offset, true}, true});
}

// A group is there when one of its members is, and then needs all that are mandatory.
bool Encoder::sends(Record& record, std::span<const FieldRecord> addition) {
    // The failure waits for the end of the loop, since a later member may be what makes the group
    // present. If a mandatory member is absent and an OPTIONAL one behind it is there, the first
    // is named; if both are absent, the group is just not sent.
    const FieldRecord* missing = nullptr;
    bool isSent = false;
    for (const FieldRecord& field : addition) {
        if (!mandatory(field))
            isSent = isSent || sends(record, field);
        else if (sends(record, field))
            isSent = true;
        else if (!missing)
            missing = &field;
    }
    if (isSent && missing) record.lacks(world_, *missing);
    return isSent;
}

// The root, or the members of a group; their preamble stands at that mark.
template <bool kIsGroup>
[[gnu::always_inline]] inline uint8_t* Encoder::encode_fields(Record& record,
                                                              std::span<const FieldRecord> fields,
                                                              uint64_t preamble, uint8_t* at) {
    uint8_t* const place = record.place;
    // Bit 0 of an extensible root is the extension bit, so its optional components start at 1. A
    // group has no such bit and starts at 0.
    unsigned bit = !kIsGroup && record.plan.isExtensible;
    for (const FieldRecord& field : fields) {
        if (!mandatory_in_root(field)) [[unlikely]] {
            // Additions in the root's list have no preamble bit and are left to encode_additions.
            // The members of a group are additions themselves and must not be skipped.
            if (!kIsGroup && extension_addition(field)) continue;
            if (!mandatory(field)) {
                // The bit is used up before the component is tested, so an absent one leaves its
                // zero and later ones keep their positions.
                const unsigned own = bit++;
                if (!sends(record, field)) continue;
                set_bit(preamble, own);
            }
        }
        // Null means that write_leaf has not taken the value; at is then unchanged, and
        // encode_other writes from the same spot.
        if (uint8_t* const behind =
                write_leaf(plans_[field.type], place + field.offset, at, end_of_room(at))) {
            at = behind;
        } else {
            record.enter(field);
            at = encode_other(field.type, place + field.offset, at);
        }
    }
    return at;
}

// The preamble is reserved as zeros, and its bits are set while the components are written, so the
// root needs one pass.
uint8_t* Encoder::encode_components(const Plan& plan, uint8_t* place, uint8_t* at) {
    Record record{{world_, plan.type}, plan, place};
    trace_.before_parts(Trace::Category::FieldCount, plan.type->count);
    uint64_t preamble = 0;
    if (plan.preambleOctets) {
        preamble = out_.written(at);
        at = fill(at, plan.preambleOctets, 0);
    }
    // Null means that the head was not written as a whole. As at still stands behind the preamble,
    // encode_fields then starts again from the first field. Head fields must own no preamble bit,
    // because encode_fields counts its bits without them.
    uint8_t* const behindHead = plan.headFields && !plan.isFlat ? encode_head(plan, place, at) : nullptr;
    at = encode_fields<false>(record, plan.sentFields.subspan(behindHead ? plan.headFields : 0), preamble,
                              behindHead ? behindHead : at);
    if (plan.hasAdditions) at = encode_additions(record, preamble, at);
    return at;
}

// The first leaf that isn't written ends the loop and makes the result null, so the caller must
// keep its own position.
uint8_t* Encoder::encode_head(const Plan& plan, const uint8_t* place, uint8_t* at) {
    const uint8_t* const end = end_of_room(at);
    for (const Leaf& leaf : plan.head)
        if (!(at = write_leaf(leaf, place + leaf.offset, at, end))) break;
    return at;
}

// The bitmap and the encodings are later written without being compared, so a mismatch is refused
// here: the bits 0101 need two encodings, and three would fail. Without a holder, or with an
// absent one, the result is empty.
Encoder::Relayed Encoder::relayed_additions(Record& record) {
    const FieldRecord* const field = relay_holder({schema_, &record.type()});
    if (!field || !is_present(*field, record.place, record.type().fieldWidth)) return {};
    record.enter(*field);
    const ValueRef holder{schema_.type(field->type), record.place + field->offset, true};
    if (!holder.follow().place) fail(world_, Row::NullPointerInValue);
    const Relayed relayed{RelayedExtensions::kept_map(holder), RelayedExtensions::kept(world_, holder)};
    if (relayed.bitmap.count && !relayed.bitmap.octets()) fail(world_, Row::NullPointerInValue);
    uint64_t present = 0;
    for (uint64_t i = 0; i < relayed.bitmap.count; ++i) present += bit_at(relayed.bitmap.octets(), i);
    if (present != relayed.encodings.size()) fail(world_, Row::ValueMisencoded);
    return relayed;
}

// The extension bit is set, and a bitmap follows, only when that has a bit which is set.
uint8_t* Encoder::encode_additions(Record& record, uint64_t preamble, uint8_t* at) {
    // A first pass finds whether something is sent and how many bits the bitmap has, as both must
    // be known before the second pass writes.
    const Additions additions({schema_, &record.type()});
    const Relayed relayed = relayed_additions(record);
    // The encodings decide and not the bitmap, which may have bits of which none is set.
    bool isExtended = !relayed.encodings.empty();
    uint64_t bits = relayed.bitmap.count;
    for (const std::span<const FieldRecord> addition : additions) {
        isExtended = isExtended || sends(record, addition);
        ++bits;
    }
    if (!isExtended) return at;

    set_bit(preamble, 0);
    // The length covers the bitmap and the octet that tells its unused bits. Ten additions take
    // two octets: length 3, then 6, since -10 % 8 is 6 in unsigned arithmetic.
    at = write_char(write_length(at, octets_for(bits) + 1), -bits % 8);
    const uint64_t bitmap = out_.written(at);
    at = fill(at, octets_for(bits), 0);

    uint64_t bit = 0;
    // A mandatory addition may be absent as long as nothing behind it is sent. So it is remembered
    // here, and refused when a later one turns up.
    const FieldRecord* missing = nullptr;
    for (const std::span<const FieldRecord> addition : additions) {
        if (sends(record, addition)) {
            if (missing) record.lacks(world_, *missing);
            set_bit(bitmap, bit);
            at = wrapped(at, [&](uint8_t* contents) { return encode_addition(record, addition, contents); });
        } else if (const FieldRecord* const mandatory = mandatory_member(addition)) {
            missing = mandatory;
        }
        ++bit;
    }
    // Relayed additions stand behind the known ones, so they too can't follow a missing mandatory
    // one.
    if (missing && !relayed.encodings.empty()) record.lacks(world_, *missing);
    // With three known additions, relayed bit 1 becomes bit 4 of the bitmap.
    for (uint64_t i = 0; i < relayed.bitmap.count; ++i)
        if (bit_at(relayed.bitmap.octets(), i)) set_bit(bitmap, bit + i);
    for (const DataBuffer& encoding : relayed.encodings) at = write_relayed(at, encoding);
    return at;
}

// A group is written with a preamble of its own, a single addition as its bare value. The caller
// must have asked sends first, which refuses a group that lacks a mandatory member.
uint8_t* Encoder::encode_addition(Record& record, std::span<const FieldRecord> addition, uint8_t* at) {
    const FieldRecord& field = addition[0];
    if (in_addition_group(field)) {
        const uint64_t preamble = out_.written(at);
        return encode_fields<true>(record, addition, preamble, fill(at, preamble_octets(addition), 0));
    }
    record.enter(field);
    return encode_inner(field.type, record.place + field.offset, at);
}

uint8_t* Encoder::write_relayed(uint8_t* at, const DataBuffer& encoding) {
    // A null pointer is accepted with length 0, which gives a zero length and no contents.
    if (encoding.length && !encoding.value) fail(world_, Row::NullPointerInValue);
    return write_counted(at, {static_cast<const uint8_t*>(encoding.value), encoding.length});
}

// ---- alternatives (X.696 20) ------------------------------------------------------------------------------

Alternative Encoder::chosen(const ValueRef& choice) {
    if (!choice.place) fail(world_, Row::NullPointerInValue);
    return checked_alternative(world_, choice, ShownAs::Signed);
}

namespace {

// The tag whose octets a holder has kept (X.696 8.7). Under another rule it keeps something else.
std::optional<uint16_t> kept_tag(uint64_t octets) {
    // The octets are held as one number, the first one highest. 0x82 gives 0x8002; BF 81 00 is the
    // long form of number 128 and gives 0x8080.
    unsigned left = uint_length(octets);
    // Lowers left before it shifts, so the first of three octets is shifted by 16. It must not be
    // called when left is 0.
    const auto next = [&] { return static_cast<unsigned>(octets >> 8 * --left) & 0xFF; };
    const unsigned first = next();
    unsigned number = first & kLongTag;
    if ((number == kLongTag) != (left > 0)) return {};
    if (left > 0) number = 0;
    while (left > 0) {
        const unsigned octet = next();
        // The high bit must be set in the octets of a long number except the last; otherwise there
        // is no tag.
        if ((octet < 0x80) != (left == 0)) return {};
        number = number << 7 | (octet & 0x7F);
    }
    return static_cast<uint16_t>((first & 0xC0) << 8 | number);
}

}  // namespace

// An untagged CHOICE has the tag of what it has chosen in its turn. A relayed alternative may have come under
// another rule, and then have the tag of a known one.
Encoder::SentTag Encoder::tag_of(const ValueRef& choice, const Alternative& alternative) {
    const ValueRef& value = alternative.value;
    SentTag sent{0, true};
    if (alternative.field == relay_holder(choice.type)) {
        if (!value.follow().place) fail(world_, Row::NullPointerInValue);
        const std::optional<uint16_t> tag = kept_tag(relayed_id(value));
        if (!tag) fail(world_, Row::ValueMisencoded);
        sent.tag = *tag;
    } else {
        // A type with tags is known by its outermost one, and no check against the other
        // alternatives is needed.
        if (const auto tags = value.type.tags(); !tags.empty()) return {tags[0], false};
        const Frame frame(world_, &value.type.record());
        if (value.type.kind() != Kind::Choice) fail(world_, Row::NotImplemented);  // no decoder could tell it
        const ValueRef inner = value.follow();
        sent = tag_of(inner, chosen(inner));
    }
    // Done at each level on the way out, so a tag relayed by an inner CHOICE is also compared with
    // the alternatives of the outer one. A decoder would take the value for that known
    // alternative.
    if (sent.isRelayed)
        if (const FieldRecord* const known = alternative_with(choice.type, sent.tag))
            if (known != alternative.field) fail(world_, Row::ValueMisencoded);
    return sent;
}

uint8_t* Encoder::encode_choice(const Plan& plan, uint8_t* place, uint8_t* at) {
    Frame frame(world_, plan.type);
    const ValueRef choice{{schema_, plan.type}, place};
    // The stored number counts from 1 and the trace from 0; the maximum keeps a stored 0 from
    // wrapping around.
    if (trace_) trace_.before_parts(Trace::Category::Index, std::max<uint64_t>(choice.count_field(), 1) - 1);
    const Alternative alternative = chosen(choice);
    const FieldRecord& field = *alternative.field;
    frame.enter(field, alternative.number);
    at = write_tag(at, tag_of(choice, alternative).tag);

    // Root alternatives follow the tag directly. Additions get a length in between, so that a
    // decoder which doesn't know them can skip them.
    if (!extension_addition(field)) {
        at = encode_inner(field.type, choice.data(), at);
    } else if (&field != relay_holder(choice.type)) {
        at = wrapped(at,
                     [&](uint8_t* contents) { return encode_unusual(field.type, choice.data(), contents); });
    } else {
        const DataBuffer encoding = RelayedExtensions::kept(world_, alternative.value)[0];
        at = write_relayed(at, encoding);
        if (trace_) trace_.relayed(field, {static_cast<const uint8_t*>(encoding.value), encoding.length});
    }
    return at;
}

// ---- elements (X.696 17, 19) ------------------------------------------------------------------------------

uint8_t* Encoder::encode_elements(const ValueRef& value, uint8_t* at) {
    const TypeRecord& type = value.type.record();
    Frame frame(world_, &type);
    const Elements elements(value);
    const uint64_t count = elements.count();
    check_size(value, count, Row::SizeExceeded);
    // An empty value may have a null array.
    if (count && !elements.array()) fail(world_, Row::NullPointerInValue);
    at = write_counted_uint(at, count);
    trace_.before_parts(Trace::Category::Count, count);

    // Sorting doesn't change the size, so it is left out while octets are merely counted.
    const bool sorts = canonical_ && count > 1 && value.type.family() == Family::SetOf && !out_.counting();
    const uint64_t first = out_.written(at);
    uint64_t last = first;
    WorkVec<uint64_t> sizes(world_, sorts ? count : 0);
    // Set after the checks of the size, so that failures from here on are reported for the element
    // whose number was just raised.
    frame.kind = FrameKind::Elements;
    for (const ValueRef element : elements) {
        ++frame.number;
        at = encode_inner(type.first, element.place, at);
        // The exchange yields where the element began and stores where it ended: from 10, ends at
        // 12 and 15 give sizes 2 and 3.
        if (sorts) sizes.push_back(out_.written(at) - std::exchange(last, out_.written(at)));
    }
    if (sorts) zeqSetSort(world_, out_.at(first), sizes, Order::Octets);  // X.696 31.8
    return at;
}

}  // namespace qorvun::oer
