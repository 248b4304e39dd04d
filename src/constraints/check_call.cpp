// The entries of the checker: that of the codecs, and that of the application with its own return codes.
#include "constraints/checker.h"
#include "core/call.h"
#include "core/inner_call.h"
#include "qorvun/constraints.h"
#include "qorvun/return_codes.h"

namespace qorvun {

namespace {

// The codes of zeqCheckConstraints tell the kinds of constraints apart.
int code_of(Row row) {
    // Several rows may share a code: a REAL gives the same one whether it is stored as a number or
    // as text. Rows that aren't listed come out as ZEQ_CONSTRAINT_VIOLATED.
    static constexpr std::pair<Row, int> kCodes[] = {
        {Row::MemoryViolation, ZEQ_MEMORY_FAULT},
        {Row::GlobalDataAccess, ZEQ_LOCK_FAILED},
        {Row::UserConstraintFailed, ZEQ_VIOLATED_USER_CONSTRAINT},
        {Row::SingleValueSigned, ZEQ_VIOLATED_SIGNED_VALUE},
        {Row::SingleValueUnsigned, ZEQ_VIOLATED_UNSIGNED_VALUE},
        {Row::SingleValueReal, ZEQ_VIOLATED_REAL_VALUE},
        {Row::SingleValueRealText, ZEQ_VIOLATED_REAL_VALUE},
        {Row::SingleValueString, ZEQ_VIOLATED_STRING_VALUE},
        {Row::SingleValueIri, ZEQ_VIOLATED_OTHER_VALUE},
        {Row::SingleValueViolated, ZEQ_VIOLATED_STRUCTURED_VALUE},
        {Row::ValueRangeSigned, ZEQ_VIOLATED_SIGNED_RANGE},
        {Row::ValueRangeUnsigned, ZEQ_VIOLATED_UNSIGNED_RANGE},
        {Row::ValueRangeReal, ZEQ_VIOLATED_REAL_RANGE},
        {Row::ValueRangeRealText, ZEQ_VIOLATED_REAL_RANGE},
        {Row::SizeViolated, ZEQ_VIOLATED_STRING_SIZE},
        {Row::ElementCountViolated, ZEQ_VIOLATED_LIST_SIZE},
        {Row::AlphabetViolated, ZEQ_VIOLATED_ALPHABET},
        {Row::AbsenceViolated, ZEQ_VIOLATED_ABSENCE},
        {Row::PresenceViolated, ZEQ_VIOLATED_PRESENCE},
        {Row::TableConstraintViolated, ZEQ_VIOLATED_TABLE},
        {Row::ComponentRelationViolated, ZEQ_VIOLATED_RELATION},
        {Row::ExtensibleRelationViolated, ZEQ_VIOLATED_RELATION},
        {Row::NotEnumerated, ZEQ_VIOLATED_ENUMERATED},
        {Row::TypeConstraintViolated, ZEQ_VIOLATED_TYPE},
        {Row::OpenTypePduOutOfRange, ZEQ_BAD_PDU_NUMBER},
        {Row::BadOid, ZEQ_LIMIT_EXCEEDED},
        {Row::NullPointerInValue, ZEQ_NULL_POINTER},
        {Row::PatternViolated, ZEQ_VIOLATED_PATTERN},
        {Row::PatternCheckerNotLinked, ZEQ_PATTERN_NOT_LINKED},
        {Row::BadOidIri, ZEQ_BAD_OID_IRI},
        {Row::BadOidIriArc, ZEQ_BAD_OID_IRI},
    };
    const auto* const found = std::ranges::find(kCodes, row, &std::pair<Row, int>::first);
    return found == std::end(kCodes) ? ZEQ_CONSTRAINT_VIOLATED : found->second;
}

// Leaves the row in the world, where zeqCheckConstraints finds it after the call and turns it into
// a code of its own. The verdict ends the check at the first violation.
Verdict zeqConErrHandler(World& world, Row row, const void*) {
    world.lastErrorRow = row;
    if (is_set(world, kErrorPath)) compose_numbered_path(world);
    return Verdict::End;
}

// A check that no codec has around it.
int run_check(World& world, int pdunum, void* value, Checker::Options options, ErrorRoutine errorRoutine) {
    ZeqGlobal& record = *world.record;
    const CallPlan plan{.operation = ZEQ_CHECKING,
                        .trap = services_trap(world),
                        .errorRoutine = errorRoutine,
                        .isService = true};
    return run_call(world, plan, [&](World&) {
        // A check is neither encoding nor decoding, so a flag set on either side counts,
        // STRICT_CONSTRAINT_CHECKING for one. The cast drops the flags above the low 32 bits.
        world.mode.callFlags = static_cast<uint32_t>(record.encodingFlags | record.decodingFlags);
        world.mode.relaxed = record.decodingFlags & ZEQ_RELAXED;
        // With this set, constrain() goes straight to the checker when it is reached from inside
        // this call, and opens no second one.
        world.mode.checking = true;
        record.pduNumber = static_cast<uint32_t>(pdunum);
        // Has to stand before the checker opens frames of its own: walks up the path, like that of
        // level_under(), stop at a root.
        Frame root(world, nullptr, FrameKind::Root);
        root.number = pdunum;
        const ValueRef read{find_pdu(world, pdunum), static_cast<uint8_t*>(value)};
        // `read` lives only as long as this lambda runs, so the pointer must not be followed
        // later. A number without a type leaves mode.value alone, and check_pdu() still gets to
        // see it.
        if (read.type) world.mode.value = &read;
        Checker(world, options).check_pdu(pdunum, value);
        return 0;
    });
}

// Applications can reach this through zeqConstrainFp too; they get a code, and no exception.
int constrain(ZeqGlobal* record, int pdunum, void* value, Checker::Options options) {
    World* const world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    // A codec that is checking already has a call around it, and whatever the checker raises
    // belongs to that one. Without such a call, or from a function of the application within it,
    // run_check() sets up a call that catches the error and returns its code.
    if (!world->mode.checking || world->mode.inApplication)
        return run_check(*world, pdunum, value, options, zeqDenError);
    Checker(*world, options).check_pdu(pdunum, value);
    return 0;
}

}  // namespace

int zeqConstrain(ZeqGlobal* record, int pdunum, void* value, ControlTable*) {
    return constrain(record, pdunum, value, {});
}

int zeqUserConstrain(ZeqGlobal* record, int pdunum, void* value, ControlTable*) {
    return constrain(record, pdunum, value, {.userOnly = true});
}

}  // namespace qorvun

using namespace qorvun;

int zeqCheckConstraints(ZeqGlobal* record, int pdunum, void* value) {
    World* const world = world_of(record);
    if (!world) return record ? ZEQ_NO_CONTROL_TABLE : ZEQ_BAD_ARGUMENT;
    // Answered before the value is looked at, so a null pointer passes here as well.
    if (!world->schema.has_constraints()) return 0;
    // Inside another call the function runs once more as an inner call. That second entry has to
    // find in_call() false, or it would go round without end.
    if (world->in_call())
        return run_inner_call(*world, [=] { return zeqCheckConstraints(record, pdunum, value); });
    // Empties the message, so that a path from an earlier check isn't taken for a result of this
    // one.
    if (is_set(*world, kErrorPath)) record->messageBuffer[0] = 0;

    // Reset for the same reason: the row is read after the call even if the handler never ran.
    world->lastErrorRow = Row::NoMessage;
    const int code = run_check(*world, pdunum, value, {}, zeqConErrHandler);
    // Any other code than the row's own is that of a failure in the clean-up.
    const Row row = world->lastErrorRow;
    // 0 passes through as it is. For a violated size the call returns the code of the row
    // SizeViolated; the two agree, and the caller gets ZEQ_VIOLATED_STRING_SIZE.
    return code && code == static_cast<int>(message(row).returnCode) ? code_of(row) : code;
}
