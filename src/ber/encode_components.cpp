// SET, SEQUENCE, CHOICE, SET OF and SEQUENCE OF.
#include "ber/component_search.h"
#include "ber/encoder.h"
#include "codec/components.h"
#include "values/contents_check.h"

namespace qorvun::ber {

namespace {

// Encodings that lie one behind the other and are to be put in order: where each began. They are written last
// to first, so the sizes come in reverse.
class Parts {
public:
    // The run starts out empty: `last_` holds the mark at its far end, so the first close()
    // measures just what was written in front of that point.
    Parts(World& world, const Output& out, const uint8_t* at)
        : out_(out), sizes_(world), last_(out.written_behind(at)) {}

    // The size of a part is the difference of two marks. Marks of 10, 14 and 21 give the sizes 4
    // and 7.
    void close(const uint8_t* at) {
        const uint64_t now = out_.written_behind(at);
        // After relay() has closed its last encoding, each_component() calls `done` once more at
        // the same place. Without this test that second call would add a part of size 0.
        if (now != last_) sizes_.push_back(now - last_);
        last_ = now;
    }
    // `run` must point to the first octet of the foremost part, and the sizes have to add up to
    // the whole run. Call it once, as it turns `sizes_` round in place.
    void sort(World& world, uint8_t* run, Order order) {
        // An output that only counts holds no octets to move, and their order does not change the
        // total. One part is in order already.
        if (out_.counting() || sizes_.size() < 2) return;
        std::ranges::reverse(sizes_);
        zeqSetSort(world, run, sizes_, order);
    }

private:
    const Output& out_;
    WorkVec<uint64_t> sizes_;
    uint64_t last_;
};

// Two headers at their longest: one identifier octet and nine octets for a 64-bit length make 10,
// and a type can have an inner and an outer one.
constexpr size_t kLongestHeaders = 20;

// As begin_usual().
[[gnu::always_inline]] inline uint8_t* begin_of_any_length(const Plan& type, uint8_t* at, uint64_t length) {
    // The 2 stands for the inner identifier and its single length octet, which the outer length
    // has to count as well. 125 contents octets give an outer length of 127, the largest that the
    // short form can hold.
    if (length + 2 < kLongLength) return begin_usual(type, at, length);
    const uint8_t* const contents = at;
    at = zeq_encode_length(at, length);
    *--at = type.identifier;
    // An outer identifier of zero means that the type has one tag, and so the header just written
    // is the whole of it.
    if (!type.outerIdentifier) return at;
    // The outer length covers the inner header too, measured from where the contents begin. 200
    // contents octets take a two-octet length and an identifier, so the outer length is 203.
    at = zeq_encode_length(at, length + static_cast<uint64_t>(contents - at));
    *--at = type.outerIdentifier;
    return at;
}

}  // namespace

// Nothing in here raises, so it needs no frame; what it wrote before it gave up is written over.
[[gnu::always_inline]] inline uint8_t* Encoder::encode_flat(const Plan& plan, unsigned type, uint8_t* place,
                                                            uint8_t* at) {
    // Works from the last field to the first, because a length stands in front of contents whose
    // size is known only once they are written. A null result means that this quick way does not
    // suit the value, not that the value is wrong.
    const TypeRecord& record = schema_.table->types[type];
    const FieldRecord* const fields = schema_.table->fields + record.first;
    const uint8_t* const end = at;
    for (const FieldRecord* field = fields + record.count; field != fields;) {
        --field;
        // One field that encode_usual() declines gives up the whole record. The caller still has
        // its own `at` and starts again from there.
        if (!(at = encode_usual(field->type, place + field->offset, at))) return nullptr;
    }
    // Room is asked for the longest headers, whatever this length needs. Close to the front of the
    // buffer a record can therefore be declined here and go to encode_record(), which gets its
    // room from room_before().
    return out_.has_room_before(at, kLongestHeaders)
               ? begin_of_any_length(plan, at, static_cast<uint64_t>(end - at))
               : nullptr;
}

// Takes over what encode_usual() has declined. Records that are held in place stay here, and all
// else goes to encode_other().
[[gnu::always_inline]] inline uint8_t* Encoder::encode_further(unsigned type, uint8_t* place, uint8_t* at) {
    const Plan& plan = plans_[type];
    if (plan.form != Form::Record || plan.behindPointer) return encode_other(type, place, at);
    // Both attempts get the same `at`, so encode_record() writes over whatever a declined
    // encode_flat() left behind.
    uint8_t* const start = plan.isFlat ? encode_flat(plan, type, place, at) : nullptr;
    return start ? start : encode_record(type, place, at);
}

// The way in for elements and alternatives: the quick way first, then the general one from the
// same `at`. encode_usual() must therefore leave nothing behind that counts when it returns null.
[[gnu::always_inline]] inline uint8_t* Encoder::encode_inner(unsigned type, uint8_t* place, uint8_t* at) {
    uint8_t* const done = encode_usual(type, place, at);
    return done ? done : encode_further(type, place, at);
}

// Follows the pointer if the value lies behind one, then picks the loop for a record or an array.
// A null pointer takes neither and goes to encode_type() with the original `place`, since that one
// expects the place and not what it points to.
uint8_t* Encoder::encode_other(unsigned type, uint8_t* place, uint8_t* at) {
    const Plan& plan = plans_.known(type);
    uint8_t* const value = plan.behindPointer ? load<uint8_t*>(place) : place;
    if (value && plan.form == Form::Record) return encode_record(type, value, at);
    if (value && plan.form == Form::Array)
        return encode_array(type, {schema_.type(type), value, !plan.behindPointer}, at);
    return encode_type({schema_.type(type), place, true}, at);
}

// Whether nothing of a component is written.
inline bool Encoder::left_out(const FieldRecord& field, const TypeRecord& parent, uint8_t* place) {
    // The order matters: the value is compared with its default only after is_sent() has said that
    // there is one to send. Without canonical rules a value that equals its default is written
    // like any other.
    if (removed(field) || !is_sent(schema_, field, place, parent.fieldWidth)) return true;
    const ValueRef component{schema_.type(field.type), place + field.offset, true};
    // X.690 11.5: DEFAULT values are left out.
    return canonical_ && has_default(field) && equals_default(world_, {&field, 0, component, true});
}

// Last to first; `done` learns where each begins.
template <class Done>
[[gnu::always_inline]] inline uint8_t* Encoder::each_component(Frame& frame, const TypeRecord& type,
                                                               uint8_t* place, const FieldRecord* holder,
                                                               uint8_t* at, Done&& done) {
    // A component goes through encode_usual() first and needs no frame for that. The frame is
    // entered before the general way is taken, so that a failure in there names the right
    // component.
    const FieldRecord* const fields = schema_.table->fields + type.first;
    for (const FieldRecord* next = fields + type.count; next != fields;) {
        const FieldRecord& field = *--next;
        if (!mandatory_in_root(field) && left_out(field, type, place)) continue;
        uint8_t* const component = place + field.offset;
        if (uint8_t* const start = encode_usual(field.type, component, at)) {
            at = start;
        } else {
            // Components are numbered from 1 in messages, so the first field, at index 0, gets 1.
            frame.enter(field, static_cast<unsigned>(&field - fields) + 1);
            // The holder of relayed extensions has no header of its own. Its encodings are put
            // among the components as they are, and relay() reports each of them to `done`.
            at = &field == holder ? relay({{schema_, &type}, place}, component, at, done)
                                  : encode_further(field.type, component, at);
            // If a stored encoding begins exactly here, its tag is the first thing a decoder sees
            // of this component. It has to lead back to this same field.
            if (begins_stored(at)) [[unlikely]]
                check_found({{schema_, &type}, place}, field);
        }
        done(at);
    }
    return at;
}

// Identifiers and lengths in front of contents that end at the mark `end`.
[[gnu::always_inline]] inline uint8_t* Encoder::begin_constructed(const Plan& type, uint8_t* at,
                                                                  uint64_t end) {
    // The length comes from marks and not from pointers, and it is taken before room_before(),
    // which may hand back another `at`.
    const uint64_t length = out_.written_behind(at) - end;
    return begin_of_any_length(type, out_.room_before(at, kLongestHeaders), length);
}

// Passes no holder and does not sort, so the plan must give this form only to types that need
// neither. encode_components() is the way for the others.
uint8_t* Encoder::encode_record(unsigned type, uint8_t* place, uint8_t* at) {
    const TypeRecord& record = schema_.table->types[type];
    Frame frame(world_, &record);
    const uint64_t end = out_.written_behind(at);
    at = each_component(frame, record, place, nullptr, at, [](const uint8_t*) {});
    return begin_constructed(plans_[type], at, end);
}

// Walks elements that lie side by side, without the sorting and the linked lists of
// encode_elements(). With a stride of 8 the third element is read at offset 16.
uint8_t* Encoder::encode_array(unsigned type, const ValueRef& list, uint8_t* at) {
    Frame frame(world_, &list.type.record(), FrameKind::Elements);
    const uint64_t count = list.count_field(), stride = list.type->count;
    uint8_t* const first = list.type.traits().storage == Storage::Inline ? list.data() : list.data_pointer();
    // The limit is checked before an element is read, so a count beyond it never steers the loop.
    if (count > size_limit(list, checking_)) fail(world_, Row::SizeExceeded, count);
    // A null pointer is accepted for an empty list, as nothing is read through it.
    if (count && !first) fail(world_, Row::NullPointerInValue);
    const uint64_t end = out_.written_behind(at);
    for (uint64_t number = count; number > 0; --number) {
        frame.number = static_cast<int64_t>(number);
        at = encode_inner(list.type->first, first + (number - 1) * stride, at);
    }
    return begin_constructed(plans_[type], at, end);
}

uint8_t* Encoder::encode_components(Frame& frame, const ValueRef& value, uint8_t* at) {
    const TypeRecord& type = value.type.record();
    // Stands before the first octet is written, so that a failure here concerns the value as a
    // whole.
    if (extensible(type) && has_additions(type)) check_additions(world_, frame, value);

    // X.690 10.3: DER orders the components of a SET by tag.
    const bool sorts = der_ && value.type.kind() == Kind::Set && !keeps_set_order(type) && type.count > 1;
    const FieldRecord* const holder = relay_holder(value.type);
    return constructed(value.type, at, [&](uint8_t* end) {
        if (!sorts) return each_component(frame, type, value.place, holder, end, [](const uint8_t*) {});
        Parts parts(world_, out_, end);
        // Every component that is written becomes a part, and so does every relayed encoding. The
        // extensions are thus sorted in among the components.
        end = each_component(frame, type, value.place, holder, end,
                             [&](const uint8_t* start) { parts.close(start); });
        // Must run while `end` is still the first octet of the contents, which means before
        // constructed() puts the header in front.
        parts.sort(world_, end, Order::Identifiers);
        return end;
    });
}

// Where a decoder stands when the component of that index comes: behind the last one that it has met.
size_t Encoder::awaited_before(const ValueRef& parent, size_t index) {
    // In a CHOICE nothing comes before an alternative, so the index stays. Otherwise it moves back
    // over components that were left out, since a decoder could still expect those. With a
    // mandatory field 0 and fields 1 and 2 left out, index 3 becomes 1.
    if (parent.type.family() != Family::Components) return index;
    const std::span fields = parent.type.fields();
    const TypeRecord& type = parent.type.record();
    while (index > 0 && !mandatory_in_root(fields[index - 1]) &&
           left_out(fields[index - 1], type, parent.place))
        --index;
    return index;
}

// What begins with a stored encoding has come with any tag. A decoder must not take it for another component.
void Encoder::check_found(const ValueRef& parent, const FieldRecord& field) {
    // The index is a distance within the parent's table of fields, so `field` must be an element
    // of that table and not a copy.
    const auto index = static_cast<size_t>(&field - parent.type.fields().data());
    const size_t next = awaited_before(parent, index);
    const TypeRef component = schema_.type(field.type);
    // Usual, and so without a search: an ANY or open type whose turn it is.
    const bool takesAll = component.kind() == Kind::OpenType || component.family() == Family::Any;
    // If `next` is smaller than `index`, an optional component before this one is missing and the
    // stored tag could be taken for it. Then even a type that accepts any tag needs the search.
    if (takesAll && next == index && parent.type.kind() == Kind::Sequence) return;
    // Repeats the search of a decoder from the place where it would stand. The stored tag passes
    // only if it leads to this very index.
    const ComponentSearch search = find_component(world_, parent.type, next, stored_.tag);
    if (search.found == Found::Component && search.index == index) return;
    // Puts the component's type on the path that the failure below reports.
    const Frame named(world_, &component.record());
    fail(world_, Row::ValueMisencoded);
}

// A decoder must take no extension for a component, either, and each is one value.
void Encoder::check_relayed(const ValueRef& parent, std::span<const DataBuffer> kept) {
    const int64_t number = world_.call.errorContext->number;
    size_t next =
        awaited_before(parent, static_cast<size_t>(relay_holder(parent.type) - parent.type.fields().data()));
    // A holder without any encoding is reported like an encoding without octets.
    if (kept.empty()) fail(world_, Row::ComponentLengthZero, number);
    for (const DataBuffer& buffer : kept) {
        const std::span encoding(static_cast<const uint8_t*>(buffer.value), buffer.length);
        // Length and pointer are tested before header_of(), which reads the first octet at once.
        if (encoding.empty()) fail(world_, Row::ComponentLengthZero, number);
        if (!encoding.data()) fail(world_, Row::NullPointerInValue);
        const ComponentSearch search =
            find_component(world_, parent.type, next, header_of(encoding).level.tag);
        if (!is_one_value(encoding) || search.found != Found::Extension) fail(world_, Row::ValueMisencoded);
        // The next encoding is looked up from where this one was found, just as a decoder moves
        // on.
        next = search.index;
    }
}

// What the holder at `place` keeps. `done` learns where each encoding begins.
template <class Done>
uint8_t* Encoder::relay(const ValueRef& parent, uint8_t* place, uint8_t* at, Done&& done) {
    // All encodings are checked before the first is copied. They are then copied last to first, so
    // that they come out in the order in which they are held.
    const ValueRef holder{schema_.type(relay_holder(parent.type)->type), place, true};
    const std::span<const DataBuffer> kept = RelayedExtensions::kept(world_, holder);
    check_relayed(parent, kept);
    for (size_t i = kept.size(); i-- > 0;) {
        const std::span encoding(static_cast<const uint8_t*>(kept[i].value), kept[i].length);
        at = out_.write_before(at, encoding.data(), encoding.size());
        done(at);
        const TraceLevel held = header_of(encoding).level;
        // A CHOICE may add no identifier of its own, and then the relayed tag is the first one
        // that the surrounding type shows. Noting it lets each_component() or encode_choice() one
        // level up check it.
        if (parent.type.family() == Family::Choice) stored_ = {out_.written_behind(at), held.tag};
        if (!world_.mode.tracing) continue;
        const TraceLevel level{static_cast<int64_t>(encoding.size()), held.tag, held.constructed};
        output_line(world_,
                    {.nestedLevel = level_, .levels = {&level, 1}, .text = trace_octets(world_, encoding)});
    }
    return at;
}

uint8_t* Encoder::encode_choice(Frame& frame, const ValueRef& value, uint8_t* at) {
    const Alternative alternative = checked_alternative(world_, value, ShownAs::Signed);
    frame.enter(*alternative.field, alternative.number);
    return constructed(value.type, at, [&](uint8_t* end) {
        // check_relayed() has tested these tags already and found them to be extensions, so
        // check_found(), which looks for a known field, must not see them.
        if (alternative.field == relay_holder(value.type))
            return relay(value, alternative.value.place, end, [](const uint8_t*) {});
        end = encode_inner(alternative.field->type, alternative.value.place, end);
        if (begins_stored(end)) [[unlikely]]
            check_found(value, *alternative.field);
        return end;
    });
}

uint8_t* Encoder::encode_elements(Frame& frame, const ValueRef& value, uint8_t* at) {
    const Elements elements(value);
    const uint64_t count = elements.count();
    check_size(value, count);
    if (count && !elements.array()) fail(world_, Row::NullPointerInValue);

    frame.kind = FrameKind::Elements;
    // Fewer than two elements need no order, and then no parts are closed either.
    const bool sorts = canonical_ && value.type.family() == Family::SetOf && count > 1;  // X.690 11.6

    // A linked list is known from its front only.
    uint8_t** places = nullptr;
    if (!elements.in_array() && count) {
        // The places are collected in one walk from the front, so that the loop below can go
        // through them from the back.
        places = static_cast<uint8_t**>(work_room(world_, count * sizeof(uint8_t*)));
        elements.places(places);
    }
    return constructed(value.type, at, [&](uint8_t* end) {
        Parts parts(world_, out_, end);
        for (uint64_t i = count; i-- > 0;) {
            frame.number = static_cast<int64_t>(i + 1);
            end = encode_inner(value.type->first, places ? places[i] : elements[i].place, end);
            if (sorts) parts.close(end);
        }
        // The sizes in `parts` describe contents without a header, so sorting comes before
        // constructed() adds one.
        if (sorts) parts.sort(world_, end, Order::Octets);
        return end;
    });
}

}  // namespace qorvun::ber
