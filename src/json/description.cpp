// The generated tables are searched where they lie. Their indexes count from 1.
#include "json/description.h"

#include "codec/text_checks.h"
#include "core/call.h"
#include "json/plain_text.h"
#include "model/name_index.h"
#include "model/names.h"

namespace qorvun::json {

namespace {

bool is_named(const char* listed, std::string_view name) {
    return listed && compare_listed_name(listed, name) == 0;
}

unsigned search_in_turn(std::span<const JsonName> names, std::string_view name) {
    for (const JsonName& listed : names)
        if (is_named(listed.text, name)) return listed.value;
    return 0;
}

unsigned search_by_halves(std::span<const JsonName> names, std::string_view name) {
    const auto found = std::ranges::partition_point(
        names, [name](const JsonName& listed) { return compare_listed_name(listed.text, name) < 0; });
    return found != names.end() && is_named(found->text, name) ? found->value : 0;
}

unsigned search_by_hash(const JsonInfoTable& table, const JsonHashHead& head, std::string_view name) {
    if (head.bucketCount == 0) return 0;
    const JsonHashChain* const chains = &table.hashChains[head.firstChain - 1];
    for (unsigned link = name_hash(head.seed, name) % head.bucketCount + 1; link;
         link = chains[link - 1].next) {
        const unsigned listed = chains[link - 1].name;
        if (listed && is_named(table.names[listed - 1].text, name)) return table.names[listed - 1].value;
    }
    return 0;
}

std::string_view label_of(World& world, std::string_view name) {
    const std::span<const uint8_t> octets = as_octets(name);
    const uint8_t* const end = octets.data() + octets.size();
    if (name.size() > kLongestName || end_of_plain(octets.data(), end) != end) return {};
    const size_t size = name.size() + 3;
    auto* const label = static_cast<char*>(memset(lasting_room(world, size + kBlock), 0, size + kBlock));
    label[0] = '"';
    memcpy(std::ranges::copy(name, label + 1).out, "\":", 2);
    return {label, size};
}

}  // namespace

JsonWay Description::way_of(const TypeRef& type) const {
    const TypeRecord& record = type.record();
    const AnyHandler handler = direction_.handler_for(world_, record);
    const bool hasSyntax = is_useful_time(record) || is_iri(record);
    if (handler != direction_.textHandler || type.family() != Family::CharString ||
        type.kind() == Kind::CharsPadded || hasSyntax)
        return {&record, handler};
    const uint64_t limit = size_limit({type, nullptr, !behind_pointer(record)}, true);
    const auto longest = static_cast<uint32_t>(std::min({limit, utf8_limit(record), uint64_t{kLongestName}}));
    return {&record, handler, longest + 1, type.kind() == Kind::CharsPointer && !behind_pointer(record)};
}

// A replaced name belongs to the type of a component.
Plan Description::new_plan(const TypeRef& type) const {
    if (type.family() != Family::Components && type.family() != Family::Choice) return {way_of(type)};
    const std::span<const FieldRecord> fields = type.fields();
    const FieldRecord* const holder = relay_holder(type);
    auto* const members = static_cast<JsonMember*>(lasting_room(world_, fields.size() * sizeof(JsonMember)));
    for (size_t i = 0; i < fields.size(); ++i) {
        const FieldRecord& field = fields[i];
        const bool isReplaced = has(types_[field.type], ZEQ_JSON_NAME);
        const char* const name = isReplaced ? infos_[field.type].name : component_name(world_.schema, field);
        members[i] = name && &field != holder ? JsonMember{name, label_of(world_, name)} : JsonMember{};
        members[i].way = way_of(world_.type(field.type));
    }
    return {way_of(type), members, holder};
}

bool Description::_is_null_possible(const TypeRecord& type) const {
    switch (static_cast<Kind>(type.kind)) {
        case Kind::Null:
        case Kind::Any:
        case Kind::OpenType:
            return true;
        case Kind::Choice:
            return has(type, ZEQ_JSON_UNWRAPPED) && (has(type, ZEQ_JSON_NULLABLE) || extensible(type));
        case Kind::OpenTypeFixed:
        case Kind::OpenTypeFixedExtra: {
            const TypeRef contents = find_pdu(world_, type.first, true);
            return contents && _is_null_possible(contents.record());
        }
        default:
            return false;
    }
}

unsigned Description::get_idx_using_search_decoder(unsigned search, std::string_view name) const {
    if (search == 0) return 0;
    const auto [entry, method] = table_->searches[search - 1];
    if (entry == 0) return 0;
    const auto range = [this](const JsonNameRange& names) {
        return names.count ? std::span(&table_->names[names.first - 1], names.count)
                           : std::span<const JsonName>();
    };
    switch (method & 3) {
        case ZEQ_JSON_SEARCH_LINEAR:
            return search_in_turn(range(table_->ranges[entry - 1]), name);
        case ZEQ_JSON_SEARCH_BINARY:
            return search_by_halves(range(table_->ranges[entry - 1]), name);
        case ZEQ_JSON_SEARCH_HASH:
            return search_by_hash(*table_, table_->hashHeads[entry - 1], name);
        default:
            return 0;
    }
}

size_t Description::find_member(const TypeRecord& type, std::string_view name, size_t first) const {
    constexpr size_t kFewComponents = 8;  // are compared sooner than searched
    const JsonMember* const members = plan_of(type).members;
    const size_t count = type.count;
    const unsigned search = entry_of(type);
    if (search && (count > kFewComponents || static_cast<Kind>(type.kind) == Kind::Choice)) {
        const size_t index = size_t{get_idx_using_search_decoder(search, name)} - 1;
        return index < count && members[index].name.data() ? index : count;
    }
    for (size_t left = count, i = first; left > 0; --left, ++i) {
        if (i == count) i = 0;
        if (members[i].name == name && members[i].name.data()) return i;
    }
    return count;
}

const JsonEnumeration* Description::enumeration_of(const TypeRecord& type) const {
    return has(type, ZEQ_JSON_TEXT) && entry_of(type) ? &table_->enumerations[entry_of(type) - 1] : nullptr;
}

const char* Description::text_of(const JsonEnumeration& enumeration, uint32_t value) const {
    const size_t first = enumeration.first - 1;
    if (enumeration.valued == 0) return value < enumeration.count ? table_->texts[first + value] : nullptr;
    for (size_t i = 0; enumeration.valued == 1 && i < enumeration.count; ++i)
        if (table_->valuedTexts[first + i].value == value) return table_->valuedTexts[first + i].text;
    return nullptr;
}

std::optional<uint32_t> Description::value_of(const JsonEnumeration& enumeration,
                                              std::string_view text) const {
    if (enumeration.valued > 1) return {};
    if (enumeration.search) {
        const unsigned found = get_idx_using_search_decoder(enumeration.search, text);
        if (!found) return {};
        return enumeration.valued ? table_->valuedTexts[found - 1].value : found - 1;
    }
    for (uint32_t i = 0; i < enumeration.count; ++i) {
        const size_t index = enumeration.first - 1 + i;
        const JsonValuedText listed =
            enumeration.valued ? table_->valuedTexts[index] : JsonValuedText{table_->texts[index], i};
        if (is_named(listed.text, text)) return listed.value;
    }
    return {};
}

const JsonUnwrapped* Description::unwrapped_of(const TypeRecord& type) const {
    return entry_of(type) ? &table_->unwrapped[entry_of(type) - 1] : nullptr;
}

}  // namespace qorvun::json
