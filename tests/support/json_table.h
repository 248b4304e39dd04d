// JSON for tests: the encoding instructions of types, and a judge of texts that owes nothing to the library's
// own.
//
//     TestWorld world({pdu}, {.links = {link_json}});
//     JsonTable table(world);
//     table.instruct(pdu, ZEQ_JSON_ARRAY).rename(inner, "other name");
#pragma once

#include <deque>

#include "support/json_link.h"

namespace qorvun::test {

// One JSON text by RFC 8259, in well-formed UTF-8.
bool is_strict_json(std::string_view text);

// A JsonInfoTable as generated code has it. Each change hands it over to the world again.
class JsonTable {
public:
    using Texts = std::vector<std::pair<std::string, uint32_t>>;
    static constexpr int kNoSearch = -1;

    // Names are found by this method: ZEQ_JSON_SEARCH_..., or none where a type can do without.
    explicit JsonTable(TestWorld& world, int method = kNoSearch);
    JsonTable(const JsonTable&) = delete;

    JsonTable& instruct(const Type& type, uint16_t flags);
    JsonTable& instruct_all(Family family, uint16_t flags);
    JsonTable& rename(const Type& type, std::string name);
    // Values that count from 0 are not listed.
    JsonTable& give_texts(const Type& enumerated, const Texts& texts);
    // A token that only one alternative can begin with decides; objects are told apart by their members.
    JsonTable& unwrap(const Type& choice, bool countsMembers = false);

private:
    using Names = std::vector<std::pair<std::string, uint16_t>>;

    const char* keep(std::string text) { return kept_.emplace_back(std::move(text)).c_str(); }
    JsonTypeInfo& info_of(const Type& type) { return types_[world_.table().index(type)]; }
    std::string name_of(const FieldRecord& field);
    uint16_t add_search(Names names);
    uint16_t add_hash(size_t first, size_t count);
    uint16_t add_member_sets(const std::vector<std::pair<size_t, TypeRef>>& objects, size_t count,
                             bool counts);
    JsonTable& link();

    TestWorld& world_;
    int method_;
    bool hasNewNames_ = true;
    JsonInfoTable table_{};
    std::deque<std::string> kept_;
    std::vector<const char*> texts_;
    std::vector<JsonValuedText> valuedTexts_;
    std::vector<JsonEnumeration> enumerations_;
    std::vector<JsonName> names_;
    std::vector<uint32_t> sets_;
    std::vector<JsonNameRange> ranges_;
    std::vector<JsonHashChain> chains_;
    std::vector<JsonHashHead> heads_;
    std::vector<JsonSearch> searches_;
    std::vector<JsonUnwrapped> unwrapped_;
    std::vector<JsonTypeInfo> types_;
};

}  // namespace qorvun::test
