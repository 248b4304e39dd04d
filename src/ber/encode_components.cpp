// SET, SEQUENCE, CHOICE, SET OF and SEQUENCE OF.
#include "ber/encoder.h"
#include "codec/components.h"

namespace qorvun {

namespace {

// Encodings that lie one behind the other and are to be put in order: where each began. They are written last
// to first, so the sizes come in reverse.
class Parts {
public:
    Parts(World& world, const Output& out, const uint8_t* at)
        : out_(out), sizes_(world), last_(out.written(at)) {}

    void close(const uint8_t* at) {
        const uint64_t now = out_.written(at);
        if (now != last_) sizes_.push_back(now - last_);
        last_ = now;
    }
    void sort(World& world, uint8_t* run, Order order) {
        if (out_.counting() || sizes_.size() < 2) return;
        std::ranges::reverse(sizes_);
        zeqSetSort(world, run, sizes_, order);
    }

private:
    const Output& out_;
    WorkVec<uint64_t> sizes_;
    uint64_t last_;
};

}  // namespace

// Whether nothing of a component is written.
bool BerEncoder::left_out(const FieldRecord& field, const TypeRecord& parent, uint8_t* place) {
    if (removed(field) || !is_sent(schema_, field, place, parent.fieldWidth)) return true;
    const ValueRef component{schema_.type(field.type), place + field.offset, true};
    // X.690 11.5: DEFAULT values are left out.
    return canonical_ && has_default(field) && equals_default(world_, {&field, 0, component, true});
}

// Last to first; `done` learns where each begins.
template <class Done>
[[gnu::always_inline]] inline uint8_t* BerEncoder::each_component(Frame& frame, const TypeRecord& type,
                                                                  uint8_t* place, const FieldRecord* holder,
                                                                  uint8_t* at, Done&& done) {
    const FieldRecord* const fields = schema_.table->fields + type.first;
    for (uint64_t i = type.count; i-- > 0;) {
        const FieldRecord& field = fields[i];
        if (!mandatory_in_root(field) && left_out(field, type, place)) continue;
        frame.enter(field, static_cast<unsigned>(i + 1));
        uint8_t* const component = place + field.offset;
        at = &field == holder
                 ? relay(RelayedExtensions::kept(world_, {schema_.type(field.type), component, true}), at,
                         done)
                 : encode_inner(field.type, component, at);
        done(at);
    }
    return at;
}

uint8_t* BerEncoder::encode_record(unsigned type, uint8_t* place, uint8_t* at) {
    const TypeRecord& record = schema_.table->types[type];
    Frame frame(world_, &record);
    const uint64_t end = out_.written(at);
    at = each_component(frame, record, place, nullptr, at, [](const uint8_t*) {});
    const uint64_t length = out_.written(at) - end;
    const TypeDigest& digest = digests_[type];
    if (length + 2 < kLongLength && out_.has_room_before(at, 4)) return begin_usual(digest, at, length);
    return begin_all_levels({schema_, &record}, at, length, true);
}

uint8_t* BerEncoder::encode_components(Frame& frame, const ValueRef& value, uint8_t* at) {
    const TypeRecord& type = value.type.record();
    if (extensible(type) && has_additions(type)) check_additions(world_, frame, value);

    // X.690 10.3: DER orders the components of a SET by tag.
    const bool sorts = der_ && value.type.kind() == Kind::Set && !keeps_set_order(type) && type.count > 1;
    const FieldRecord* const holder = relay_holder(value.type);
    return constructed(value.type, at, [&](uint8_t* end) {
        if (!sorts) return each_component(frame, type, value.place, holder, end, [](const uint8_t*) {});
        Parts parts(world_, out_, end);
        end = each_component(frame, type, value.place, holder, end,
                             [&](const uint8_t* start) { parts.close(start); });
        parts.sort(world_, end, Order::Identifiers);
        return end;
    });
}

// Nothing else may come out as nothing. `done` learns where each encoding begins.
template <class Done>
uint8_t* BerEncoder::relay(std::span<const DataBuffer> kept, uint8_t* at, Done&& done) {
    if (kept.empty()) fail(world_, Row::ComponentLengthZero, world_.call.errorContext->number);
    for (size_t i = kept.size(); i-- > 0;) {
        const std::span encoding(static_cast<const uint8_t*>(kept[i].value), kept[i].length);
        if (encoding.empty()) fail(world_, Row::ComponentLengthZero, world_.call.errorContext->number);
        if (!encoding.data()) fail(world_, Row::NullPointerInValue);
        at = out_.write_before(at, encoding.data(), encoding.size());
        done(at);
        if (!world_.mode.tracing) continue;
        const StoredHeader header = header_of(encoding);
        if (!header.identifierSize) fail(world_, header.fault, header.argument);
        const TraceLevel level{static_cast<int64_t>(encoding.size()), header.level.tag,
                               header.level.constructed};
        output_line(world_,
                    {.nestedLevel = level_, .levels = {&level, 1}, .text = trace_octets(world_, encoding)});
    }
    return at;
}

uint8_t* BerEncoder::encode_choice(Frame& frame, const ValueRef& value, uint8_t* at) {
    const Alternative alternative = selected(value);
    if (!alternative.number || removed(*alternative.field))
        fail(world_, Row::SelectorOutOfRange, zeq_get_int(value.place, value.type->fieldWidth));
    frame.enter(*alternative.field, alternative.number);
    return constructed(value.type, at, [&](uint8_t* end) {
        return alternative.field == relay_holder(value.type)
                   ? relay(RelayedExtensions::kept(world_, alternative.value), end, [](const uint8_t*) {})
                   : encode_inner(alternative.field->type, alternative.value.place, end);
    });
}

uint8_t* BerEncoder::encode_elements(Frame& frame, const ValueRef& value, uint8_t* at) {
    const Elements elements(value);
    const uint64_t count = elements.count();
    check_size(value, count);
    if (count && !elements.array()) fail(world_, Row::NullPointerInValue);

    frame.kind = FrameKind::Elements;
    const bool sorts = canonical_ && value.type.family() == Family::SetOf && count > 1;  // X.690 11.6

    // A linked list is known from its front only.
    uint8_t** places = nullptr;
    if (!elements.in_array() && count) {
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
        if (sorts) parts.sort(world_, end, Order::Octets);
        return end;
    });
}

}  // namespace qorvun
