// The constraint checker: a walk over a value, depth first, that judges each part after what lies inside of
// it.
//
// The walk follows plans (constraints/plan.h), so it passes by whatever needs no check and settles the usual
// constraints in its loops. Everything else is evaluated the general way (constraints/check.h). A violation
// ends the call.
#pragma once

#include "constraints/check.h"
#include "constraints/findings.h"
#include "constraints/plan.h"

namespace qorvun {

// What zeqConstrainFp holds.
int zeqConstrain(ZeqGlobal* record, int pdunum, void* value, ControlTable* table);
int zeqUserConstrain(ZeqGlobal* record, int pdunum, void* value, ControlTable* table);

class Checker {
public:
    struct Options {
        bool userOnly = false;
        bool partial = false;   // the value is a part of one that is still being decoded
        bool thorough = false;  // see Plans
    };

    Checker(World& world, Options options);
    Checker(const Checker&) = delete;
    Checker& operator=(const Checker&) = delete;

    // Inside a call. The value lies as its parent holds it.
    void checkAll(const ValueRef& value);
    void check_pdu(int64_t pdunum, void* value);

    // ---- for the general way

    bool partial() const { return options_.partial; }

    // Has the decoded value of an open type checked, unless that has been done: several records of its list
    // may accept it, and so may the inner subtyping of any value around it.
    void check_decoded(ContextFrame& frame, const OpenTypeRef& open);

    // Judges the relation at the head of a list, and the records behind it: now when the referenced component
    // has been visited, else at the end of its scope. False outside of scopes.
    bool relate(const Check& check, ConstraintList list);

    // As find_object(). The last answer is kept, since the table constraint on a key and the relations beside
    // it ask for the same object.
    void* object_with(unsigned set, const FieldRecord& field, const ValueRef& key);
    void forget_objects() { found_ = {}; }

private:
    struct Referenced {
        Referenced* next = nullptr;
        const FieldRecord* field = nullptr;
        ValueRef value = {};  // followed
    };
    struct QueuedRelation;

    // Work memory that can go back unless a relation has been queued in it meanwhile.
    struct Scratch {
        WorkMark mark;
        size_t queued;
    };

    struct Scope {
        Scope* outer;
        ScopeRole role;
        const ContextFrame* frame;
        Scratch scratch;
        Referenced* referenced = nullptr;
        QueuedRelation* first = nullptr;
        QueuedRelation* last = nullptr;
        Referenced oldest = {};  // most scopes have one, and then need no work memory
    };

    struct FoundObject {
        unsigned set = 0;
        const FieldRecord* field = nullptr;
        const uint8_t* key = nullptr;
        void* object = nullptr;
    };

    // ---- walk.cpp
    void visit(const Plan& plan, uint8_t* place, bool inParent);
    void visit_unscoped(const Plan& plan, uint8_t* place, bool inParent);
    void visit_scope(const Plan& plan, uint8_t* place, bool inParent);
    void visit_watched(const Plan& plan, uint8_t* place, bool inParent);
    void visit_inside(const Plan& plan, uint8_t* place, bool inParent, Frame& frame);
    void visit_step(const Step& step, uint8_t* parent, Frame& frame);
    void visit_elements(const Step& step, const ValueRef& list, Frame& frame);
    void visit_contained(const ValueRef& value, Frame& frame);
    bool visit_deferred(const ValueRef& held);
    // For the walk, which is the first to come to an open type, and mostly the last.
    void visit_decoded(ContextFrame& frame, const OpenTypeRef& open) {
        if (isWatched_)
            check_decoded(frame, open);
        else
            enter_decoded(frame, open);
    }
    void enter_decoded(ContextFrame& frame, const OpenTypeRef& open);
    void check_own(const ValueRef& held, Frame& frame);
    void check_kind(const Check& check);

    Scratch scratch() const { return {world_.work.mark, queued_}; }
    void give_back(const Scratch& scratch) {
        if (queued_ == scratch.queued && world_.work.mark.next != scratch.mark.next)
            release_work(world_, scratch.mark);
    }

    // ---- open_types.cpp; like a test, it only ever says yes
    bool look_up(const Plan& plan, uint8_t* place, bool inParent);

    // ---- scopes.cpp
    void note_referenced(const Step& step, uint8_t* parent);
    // Queues the relation that the list begins with, to be judged when the scope ends.
    void buildList(const Check& check, ConstraintList list, Scope& scope);
    void judge_queued(Scope& scope);
    static const ValueRef* find_referenced(const Scope& scope, const FieldRecord& field) {
        for (const Referenced* referenced = scope.referenced; referenced; referenced = referenced->next)
            if (referenced->field == &field) return &referenced->value;
        return nullptr;
    }

    World& world_;
    Options options_;
    Plans plans_;
    Scope* scope_ = nullptr;
    size_t queued_ = 0;  // relations, in all scopes
    FoundObject found_;
    bool inContained_ = false;
    bool isWatched_ = false;  // the list of a value around this one may come back to it
    Findings entered_;        // the open types that could be entered again
};

}  // namespace qorvun
