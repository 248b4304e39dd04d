// The walk, and the checks that hold for every value of a kind whether or not a constraint was written.
#include "codec/contained.h"
#include "constraints/checker.h"
#include "core/call.h"
#include "core/process_wide.h"
#include "core/restore.h"
#include "model/enumerators.h"
#include "values/characters.h"
#include "values/contents_check.h"
#include "values/oid/oid_iri.h"

namespace qorvun {

namespace {

// With userOnly set the strict flag has no effect, so such a walk is planned as UserOnly even when
// STRICT_CONSTRAINT_CHECKING is on.
Manner manner_of(const World& world, const Checker::Options& options) {
    if (options.userOnly) return Manner::UserOnly;
    return world.mode.callFlags & STRICT_CONSTRAINT_CHECKING ? Manner::Strict : Manner::Full;
}

void check_oid_contents(World& world, const ValueRef& value) {
    const StringView contents = checked_string(world, value);
    // The size is settled before the last octet is read below, so a count beyond the room of an
    // in-place value never becomes an index.
    if (oid_in_place(value.type.record()) && contents.count > value.type->bound)
        fail(world, Row::SizeExceeded, contents.count);
    // The last octet of an arc has its high bit clear. Contents 2A 86 48 may end there, while 2A
    // 86 breaks off inside of an arc and fails. Empty contents fail too, unless the rules are
    // relaxed.
    if (contents.count ? contents.octets()[contents.count - 1] >= 0x80 : !world.mode.relaxed)
        fail(world, Row::BadOid, contents.count);
}

// Codecs do this themselves.
void check_iri(World& world, const ValueRef& value) {
    if (value.type.kind() == Kind::CharsPadded || !string_of(value).octets()) return;
    const StringView text = checked_string(world, value);
    _zeq_check_oid_iri(world, as_text({text.octets(), text.count}), value.type->universalTag == kOidIri);
}

}  // namespace

Checker::Checker(World& world, Options options)
    : world_(world),
      options_(options),
      plans_(world, manner_of(world, options), options.thorough),
      entered_(world) {}

void Checker::check_pdu(int64_t pdunum, void* value) {
    const TypeRef type = require_pdu(world_, pdunum, Row::OpenTypePduOutOfRange, world_.mode.isDecoder);
    if (!value) fail(world_, Row::NullPointerInValue);
    checkAll({type, static_cast<uint8_t*>(value)});
}

// Inline: each loop that calls it gets branches of its own, which the processor predicts better, and a value
// that look_up() settles costs no call.
[[gnu::always_inline]] inline void Checker::visit(const Plan& plan, uint8_t* place, bool inParent) {
    // The cheap ways out come first, and each of them skips the frame and the own check as well. A
    // change that has to see every value must therefore stand above them or be known to the plan.
    if (plan.isFlat && plan.passes_flat(place)) return;
    // The result is dropped and the same plan is read again below, so planning has to complete it
    // in place.
    if (plan.inside == Plan::Unplanned) [[unlikely]]
        plans_.of(plan.type);
    if (plan.lookup && look_up(plan, place, inParent)) return;
    if (plan.watchesInside) [[unlikely]]
        return visit_watched(plan, place, inParent);
    if (plan.opensScope) return visit_scope(plan, place, inParent);
    if (plan.inside == Plan::Deferred && visit_deferred({plan.type, place})) return;
    visit_unscoped(plan, place, inParent);
}

void Checker::checkAll(const ValueRef& value) {
    const Plan& plan = plans_.of(value.type);
    if (!plan.test_of_whole().passes(value.place)) visit(plan, value.place, value.inParent);
}

// ---- what lies inside

[[gnu::always_inline]] inline void Checker::visit_step(const Step& step, uint8_t* parent, Frame& frame) {
    // Noted ahead of the tests for presence and content: what another constraint refers to must be
    // known even when it is absent or needs no visit.
    if (step.isReferenced) note_referenced(step, parent);
    if (!step.is_present(parent) || step.test.passes(parent + step.offset)) return;
    frame.enter(*step.field, step.number);
    visit(*step.plan, parent + step.offset, true);
}

// Goes through what lies inside first and judges the value itself last, so a fault in a child is
// raised before one of its parent. A null pointer only skips the inside; the own check still runs,
// and it gets the place that holds the pointer, not what it points to.
[[gnu::always_inline]] inline void Checker::visit_inside(const Plan& plan, uint8_t* place, bool inParent,
                                                         Frame& frame) {
    const TypeRecord& type = plan.type.record();
    uint8_t* value = place;
    if (plan.inside != Plan::Nothing && behind_pointer(type) && !(value = load<uint8_t*>(place))) {
        // Nothing can be visited; check_own says so.
    } else if (plan.inside == Plan::Components) {
        for (const Step& step : plan.steps) visit_step(step, value, frame);
    } else if (plan.inside == Plan::Alternative) {
        // The stored index counts from 1. With three alternatives, 3 gives step 2; 0 wraps around
        // to the greatest number and 4 gives 3, so neither selects a step.
        const uint64_t index = zeq_get_uint(value, type.fieldWidth) - 1;
        if (index < plan.steps.size()) visit_step(plan.steps[index], value, frame);
    } else if (plan.inside == Plan::Elements) {
        // Behind a pointer the list no longer lies in its parent, so inParent holds only for a
        // list in place.
        visit_elements(plan.steps.front(), {plan.type, value, inParent && value == place}, frame);
    } else if (plan.inside == Plan::Contained) {
        visit_contained({plan.type, value}, frame);
    }
    if (!plan.own.is_needless() && !plan.own.passes(place)) check_own({plan.type, place, inParent}, frame);
}

void Checker::visit_unscoped(const Plan& plan, uint8_t* place, bool inParent) {
    Frame frame(world_, &plan.type.record());
    visit_inside(plan, place, inParent, frame);
}

// The scope links to the one around it and keeps the address of this frame, so both must live
// until the inside is done. Queued checks wait until then because they may need components that
// come later, and they are judged while this scope is still the current one.
void Checker::visit_scope(const Plan& plan, uint8_t* place, bool inParent) {
    Frame frame(world_, &plan.type.record());
    Scope scope{scope_, scope_role(plan.type.record()), &frame, scratch()};
    const Restore outer(scope_);
    scope_ = &scope;
    visit_inside(plan, place, inParent, frame);
    if (scope.first) judge_queued(scope);
    give_back(scope.scratch);
}

// The mark holds for everything visited below this value, and goes back to what it was even when a
// check throws.
void Checker::visit_watched(const Plan& plan, uint8_t* place, bool inParent) {
    const Restore outside(isWatched_);
    isWatched_ = true;
    if (plan.opensScope)
        visit_scope(plan, place, inParent);
    else
        visit_unscoped(plan, place, inParent);
}

void Checker::visit_elements(const Step& step, const ValueRef& list, Frame& frame) {
    // The count can't be trusted to lead through the elements, so none is visited; check_kind has
    // the failure for this.
    if (overflows(list)) return;
    frame.kind = FrameKind::Elements;
    const Test test = step.test;
    for (const ValueRef element : Elements(list)) {
        // Counted before the test, so that elements which pass count as well and a message gives
        // the true position, beginning with 1.
        ++frame.number;
        if (!test.passes(element.place)) visit(*step.plan, element.place, true);
    }
}

// The decoded value first; beside it the string counts only when it is there.
void Checker::visit_contained(const ValueRef& value, Frame& frame) {
    const ContainedRef contained(value);
    const std::span<const FieldRecord> fields = value.type.fields();
    if (uint8_t* const decoded = contained.has_decoded() ? *contained.decoded_slot() : nullptr) {
        const Restore outside(inContained_);
        // Lets check_kind apply the built-in alphabet to types that refer to the input, too. It
        // ends with this block, so the string below is checked without it.
        inContained_ = true;
        frame.enter(fields[1], 2);
        checkAll({contained.decoded_type(), decoded});
        if (encodes_contained(contained)) return;
    }
    frame.enter(fields[0], 1);
    checkAll(contained.string());
}

// The decoded value of a fixed open type takes its place when the flags say so.
bool Checker::visit_deferred(const ValueRef& held) {
    // False lets visit() go on as usual: the flag is off, the value is null or nothing is decoded.
    // After true, the open type's own check is left out.
    const ValueRef value = held.follow();
    if (!(world_.mode.callFlags & IGNORE_DEFER_DECODING) || !value.place) return false;
    uint8_t* const decoded = OpenTypeRef(value).decoded();
    if (!decoded) return false;
    const TypeRef type = require_pdu(world_, value.type->first, Row::OpenTypePduOutOfRange, true);
    checkAll({type, decoded});
    return true;
}

void Checker::check_decoded(ContextFrame& frame, const OpenTypeRef& open) {
    if (!open.pdu_number() || !open.decoded() || entered_.find(open.decoded_slot())) return;
    // Entered before the walk goes down, so that coming upon the same slot again, even from inside
    // of the value, ends above.
    entered_.add(open.decoded(), open.decoded_slot());
    enter_decoded(frame, open);
}

// By the checker that is linked, if there is a decoded value.
void Checker::enter_decoded(ContextFrame& frame, const OpenTypeRef& open) {
    const auto linkedChecker = process_wide(zeqConstrainFp);
    const int pdunum = static_cast<int>(open.pdu_number());
    if (!linkedChecker || !pdunum || !open.decoded()) return;
    const Restore kind(frame.kind);
    const Restore number(frame.number);
    frame.enter_pdu(pdunum);

    // When the linked function is the one this walk stands for, the walk goes on in this checker
    // and keeps its plans and entered values. Any other function is called and answers with a
    // code, which is thrown with the last recorded row, so that it ends this walk like a failure
    // of its own.
    if (linkedChecker == (options_.userOnly ? zeqUserConstrain : zeqConstrain)) {
        const Restore scope(scope_);
        scope_ = nullptr;  // no at-notation leads out of a PDU
        check_pdu(pdunum, open.decoded());
    } else if (const int code =
                   linkedChecker(world_.record, pdunum, open.decoded(), world_.record->controlTable)) {
        throw Raised{world_.lastErrorRow, code};
    }
}

// ---- the value itself

void Checker::check_own(const ValueRef& held, Frame& frame) {
    const Scratch before = scratch();
    Violation pending(world_);
    const Check check{*this, world_, pending, &frame, held, held.type};
    // The visits inside have left the frame at the last child; a failure from here on concerns the
    // value itself.
    frame.child = nullptr;
    frame.number = 0;

    const TypeRef& type = held.type;
    // Called only for its failure on a null pointer, which visit_inside has passed over.
    if (is_constructed(type)) check.value();
    if (type.family() == Family::EncodedOid) check_oid_contents(world_, check.value());
    if (is_iri_in_one_piece(type) && world_.record->runningOperation == ZEQ_CHECKING)
        check_iri(world_, check.value());

    // What the list notes in `pending` is raised only if the list as a whole fails. Notes left by
    // a union member that failed before another one passed are dropped with it.
    if (const ConstraintList list = constraints_of(type)) {
        if (!(options_.userOnly ? check_user_constraints(check, list) : checkType(check, list)))
            pending.raise(frame);
    } else if (type.kind() == Kind::OpenType && held.follow().place) {
        // Reached only by an open type without a constraint list.
        visit_decoded(frame, OpenTypeRef(held.follow()));
    }
    check_kind(check);
    give_back(before);
}

// These come behind the type's list, whose message says more.
void Checker::check_kind(const Check& check) {
    const TypeRef& type = check.held.type;
    // Holds for user-only walks as well, which is why it stands before the return below.
    if (is_list(type) && overflows(check.value()))
        fail(world_, Row::SizeExceeded, check.value().count_field());
    if (options_.userOnly) return;

    const bool hasAlphabet =
        is_held_to_built_in_alphabet(type) && (!refers_to_input(type.record()) || inContained_);
    if (hasAlphabet && !checkOptPmtAlpbt(check, nullptr)) check.pending.raise(*check.frame);

    // Whether an unknown number is a fault depends on the type and on strictness, so one type may
    // pass here and fail in a strict walk.
    if (must_be_enumerator(type, check.strict())) {
        const int64_t number = enumerated_value(check.value());
        if (!Enumerators(type).find(number)) fail(world_, Row::NotEnumerated, number);
    }
}

}  // namespace qorvun
