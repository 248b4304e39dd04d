// One walk over the value looks for encodings, before any encoder has begun.
#include "api/stored_encodings.h"

#include "ber/encoder.h"
#include "codec/components.h"
#include "codec/contained.h"
#include "codec/handlers.h"
#include "qorvun/json.h"

namespace qorvun {

namespace {

// An open type that is decoded keeps its encoding while the value points into it, and encoders prefer that.
struct SpareEncoding {
    OpenTypeRef open;
    uint64_t length;
};

class EncodingSearch {
public:
    EncodingSearch(World& world, Border border) : world_(world), border_(border), spare_(world) {}

    void visit(const ValueRef& stored) {
        const ValueRef value = stored.follow();
        if (!value.place) return;
        Frame frame(world_, &value.type.record());
        switch (value.type.family()) {
            case Family::Any:
                return visit_any(value);
            case Family::OpenType:
                return visit_open_type(frame, value);
            case Family::Contained:
                return visit_contained(frame, ContainedRef(value));
            case Family::Components:
                for (const Component& component : Components(value))
                    if (component.present) visit_field(frame, value, *component.field, component.value);
                return;
            case Family::Choice:
                if (const Alternative chosen = selected(value); chosen.number)
                    visit_field(frame, value, *chosen.field, chosen.value);
                return;
            case Family::SequenceOf:
            case Family::SetOf:
                frame.kind = FrameKind::Elements;
                for (const ValueRef element : Elements(value)) ++frame.number, visit(element);
                return;
            default:
                return;
        }
    }

    std::span<SpareEncoding> spare() { return spare_; }

private:
    [[noreturn]] void refuse() {
        if (border_ == Border::Xml) fail(world_, Row::ValueMisencoded);
        fail(world_, Row::JsonInvalidEncoding, "stored encoding");
    }

    // They stand as digits on the XML side. BER puts no length around them, so whatever is more or less than
    // one value would become a part of the structure.
    void admit_octets(std::span<const uint8_t> octets) {
        if (border_ != Border::Xml || (world_.is_ber() && !octets.empty() && !ber::is_one_value(octets)))
            refuse();
    }

    void visit_any(const ValueRef& value) {
        if (border_ == Border::Json) {
            if (!is_hexadecimal(value.type)) refuse();
            return;
        }
        if (value.type.traits().segment != Kind::Skipped) return;  // which no XML rule has
        const StringView stored = string_of(value);
        admit_octets({stored.octets(), stored.count});
    }

    // Generated code may have linked an ANY like an OCTET STRING: its octets are then no part of the text.
    bool is_hexadecimal(const TypeRef& any) const {
        const LinkedHandlers& linked = world_.handlers;
        return world_.record->encodingRules == ZEQ_JSON
                   ? handler_in<JsonValueFrame>(linked.jsonEncodeHandlers, any->kind) == _zeq_ej_unbnd_octet
                   : handler_in<JsonDecodeFrame>(linked.jsonDecodeHandlers, any->kind) == _zeq_dj_unbnd_octet;
    }

    void visit_field(Frame& frame, const ValueRef& parent, const FieldRecord& field, const ValueRef& value) {
        frame.enter(field, static_cast<unsigned>(&field - parent.type.fields().data()) + 1);
        if (&field != relay_holder(parent.type)) return visit(value);
        // A later version's bitmap alone has nothing that could be lost.
        if (!RelayedExtensions::kept(world_, value).empty()) refuse();
    }

    void visit_pdu(Frame& frame, int64_t pdunum, uint8_t* value) {
        frame.enter_pdu(pdunum);
        if (const TypeRef type = find_pdu(world_, pdunum); type && value) visit({type, value});
    }

    void visit_open_type(Frame& frame, const ValueRef& value) {
        const OpenTypeRef open(value);
        const bool isEncoded = open.encoding() && open.length();
        if (isEncoded && !open.decoded())
            return is_fixed_open_type(value.type.kind()) ? refuse()
                                                         : admit_octets({open.encoding(), open.length()});
        if (isEncoded) spare_.push_back({open, open.length()});
        visit_pdu(frame, open.pdu_number(), open.decoded());
    }

    // Contents with rules of their own are under those on both sides.
    void visit_contained(Frame& frame, const ContainedRef& contained) {
        if (contained.rules() == kNone && encodes_contained(contained))
            visit_pdu(frame, contained.pdu_number(), *contained.decoded_slot());
    }

    World& world_;
    const Border border_;
    WorkVec<SpareEncoding> spare_;
};

}  // namespace

int encode_without_stored(World& world, Border border, int pdunum, void* value, DataBuffer* output) {
    ZeqGlobal* const record = world.record;
    const CallPlan plan{.operation = ZEQ_ENCODING, .trap = (record->encodingFlags & TRAPPING) != 0};
    const int result = run_call(world, plan, [&](World&) {
        world.mode.printErrors = record->encodingFlags & (DEBUGPDU | PRINT_ERRORS);
        record->pduNumber = static_cast<uint32_t>(pdunum);
        EncodingSearch search(world, border);
        if (const TypeRef type = find_pdu(world, pdunum)) {
            Frame root(world, nullptr, FrameKind::Root);
            root.number = pdunum;
            search.visit({type, static_cast<uint8_t*>(value)});
        }
        for (SpareEncoding& spare : search.spare()) spare.open.set_encoding(spare.open.encoding(), 0);
        const int code = zeqEncode(record, pdunum, value, output);
        for (SpareEncoding& spare : search.spare())
            spare.open.set_encoding(spare.open.encoding(), spare.length);
        return code;
    });
    if (result && output) output->length = 0;
    return result;
}

}  // namespace qorvun
