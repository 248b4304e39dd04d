// WITH COMPONENT and WITH COMPONENTS (X.680 51.8). An inner list is evaluated under a frame of its own, as
// the walk would; when it refuses, the step to that element or component is added to the pending violation.
#include "constraints/check.h"
#include "constraints/plan.h"
#include "core/restore.h"
#include "model/names.h"
#include "values/contents_check.h"

namespace qorvun {

namespace {

// The value's frame names the child.
bool child_satisfies(const Check& parent, const ValueRef& child, const TypeRef& operandType,
                     ConstraintList list) {
    const bool inDuration = parent.frame->kind == FrameKind::Duration;
    Frame frame(parent.world, &child.type.record(), inDuration ? FrameKind::Fraction : FrameKind::Components);
    // Steps left by a record that refused earlier in the list don't belong to this child's path.
    parent.pending.forget_steps();
    if (checkType({parent.checker, parent.world, parent.pending, &frame, child, operandType, parent.excluded,
                   parent.included, parent.inclusions},
                  list))
        return true;
    // Added on the way back, so nested refusals note the innermost step first. It is read from the
    // parent's frame, which must still name this child.
    parent.pending.note_step(*parent.frame, child.type);
    return false;
}

class ComponentsCheck {
public:
    ComponentsCheck(const Check& check, const ConstraintRecord& record)
        : check_(check),
          schema_(check.world.schema),
          value_(check.value()),
          fields_(value_.type.fields()),
          entries_(components_entries(schema_, record)),
          isFull_(record.kind == ZEQ_CK_FULL_COMPONENTS) {}

    // next marks the first component behind those covered so far, so that the gaps between
    // entries, and the rest at the end, are searched for unlisted components.
    bool of_components() const {
        const FieldRecord* next = fields_.data();
        for (const ComponentsEntry& entry : entries_) {
            const FieldRecord* const field = own_field(entry);
            if (!field) continue;
            if (!unlisted_are_absent(next, field)) return false;
            // Entries may be out of order. With components a, b, c, d and entries c, a, the first
            // entry judges the gap before c and moves next to d; the maximum keeps a from moving
            // it back.
            next = std::max(next, field + 1);
            // Under ABSENT a component that merely holds its default counts as missing; otherwise
            // being there is enough. A missing one is refused only under PRESENT, and its inner
            // list is passed by.
            if (!(presence_of(entry) == Presence::Absent ? is_given(*field) : is_there(*field))) {
                if (presence_of(entry) == Presence::Present) return refuse(Row::PresenceViolated, field);
            } else if (!allows(entry, *field, value_.place + field->offset)) {
                return false;
            }
        }
        return unlisted_are_absent(next, fields_.data() + fields_.size());
    }

    // The first entry marked PRESENT must name the chosen alternative. After that the chosen one
    // answers to its own entry; if it has none, only a full list refuses it.
    bool of_alternative() const {
        const Alternative chosen = selected(value_);
        const ComponentsEntry* own = nullptr;
        for (const ComponentsEntry& entry : entries_) {
            const FieldRecord* const field = own_field(entry);
            if (!field) continue;
            if (field == chosen.field) own = &entry;
            if (presence_of(entry) != Presence::Present) continue;
            if (field != chosen.field) return refuse(Row::AbsenceViolated, chosen.field);
            break;
        }
        if (own) return allows(*own, *chosen.field, chosen.value.place);
        return !isFull_ || !chosen.field || refuse(Row::AbsenceViolated, chosen.field);
    }

private:
    // An entry of an included type stands for the component of the same name; without names, of the same
    // place.
    const FieldRecord* own_field(const ComponentsEntry& entry) const {
        const FieldRecord& listed = schema_.field(entry.field);
        if (is_field_of(value_.type, listed)) return removed(listed) ? nullptr : &listed;
        const char* const name = component_name(schema_, listed);
        // By place, an entry.field of 42 with the operand type's first field at 40 fits i = 2, the
        // third component.
        for (size_t i = 0; i < fields_.size(); ++i) {
            const char* const ownName = component_name(schema_, fields_[i]);
            const bool same =
                name && ownName ? strcmp(name, ownName) == 0 : entry.field == check_.operandType->first + i;
            if (same && !removed(fields_[i])) return &fields_[i];
        }
        return nullptr;
    }

    // Of a component that is there.
    bool allows(const ComponentsEntry& entry, const FieldRecord& field, uint8_t* place) const {
        if (presence_of(entry) == Presence::Absent) return refuse(Row::AbsenceViolated, &field);
        if (presence_of(entry) != Presence::Any) check_.pending.note(Row::AbsenceViolated);
        const ConstraintList list = inner_list(schema_, entry);
        // child_satisfies() takes the step of a refusal from this frame, so the component must be
        // entered first.
        enter(field);
        return !list || child_satisfies(check_, {schema_.type(field.type), place, true},
                                        schema_.type(schema_.field(entry.field).type), list);
    }

    // Does nothing for a partial list. Mandatory components are passed by, and the entries are
    // searched last, since that may compare names throughout the type.
    bool unlisted_are_absent(const FieldRecord* field, const FieldRecord* end) const {
        for (; isFull_ && field < end; ++field) {
            const auto lists_it = [&](const ComponentsEntry& entry) { return own_field(entry) == field; };
            if (!removed(*field) && !mandatory(*field) && is_given(*field) &&
                std::ranges::none_of(entries_, lists_it))
                return refuse(Row::AbsenceViolated, field);
        }
        return true;
    }

    bool is_there(const FieldRecord& field) const {
        return is_present(field, value_.place, value_.type->fieldWidth);
    }

    // A DEFAULT that a decoder has put behind a pointer was not in the message.
    bool is_given(const FieldRecord& field) const {
        if (!is_there(field)) return false;
        // Without a presence of its own, the content decides: under DEFAULT 5 a stored 5 counts as
        // not given, a 7 as given.
        if (!has_default(field) || field.presence >= 0) return true;
        const ValueRef component{schema_.type(field.type), value_.place + field.offset, true};
        return !same_in_any_form(check_.world, component.follow(), default_of(schema_, field).follow());
    }

    // Numbers count from 1, so the third component gets 3. The frame is changed in place;
    // checkFullMultTypeConstraint() restores it.
    void enter(const FieldRecord& field) const {
        check_.frame->child = &field;
        check_.frame->number = &field - fields_.data() + 1;
    }

    // Returns false in every case, so that callers can return it directly. Without a field, as
    // when a choice has nothing selected, only the row is noted.
    bool refuse(Row row, const FieldRecord* field) const {
        check_.pending.note(row);
        if (!field) return false;
        enter(*field);
        check_.pending.note_step(*check_.frame, schema_.type(field->type));
        return false;
    }

    const Check& check_;
    const Schema& schema_;
    ValueRef value_;
    std::span<const FieldRecord> fields_;
    std::span<const ComponentsEntry> entries_;
    bool isFull_;
};

}  // namespace

// The first element that fails the inner list ends the loop with a refusal. A list without
// elements passes, and so does a value that is no list.
bool checkSingleTypeConstraint(const Check& check, const ConstraintRecord& record) {
    if (!is_list(check.held.type)) return true;
    const ValueRef list = check.value();
    if (overflows(list)) fail(check.world, Row::SizeExceeded, list.count_field());
    const TypeRef operandType = (is_list(check.operandType) ? check.operandType : list.type).element();

    const Elements elements = checked_elements(check.world, list);
    // The records still to come use the same frame, so it is restored on either way out, after
    // child_satisfies() has read the element's number from it.
    const Restore frame(*check.frame);
    *check.frame = {check.frame->parent, check.frame->type, nullptr, 0, FrameKind::Elements};
    for (const ValueRef element : elements) {
        ++check.frame->number;
        if (!child_satisfies(check, element, operandType, inner_list(check.world.schema, record)))
            return false;
    }
    return true;
}

bool checkFullMultTypeConstraint(const Check& check, const ConstraintRecord& record) {
    const Kind kind = check.held.type.kind();
    if (kind != Kind::Set && kind != Kind::Sequence && kind != Kind::Choice) return true;
    // enter() overwrites the child and number in this frame, which the rest of the list needs as
    // they were.
    const Restore frame(*check.frame);
    const ComponentsCheck components(check, record);
    return kind == Kind::Choice ? components.of_alternative() : components.of_components();
}

}  // namespace qorvun
