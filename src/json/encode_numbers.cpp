// BOOLEAN, NULL, INTEGER, ENUMERATED, REAL, and the object identifiers and times that are held as numbers.
#include "codec/number_texts.h"
#include "json/encoder.h"
#include "model/enumerators.h"
#include "values/real/real_in_call.h"
#include "values/real/real_special.h"
#include "values/time/time_checks.h"

using namespace qorvun;
using namespace qorvun::json;

void _zeq_ej_bool(JsonValueFrame* frame) {
    using namespace std::string_view_literals;
    // Any octet other than zero counts as true.
    frame->state.out._zeq_ej_append(*frame->value.place ? "true"sv : "false"sv);
}

void _zeq_ej_null(JsonValueFrame* frame) {
    frame->state.out._zeq_ej_append("null");
}

// ---- INTEGER and ENUMERATED

void _zeq_ej_int(JsonValueFrame* frame) {
    const ValueRef& value = frame->value;
    // Only Kind::Integer is read as signed. A field of one octet that holds 0xFF gives -1 there
    // and 255 for any other kind.
    if (value.type.kind() == Kind::Integer)
        frame->state.out.write_number(zeq_get_int(value.place, value.type->fieldWidth));
    else
        frame->state.out.write_number(zeq_get_uint(value.place, value.type->fieldWidth));
}

void _zeq_ej_huge_int(JsonValueFrame* frame) {
    World& world = frame->state.world;
    // Taken before huge_text, which composes its digits in work memory; they are given back once
    // they are in the output.
    const WorkMark mark = world.work.mark;
    frame->state.out._zeq_ej_append(huge_text(world, frame->value));
    release_work(world, mark);
}

// Looks for a text in steps: the texts of the encoding instructions, then the identifiers of
// additions, or just the identifiers when there are no such texts. The catch-all comes last, and
// without one the call fails.
void _zeq_ej_enum(JsonValueFrame* frame) {
    const Description& description = frame->state.description;
    const Enumerators enumerators(frame->value.type);
    const int64_t number = enumerated_value(frame->value);
    const char* text = nullptr;
    if (const JsonEnumeration* const texts = description.enumeration_of(*frame->type)) {
        // text_of takes 32 bits, so a number that needs more is kept from it: 4294967297 would be
        // cut to 1 and get the text of another enumerator.
        const bool isSigned = frame->value.type.kind() == Kind::Enumerated;
        if (isSigned ? fits_signed(number, 4) : fits_unsigned(static_cast<uint64_t>(number), 4))
            text = description.text_of(*texts, static_cast<uint32_t>(number));
        if (!text) {  // an addition keeps its identifier
            const EnumeratorList additions = enumerators.additions();
            if (const std::optional<unsigned> i = additions.index_of(number)) text = additions.name(*i);
        }
    } else if (const std::optional<Enumerator> known = enumerators.find(number)) {
        text = known->name;
    }
    if (!text && enumerators.catch_all()) text = enumerators.catch_all()->name;
    if (!text) fail(frame->state.world, Row::NotEnumerated, number);
    frame->state.out._zeq_ej_string(text);
}

// ---- REAL

namespace {

// As an alternative that stands for its CHOICE, a string would be taken for another one.
bool is_unwrapped(const JsonValueFrame& frame) {
    // The outermost value has a parent frame without a type, hence the test for null.
    const TypeRecord* const parent = frame.parent->type;
    return parent && static_cast<Kind>(parent->kind) == Kind::Choice &&
           frame.state.description.has(*parent, ZEQ_JSON_UNWRAPPED);
}

void write_special(JsonValueFrame& frame, RealSpecial special) {
    JsonEncoderState& state = frame.state;
    // Plus zero is a plain number and passes before the restriction is looked at; minus zero goes
    // on as the string "-0".
    if (special == RealSpecial::PlusZero) return state.out._zeq_ej_append_char('0');
    // With checking off, a forbidden special is still refused in an UNWRAPPED CHOICE, where it
    // would change what is decoded.
    if (RealRestriction(*frame.type).forbids_specials() && (state.checking || is_unwrapped(frame)))
        fail(state.world, Row::SubtypeViolated);
    state.out._zeq_ej_string(text_of_special(special));
}

void write_binary(JsonValueFrame& frame, std::floating_point auto number) {
    // Infinities, NaN and zeros leave here, so scientific_text gets only finite numbers other than
    // zero.
    if (const RealSpecial special = classify(number); special != RealSpecial::None)
        return write_special(frame, special);
    char room[kRealTextRoom];
    frame.state.out._zeq_ej_append(scientific_text(number, room));
}

void _zeq_ej_format_creal(JsonValueFrame& frame, std::string_view text) {
    World& world = frame.state.world;
    // Texts of special values are sorted out first, since checked_real expects a number.
    if (const RealSpecial special = special_of_text(text); special != RealSpecial::None)
        return write_special(frame, special);
    const DecimalReal real = checked_real(world, text);
    // A text can spell zero in many ways, and its sign decides: 0.00 becomes the number 0, but
    // -0.0 becomes the string "-0".
    if (real.zero())
        return write_special(frame, real.negative ? RealSpecial::MinusZero : RealSpecial::PlusZero);
    // composed_real builds its text in work memory, which is released after the output has taken
    // it.
    const WorkMark mark = world.work.mark;
    frame.state.out._zeq_ej_append(composed_real(world, real, RealStyle::Scientific));
    release_work(world, mark);
}

}  // namespace

void _zeq_ej_real(JsonValueFrame* frame) {
    // A number that was stored as a float is turned back into one below, so that its digits are
    // worked out at that precision: 0.1f held as a double is 0.10000000149011612.
    const StoredReal real = stored_real(frame->state.world, frame->value);
    if (real.isText)
        _zeq_ej_format_creal(*frame, real.text);
    else if (real.isFloat)
        write_binary(*frame, static_cast<float>(real.number));
    else
        write_binary(*frame, real.number);
}
QORVUN_ALSO_NAMED(_zeq_ej_real, _zeq_ej_char_real, _zeq_ej_mixed_real);

// ---- OBJECT IDENTIFIER, RELATIVE-OID, UTCTime and GeneralizedTime

void _zeq_ej_unbnd_objid(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    // An encoded identifier of no octets has no arcs that could be written, so it fails before
    // dotted_text is asked.
    if (frame->value.type.family() == Family::EncodedOid && frame->value.count_field() == 0)
        fail(state.world, Row::BadOidValue, 0);
    // The dotted text is made in work memory, and the mark lets it go after writing.
    const WorkMark mark = state.world.work.mark;
    state.out._zeq_ej_string(dotted_text(state.world, frame->value, state.checking));
    release_work(state.world, mark);
}
QORVUN_ALSO_NAMED(_zeq_ej_unbnd_objid, _zeq_ej_link_objid, _zeq_ej_encoded_objid);

void _zeq_ej_utc_time(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    // Holds the composed text for this call only, so it must be written before the function
    // returns.
    char room[kLongestTime];
    state.out._zeq_ej_string(useful_time_text(state.world, frame->value, {.checked = state.checking}, room));
}
