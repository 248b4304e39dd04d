// SET, SEQUENCE, CHOICE, SET OF and SEQUENCE OF.
#include "ber/encoder.h"
#include "opentypes/components.h"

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

uint8_t* BerEncoder::encode_components(Frame& frame, const ValueRef& value, uint8_t* at) {
    const TypeRef& type = value.type;
    if (extensible(type.record()) && has_additions(type.record())) check_additions(world_, frame, value);

    const std::span fields = type.fields();
    const FieldRecord* const holder = relay_holder(type);
    // X.690 10.3: DER orders the components of a SET by tag.
    const bool sorts =
        der_ && type.kind() == Kind::Set && !keeps_set_order(type.record()) && fields.size() > 1;
    return constructed(type, at, [&](uint8_t* end) {
        Parts parts(world_, out_, end);
        for (size_t i = fields.size(); i-- > 0;) {
            const FieldRecord& field = fields[i];
            if (removed(field) || !is_present(field, value.place, type->fieldWidth)) continue;
            frame.enter(field, static_cast<unsigned>(i + 1));
            const ValueRef component{schema_.type(field.type), value.place + field.offset, true};
            end = encode_component(field, component, &field == holder, end);
            if (sorts) parts.close(end);
        }
        if (sorts) parts.sort(world_, end, Order::Identifiers);
        return end;
    });
}

inline uint8_t* BerEncoder::encode_component(const FieldRecord& field, const ValueRef& component, bool relays,
                                             uint8_t* at) {
    // X.690 11.5: DEFAULT values are left out.
    if (canonical_ && has_default(field) && equals_default(world_, {&field, 0, component, true})) return at;
    uint8_t* const start =
        relays ? relay(RelayedExtensions::kept(world_, component), at) : encode_type(component, at);
    if (start == at && !out_.counting())
        fail(world_, Row::ComponentLengthZero, world_.call.errorContext->number);
    return start;
}

uint8_t* BerEncoder::relay(std::span<const DataBuffer> kept, uint8_t* at) {
    for (size_t i = kept.size(); i-- > 0;) {
        const std::span encoding(static_cast<const uint8_t*>(kept[i].value), kept[i].length);
        at = out_.write_before(at, encoding.data(), encoding.size());
        if (!world_.mode.tracing) continue;
        const Identifier identifier = identifier_of(world_, encoding);
        const TraceLevel level{static_cast<int64_t>(encoding.size()), identifier.tag, identifier.constructed};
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
                   ? relay(RelayedExtensions::kept(world_, alternative.value), end)
                   : encode_type(alternative.value, end);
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
            end = encode_type(places ? ValueRef{elements.type(), places[i], true} : elements[i], end);
            if (sorts) parts.close(end);
        }
        if (sorts) parts.sort(world_, end, Order::Octets);
        return end;
    });
}

}  // namespace qorvun
