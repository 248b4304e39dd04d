/*
 * Checks text against the strict JSON grammar, and builds the table that gives a world's types
 * their JSON instructions. Records in the table refer to each other by numbers that start at 1, so
 * that 0 can mean none. Each method that changes the table ends in link, because the vectors
 * behind it may have moved. Flags and names are read when they are used, so a type should be
 * renamed or made an array before a CHOICE that contains it is unwrapped.
 */
#include "support/json_table.h"

#include <algorithm>
#include <map>
#include <utility>

#include "model/names.h"

namespace qorvun::test {

// ---- the grammar, as the standard writes it down

namespace {

// A recursive descent over rest_, from which each match removes its octets. between and word take
// nothing when they fail, so alternatives can be tried in turn; the larger rules do not go back,
// and their failure fails the whole text.
class Grammar {
public:
    explicit Grammar(std::string_view text) : rest_(text) {}
    bool text() { return value() && rest_.empty(); }

private:
    bool between(unsigned low, unsigned high) {
        if (rest_.empty() || static_cast<uint8_t>(rest_[0]) < low || static_cast<uint8_t>(rest_[0]) > high)
            return false;
        rest_.remove_prefix(1);
        return true;
    }
    bool any_of(std::string_view marks) {
        return std::ranges::any_of(marks, [this](uint8_t mark) { return between(mark, mark); });
    }
    bool word(std::string_view letters) {
        if (!rest_.starts_with(letters)) return false;
        rest_.remove_prefix(letters.size());
        return true;
    }
    // True even if there are none, so that it can stand in a chain of conditions.
    bool spaces() {
        while (any_of(" \t\r\n")) {
        }
        return true;
    }
    bool digits() {
        if (!between('0', '9')) return false;
        while (between('0', '9')) {
        }
        return true;
    }
    bool number() {
        word("-");
        // Zero is tried first, so in "01" the 1 is left over and the text fails later. A point
        // must have digits behind it.
        if (!(word("0") || digits()) || (word(".") && !digits())) return false;
        // Without an exponent the number is complete. With one, the sign is optional and its
        // result is dropped by the comma, but digits must follow.
        return !any_of("eE") || (any_of("+-"), digits());
    }
    // RFC 3629 4
    bool beyond_ascii() {
        const auto tail = [this] { return between(0x80, 0xBF); };
        if (between(0xC2, 0xDF)) return tail();
        // The first octets with a narrower second one come before the range that would include
        // them. This refuses overlong forms, surrogates such as ED A0 80, and code points above
        // 10FFFF.
        if (between(0xE0, 0xE0)) return between(0xA0, 0xBF) && tail();
        if (between(0xED, 0xED)) return between(0x80, 0x9F) && tail();
        if (between(0xE1, 0xEF)) return tail() && tail();
        if (between(0xF0, 0xF0)) return between(0x90, 0xBF) && tail() && tail();
        if (between(0xF4, 0xF4)) return between(0x80, 0x8F) && tail() && tail();
        return between(0xF1, 0xF3) && tail() && tail() && tail();
    }
    bool character() {
        const auto hex = [this] { return any_of("0123456789abcdefABCDEF"); };
        if (word("\\u")) return hex() && hex() && hex() && hex();
        // The closing quote never gets here, as rest_of_string tests for it first. Octets below
        // 0x20 are refused, so control characters have to be escaped.
        return word("\\") ? any_of("\"\\/bfnrt") : between(0x20, 0x7F) || beyond_ascii();
    }
    bool rest_of_string() {
        while (!word("\""))
            if (!character()) return false;
        return true;
    }
    bool member() { return spaces() && word("\"") && rest_of_string() && spaces() && word(":") && value(); }
    bool items(bool (Grammar::*item)(), std::string_view end) {
        // The only place where an empty list is accepted. After a comma another item is required,
        // so "[1,]" fails.
        if (spaces() && word(end)) return true;
        do {
            if (!(this->*item)()) return false;
        } while (word(","));
        return word(end);
    }
    bool value() {
        spaces();
        // The first token decides: once a brace, bracket or quote has matched, no other form is
        // tried.
        return (word("{")    ? items(&Grammar::member, "}")
                : word("[")  ? items(&Grammar::value, "]")
                : word("\"") ? rest_of_string()
                             : word("true") || word("false") || word("null") || number()) &&
               spaces();
    }

    std::string_view rest_;
};

// Called right after a push_back, this is the number of the new last element, counted from 1.
uint16_t size_of(const auto& list) {
    return static_cast<uint16_t>(list.size());
}

// Indexes in JsonUnwrapped::alternatives.
std::vector<unsigned> first_tokens(const TypeRef& type, const JsonTypeInfo& info) {
    switch (type.family()) {
        case Family::Components:
            return {info.flags & ZEQ_JSON_ARRAY ? 1u : 0u};
        case Family::Choice:
            return {0};
        case Family::SequenceOf:
        case Family::SetOf:
            return {1};
        case Family::Integer:
        case Family::HugeInteger:
        case Family::Real:
            return {3};
        // true and false are separate tokens, so a BOOLEAN takes two slots.
        case Family::Boolean:
            return {4, 5};
        case Family::Null:
            return {6};
        default:
            return {2};
    }
}

}  // namespace

bool is_strict_json(std::string_view text) {
    return Grammar(text).text();
}

// ---- the table

JsonTable::JsonTable(TestWorld& world, int method)
    : world_(world), method_(method), types_(world.table()->typeCount) {
    link();
}

JsonTable& JsonTable::instruct(const Type& type, uint16_t flags) {
    info_of(type).flags |= flags;
    return link();
}

// Reaches the types that exist in the world by family; like instruct, it only adds flags and
// clears none.
JsonTable& JsonTable::instruct_all(Family family, uint16_t flags) {
    for (unsigned i = 0; i < types_.size(); ++i)
        if (world_.core().type(i).family() == family) types_[i].flags |= flags;
    return link();
}

// The mark must be set before instruct, whose call of link then builds the searches with the new
// name.
JsonTable& JsonTable::rename(const Type& type, std::string name) {
    hasNewNames_ = true;
    info_of(type).name = keep(std::move(name));
    return instruct(type, ZEQ_JSON_NAME);
}

JsonTable& JsonTable::give_texts(const Type& enumerated, const Texts& texts) {
    bool valued = false;
    // Values equal to their positions need no storing: 0, 1, 2 go to the plain list, while 0, 5
    // need the list with values.
    for (size_t i = 0; i < texts.size(); ++i) valued = valued || texts[i].second != i;
    const auto first = static_cast<uint16_t>((valued ? valuedTexts_.size() : texts_.size()) + 1);
    Names names;
    for (const auto& [text, value] : texts) {
        valued ? valuedTexts_.push_back({keep(text), value}) : texts_.push_back(keep(text));
        // With values, the search yields the text's number in the whole of valuedTexts_: behind
        // three earlier ones the first gets 4. Without, it yields the value plus 1, counted within
        // this enumeration.
        names.emplace_back(text, valued ? valuedTexts_.size() : value + 1);
    }
    enumerations_.push_back(
        {valued, size_of(texts), first, method_ == kNoSearch ? uint16_t{0} : add_search(names)});
    info_of(enumerated).entry = size_of(enumerations_);
    return instruct(enumerated, ZEQ_JSON_TEXT);
}

JsonTable& JsonTable::unwrap(const Type& choice, bool countsMembers) {
    const TypeRef type = world_.type(choice);
    // If the type has a relay holder, the last field is left out of the alternatives.
    const size_t count = type->count - (relay_holder(type) != nullptr);
    JsonUnwrapped unwrapped{};
    std::vector<std::pair<size_t, TypeRef>> objects;
    for (size_t i = 0; i < count; ++i) {
        const TypeRef alternative = type.schema().type(type.fields()[i].type);
        for (const unsigned token : first_tokens(alternative, types_[alternative.index()])) {
            unwrapped.alternatives[token] = static_cast<uint16_t>(i + 1);
            if (token == 0) objects.emplace_back(i, alternative);
        }
    }
    // An opening brace cannot tell several objects apart. The slot is cleared, and the names of
    // the members decide instead.
    if (objects.size() > 1) {
        unwrapped.alternatives[0] = 0;
        unwrapped.byMembers = countsMembers ? ZEQ_JSON_COUNT_MEMBERS : 1;
        unwrapped.search = add_member_sets(objects, count, countsMembers);
    }
    unwrapped_.push_back(unwrapped);
    info_of(choice).entry = size_of(unwrapped_);
    // An alternative that starts with null makes the CHOICE itself nullable.
    return instruct(choice, ZEQ_JSON_UNWRAPPED | (unwrapped.alternatives[6] ? ZEQ_JSON_NULLABLE : 0));
}

// Gives each member name a bit set of the alternatives that have it. When members are counted,
// each word is followed by a second one with the alternatives in which the member is mandatory.
uint16_t JsonTable::add_member_sets(const std::vector<std::pair<size_t, TypeRef>>& objects, size_t count,
                                    bool counts) {
    const size_t stride = counts ? 2 : 1;
    std::map<std::string, std::vector<uint32_t>> sets;
    for (const auto& [i, object] : objects)
        for (const FieldRecord& field : object.fields()) {
            std::vector<uint32_t>& words = sets[name_of(field)];
            words.resize((count + 31) / 32 * stride);
            // For alternative 33 of 40 there are two words per set, and it has bit 1 of the
            // second. With counting that word is at index 2, and its mandatory partner at 3.
            words[i / 32 * stride] |= 1u << i % 32;
            if (counts && mandatory_in_root(field)) words[i / 32 * stride + 1] |= 1u << i % 32;
        }
    Names names;
    for (const auto& [name, words] : sets) {
        // With up to 16 alternatives and no counting, the entry holds the set itself: a name in
        // the first and third gives 1 + 4 = 5. Otherwise it holds the number of the set's first
        // word, read before the insertion below.
        names.emplace_back(name, counts || count > 16 ? sets_.size() + 1 : words[0]);
        sets_.insert(sets_.end(), words.begin(), words.end());
    }
    return add_search(names);
}

std::string JsonTable::name_of(const FieldRecord& field) {
    const JsonTypeInfo& info = types_[field.type];
    const char* const name = info.name ? info.name : component_name(world_.core().schema, field);
    return name ? name : "";
}

uint16_t JsonTable::add_search(Names names) {
    // An unwrapped CHOICE with several objects needs a search even if the table is to have none,
    // so that case falls back to the linear one.
    const auto method = static_cast<uint16_t>(method_ == kNoSearch ? ZEQ_JSON_SEARCH_LINEAR : method_);
    if (method == ZEQ_JSON_SEARCH_BINARY) std::ranges::sort(names);
    const auto first = static_cast<uint16_t>(names_.size() + 1);
    for (const auto& [name, value] : names) names_.push_back({keep(name), value});
    ranges_.push_back({first, size_of(names)});
    // The number refers to a hash head for the hash method and to a range for the others.
    searches_.push_back(
        {method == ZEQ_JSON_SEARCH_HASH ? add_hash(first, names.size()) : size_of(ranges_), method});
    return size_of(searches_);
}

// Few buckets, so that chains come about.
uint16_t JsonTable::add_hash(size_t first, size_t count) {
    // The added 1 keeps the bucket count above zero even for an empty list, so the remainder below
    // is defined.
    const JsonHashHead head{77, static_cast<uint16_t>(chains_.size() + 1),
                            static_cast<uint16_t>(count / 2 + 1)};
    std::vector<JsonHashChain> chains(head.bucketCount);
    for (size_t entry = first; entry < first + count; ++entry) {
        const std::string_view name = names_[entry - 1].text;
        auto hash = static_cast<uint32_t>(head.seed + name.size());
        // The name "a" starts with 77 + 1 = 78 and gives 156 ^ 97 = 253, which is bucket 1 of 2.
        // The arithmetic wraps at 32 bits.
        for (const uint8_t octet : name) hash = 2 * hash ^ octet;
        const size_t bucket = hash % head.bucketCount;
        // On a collision the old entry moves to the end, with its own link intact, and the new one
        // takes the bucket and links to it. Links count from this table's first chain, not from
        // the start of chains_.
        if (chains[bucket].name) chains.push_back(chains[bucket]);
        chains[bucket] = {chains[bucket].name ? size_of(chains) : uint16_t{0}, static_cast<uint16_t>(entry)};
    }
    chains_.insert(chains_.end(), chains.begin(), chains.end());
    heads_.push_back(head);
    return size_of(heads_);
}

JsonTable& JsonTable::link() {
    // Only when names have changed: the table's indexes have 16 bits, and earlier searches stay in it.
    const bool searches = std::exchange(hasNewNames_, false) && method_ != kNoSearch;
    for (unsigned i = 0; searches && i < types_.size(); ++i) {
        const TypeRef type = world_.core().type(i);
        const bool hasMembers = type.family() == Family::Components || type.family() == Family::Choice;
        // An unwrapped CHOICE uses entry for its JsonUnwrapped record, which a search number would
        // overwrite.
        if (!hasMembers || types_[i].flags & ZEQ_JSON_UNWRAPPED) continue;
        Names names;
        // The search yields the position of the field, counted from 1.
        for (const FieldRecord& field : type.fields()) names.emplace_back(name_of(field), names.size() + 1);
        types_[i].entry = add_search(names);
    }
    // Raw pointers into the vectors, taken anew on every call since any push_back may have made
    // the old ones invalid.
    table_ = {nullptr,       texts_.data(),    valuedTexts_.data(), enumerations_.data(),
              names_.data(), sets_.data(),     ranges_.data(),      chains_.data(),
              heads_.data(), searches_.data(), unwrapped_.data(),   types_.data()};
    zeqLinkJsonTable(world_, &table_);
    return *this;
}

}  // namespace qorvun::test
