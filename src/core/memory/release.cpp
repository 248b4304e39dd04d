// One recursive walk over the views of a value: what lies inside goes first, then the piece that held it.
#include "core/memory/release.h"

#include "core/call.h"
#include "core/errors/return_codes.h"
#include "core/memory/memory.h"
#include "model/value.h"
#include "qorvun/variables.h"

namespace qorvun {

namespace {

// What a decoder converts, joins or puts elsewhere than behind a pointer, it copies whatever the type says.
bool held_as_encoded(const TypeRef& type) {
    if (type.family() == Family::OpenType)
        return type.kind() == Kind::OpenType || !replaces_tag(type.record());
    return type.traits().storage == Storage::Pointer && type.traits().unit <= 1;
}

}  // namespace

bool octets_in_input(const World& world, const TypeRef& type) {
    constexpr uint64_t kByTypeIndex = 0x2, kOwnObjects = 0x4;
    const ZeqGlobal& record = *world.record;
    if (!refers_to_input(type.record()) || !held_as_encoded(type) || world.call.inputIsTemporary ||
        record.decodingFlags & COMPRESS ||
        (record.internalFlags & (kByTypeIndex | kOwnObjects)) == (kByTypeIndex | kOwnObjects))
        return false;
    switch (record.encodingRules) {
        case ZEQ_BER:
        case ZEQ_DER:
        case ZEQ_CER:
            return true;
        case ZEQ_XER:
        case ZEQ_CXER:
            return type.kind() == Kind::Any || type.kind() == Kind::OpenType;
        default:
            return false;
    }
}

namespace {

// Every step answers whether the kinds it met are known; after an unknown one the rest stays allocated.
class Release {
public:
    explicit Release(World& world)
        : world_(world),
          rules_(world.record->encodingRules),
          keepsPieces_(world.record->decodingFlags & OBJECT_HANDLE) {}

    // The value of a PDU, its outermost block included.
    bool pdu(const TypeRef& type, void* block) {
        outermost_ = world_.record->decodingFlags & IGNORE_PDU_TAG ? &type.record() : nullptr;
        return in_block({type, static_cast<uint8_t*>(block)});
    }

private:
    void free_piece(void* piece) const {
        if (piece && !keepsPieces_) free_call(world_, piece);
    }

    void free_octets(const TypeRef& type, void* octets) const {
        const bool alwaysCopied = contained_ || &type.record() == outermost_;
        if (alwaysCopied || !octets_in_input(world_, type)) free_piece(octets);
    }

    bool in_block(const ValueRef& value) {
        if (!value.place) return true;
        if (!held(value)) return false;
        free_piece(value.place);
        return true;
    }

    // A value where its parent holds it.
    bool held(const ValueRef& value) {
        if (!behind_pointer(value.type.record())) return contents(value);
        const ValueRef target = value.follow();
        if (!target.place) return true;
        if (!contents(target)) return false;
        free_piece(target.place);
        return true;
    }

    bool contents(const ValueRef& value) {
        const KindTraits& traits = value.type.traits();
        switch (traits.family) {
            case Family::Components:
                return components(value);
            case Family::Choice: {
                const Alternative alternative = selected(value);
                return !alternative.number || removed(*alternative.field) || held(alternative.value);
            }
            case Family::SetOf:
            case Family::SequenceOf:
                return elements(value);
            case Family::OpenType:
                return open_type(value);
            case Family::Contained:
                return contained(value);
            case Family::Real:
                if (value.type.kind() == Kind::RealMixed && value.count_field() == 1)
                    free_piece(value.data_pointer());
                return true;
            case Family::Unused:
                if (value.type.kind() == Kind::InfoObject) return components(value);
                return value.type.kind() == Kind::TypeField;
            default:
                string(value);
                return true;
        }
    }

    void string(const ValueRef& value) {
        const TypeRecord& type = value.type.record();
        const KindTraits& traits = value.type.traits();
        const bool pointedOid = traits.family == Family::EncodedOid && !oid_in_place(type);
        if (linked(type)) {
            const bool pointed = traits_of(traits.segment).storage == Storage::Pointer;
            nodes(value, [&](uint8_t* node) {
                if (pointed) free_octets(value.type, load<void*>(node + type.dataOffset));
                return true;
            });
        } else if (traits.storage == Storage::Pointer || pointedOid) {
            free_octets(value.type, value.data_pointer());
        }
    }

    bool components(const ValueRef& value) {
        const bool isObject = value.type.kind() == Kind::InfoObject;
        for (const Component component : Components(value)) {
            const bool objectList =
                component.value.type.kind() == Kind::InfoObject && in_addition_group(*component.field);
            if (isObject && (component.field->flags & 0x08 || objectList)) continue;
            if (component.present && !is_default_itself(component) && !held(component.value)) return false;
        }
        return true;
    }

    // Decoders let an absent component point to its DEFAULT in the control table.
    bool is_default_itself(const Component& component) const {
        const TypeRecord& type = component.value.type.record();
        return has_default(*component.field) && (behind_pointer(type) || linked(type)) &&
               load<void*>(component.value.place) ==
                   load<void*>(default_of(world_.schema, *component.field).place);
    }

    bool elements(const ValueRef& list) {
        const Storage storage = list.type.traits().storage;
        if (storage != Storage::Inline && storage != Storage::Pointer) {
            const TypeRef element = list.type.element();
            return nodes(list, [&](uint8_t* node) { return held({element, node + list.type->dataOffset}); });
        }
        for (const ValueRef element : Elements(list))
            if (!held(element)) return false;
        if (storage == Storage::Pointer) free_piece(list.data_pointer());
        return true;
    }

    template <class Inside>
    bool nodes(const ValueRef& list, Inside inside) {
        for (auto* node = load<uint8_t*>(list.place); node;) {
            auto* const next = load<uint8_t*>(node);
            if (!inside(node)) return false;
            free_piece(node);
            node = next;
        }
        return true;
    }

    bool open_type(const ValueRef& value) {
        if (!zeqFreeOpenTypeEncoding) return true;
        const OpenTypeRef open(value);
        const bool isXml = rules_ == ZEQ_XER || rules_ == ZEQ_CXER;
        const bool ownEncoding = open.length() || isXml || world_.record->internalFlags & 0x8;
        if (ownEncoding) free_octets(value.type, open.encoding());
        if (!open.decoded()) return true;

        const TypeRef type = find_pdu(world_, open.pdu_number(), true);
        Release inner(*this);
        inner.keepsPieces_ = false;
        return type && inner.pdu(type, open.decoded());
    }

    bool contained(const ValueRef& value) {
        const ContainedRef both(value);
        if (!held(both.string())) return false;
        if (!both.has_decoded()) return true;
        Release inner(*this);
        inner.contained_ = true;
        if (both.rules() != kNone) inner.rules_ = static_cast<uint32_t>(both.rules());
        return inner.in_block({both.decoded_type(), *both.decoded_slot()});
    }

    World& world_;
    uint32_t rules_;  // of the encoding that the value came from
    bool keepsPieces_;
    bool contained_ = false;                 // in another value's string, which doesn't outlive the decoding
    const TypeRecord* outermost_ = nullptr;  // always copied when its tag is ignored
};

}  // namespace

}  // namespace qorvun

using namespace qorvun;

int zeqFreePDU(ZeqGlobal* record, int pdunum, void* value) {
    constexpr int kBadPdu = 33;
    if (!record) return kBadArgument;
    World* world = world_of(record);
    const TypeRef type = world ? find_pdu(*world, pdunum) : TypeRef{};
    if (!type) return kBadPdu;
    return Release(*world).pdu(type, value) ? 0 : kInternalError;
}
