// What follows from a type alone is worked out once, into a small plan that the world keeps.
//
// Each room has plans of its own shape, and the world knows none of them: it keeps one array for each shape,
// with a place for every type, until it gets another control table or another link. A plan that is all
// `Plan{}` has not been worked out yet. What a plan points to comes from lasting_room().
#pragma once

#include <memory>

#include "core/memory/memory.h"

namespace qorvun {

// The plans of one shape, or of one of its variants; they lie behind it.
struct alignas(16) PlanShelf {
    PlanShelf* next;
    const void* shape;
    unsigned variant;
};

namespace detail {

template <class Plan>
inline constexpr char kShapeOf = 0;  // its address stands for the shape

template <class Plan>
[[gnu::noinline]] Plan* new_plans(World& world, unsigned variant) {
    static_assert(std::is_trivially_destructible_v<Plan> && alignof(Plan) <= alignof(PlanShelf));
    const size_t count = world.schema.table->typeCount;
    auto* const shelf = new (lasting_room(world, sizeof(PlanShelf) + count * sizeof(Plan)))
        PlanShelf{world.plans, &kShapeOf<Plan>, variant};
    auto* const plans = reinterpret_cast<Plan*>(shelf + 1);
    std::uninitialized_value_construct_n(plans, count);
    world.plans = shelf;
    return plans;
}

}  // namespace detail

// The plans of all types, by type index; they never move. A walker asks once, when it begins. Out of memory
// ends the call.
template <class Plan>
Plan* plans_of(World& world, unsigned variant = 0) {
    for (PlanShelf* shelf = world.plans; shelf; shelf = shelf->next)
        if (shelf->shape == &detail::kShapeOf<Plan> && shelf->variant == variant)
            return reinterpret_cast<Plan*>(shelf + 1);
    return detail::new_plans<Plan>(world, variant);
}

// A list that a plan keeps, after it was gathered in work memory.
template <class T>
std::span<T> lasting_copy(World& world, const T* items, size_t count) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (!count) return {};
    auto* const copy = static_cast<T*>(lasting_room(world, count * sizeof(T)));
    std::uninitialized_copy_n(items, count, copy);
    return {copy, count};
}

}  // namespace qorvun
