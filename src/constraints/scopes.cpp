// When a component relation is judged (X.682 10).
//
// Each scope keeps the referenced components that have been visited in it, one for each field. Mostly the
// component comes first and the relation is judged at once; the others wait for the end of the scope.
#include "constraints/checker.h"
#include "core/kept_path.h"
#include "core/restore.h"

namespace qorvun {

struct Checker::QueuedRelation {
    QueuedRelation* next;
    ConstraintList list;
    ValueRef held;
    TypeRef operandType;
    ContextFrame* path;
    bool included;
    bool inContained;
};

namespace {

ValueRef default_or_none(const Schema& schema, const FieldRecord& field) {
    return has_default(field) ? default_of(schema, field).follow() : ValueRef{};
}

}  // namespace

void Checker::note_referenced(const Step& step, uint8_t* parent) {
    if (!scope_) return;
    Referenced* referenced = scope_->referenced;
    while (referenced && referenced->field != step.field) referenced = referenced->next;
    // As for the decoders: an absent one leaves the say to one that came, and counts only by its DEFAULT.
    const bool present = step.is_present(parent);
    if (!present && (referenced || !has_default(*step.field))) return;
    if (!referenced) {
        referenced = scope_->referenced ? new_work<Referenced>(world_, scope_->referenced) : &scope_->oldest;
        referenced->field = step.field;
        scope_->referenced = referenced;
    }
    referenced->value = present ? ValueRef{step.plan->type, parent + step.offset, true}.follow()
                                : default_or_none(world_.schema, *step.field);
}

bool Checker::relate(const Check& check, ConstraintList list) {
    // The scope that a value opens is for its components.
    Scope* const innermost = scope_ && scope_->frame == check.frame ? scope_->outer : scope_;
    if (!innermost) return false;
    const ComponentRelation relation = relation_of(world_.schema, list.front());
    if (!relation.component) return true;

    Scope& scope = *relation.scope_among(innermost);
    if (const ValueRef* const referenced = find_referenced(scope, *relation.component)) {
        Violation pending(world_);
        const Check anew{*this, world_,        pending, check.frame, check.held, check.operandType,
                         false, check.included};
        if (!check_from_relation(anew, list, *referenced)) pending.raise(*check.frame);
    } else {
        buildList(check, list, scope);
    }
    return true;
}

void Checker::buildList(const Check& check, ConstraintList list, Scope& scope) {
    // The value's frame is its own, since a violation writes there. A relation behind one that waited stands
    // on a copy already, which does not lead through the scope's frame, but to its parent.
    const ContextFrame* const end = scope.frame->parent;
    auto* const path = new_work<ContextFrame>(world_, *check.frame);
    path->parent = keep_path(world_, path->parent, scope.last ? scope.last->path->parent : end, end);
    auto* const queued = new_work<QueuedRelation>(world_, nullptr, list, check.held, check.operandType, path,
                                                  check.included, inContained_);
    (scope.last ? scope.last->next : scope.first) = queued;
    scope.last = queued;
    ++queued_;
}

void Checker::judge_queued(Scope& scope) {
    const Restore path(world_.call.errorContext);
    const Restore contained(inContained_);
    for (const QueuedRelation* queued = scope.first; queued; queued = queued->next) {
        const Scratch before = scratch();
        world_.call.errorContext = queued->path;
        inContained_ = queued->inContained;
        const FieldRecord& component = *relation_of(world_.schema, queued->list.front()).component;
        const ValueRef* const referenced = find_referenced(scope, component);

        Violation pending(world_);
        const Check check{*this, world_,          pending, queued->path, queued->held, queued->operandType,
                          false, queued->included};
        if (!check_from_relation(check, queued->list,
                                 referenced ? *referenced : default_or_none(world_.schema, component)))
            pending.raise(*queued->path);
        give_back(before);
        --queued_;
    }
}

}  // namespace qorvun
