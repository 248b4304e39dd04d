#include "ber/tags.h"

#include <algorithm>

#include "core/call.h"

namespace qorvun::ber {

// The table counts PDUs, whatever the application does.
TypeRef deferred_type(const World& world, const TypeRef& type) {
    const ControlTable& table = *world.schema.table;
    const unsigned number = type->first;
    if (number < 1 || number > static_cast<unsigned>(table.pduCount) || table.pduMap[number - 1] == kNoType)
        return {};
    return world.type(table.pduMap[number - 1]);
}

std::span<const uint16_t> own_tags(const World& world, const TypeRef& type) {
    const std::span<const uint16_t> tags = type.tags();
    if (type.kind() != Kind::OpenTypeFixed && type.kind() != Kind::OpenTypeFixedExtra) return tags;
    const TypeRef contained = deferred_type(world, type);
    size_t held = contained ? contained.tags().size() : 0;
    if (held && replaces_tag(type.record())) --held;
    return tags.first(tags.size() - std::min(held, tags.size()));
}

}  // namespace qorvun::ber
