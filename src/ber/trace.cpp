// One line of a BER trace: the component, each identifier with its length, the type, and the value below
// them.
#include "ber/trace.h"

#include "core/memory/work_text.h"
#include "model/names.h"
#include "qorvun/link.h"

using namespace qorvun;
using namespace qorvun::ber;

namespace {

void add_tag(WorkText& out, const TraceLevel& level, const char* form, bool implicit = false) {
    constexpr const char* nameClass[] = {"UNIVERSAL ", "APPLICATION ", "", "PRIVATE "};
    out.print("tag = [%s%d] %s%s; length = ", nameClass[level.tag >> 14], level.tag & 0x3FFF,
              implicit ? "IMPLICIT " : "", form);
    if (level.length < 0)
        out.add("indef");
    else
        out.print("%ld", static_cast<long>(level.length));
}

void add_line(WorkText& out, const TraceRecord& line) {
    const size_t outer = line.levels.empty() ? 0 : line.levels.size() - 1;
    const size_t indent = 2 * line.nestedLevel;
    const bool numbered = line.fieldNumber && line.fieldKind == TraceFieldKind::Component;
    const TypeRecord* type = line.type;

    out.add(indent, ' ');
    if (line.fieldName)
        out.print("%s ", line.fieldName);
    else if (numbered)
        out.print("#%u ", line.fieldNumber);
    if (outer && numbered) out.add(": ");

    for (size_t i = 0; i < outer; ++i) {
        add_tag(out, line.levels[i], "constructed");
        out.add("\n");
        out.add(indent + 2 * i + 2, ' ');
    }

    if (type) {
        if (has_own_name(*type)) out.print("%s ", name_of(type->name));
        out.add(zeq_typename(*type));
    }
    if (!line.levels.empty()) {
        if (type || numbered) out.add(": ");
        // Among several tags of a deferred value the innermost may stand in place of the one that its
        // encoding has. A value that was decoded has a line of its own, for that tag too.
        const bool implicit = outer && type && line.text &&
                              is_fixed_open_type(static_cast<Kind>(type->kind)) && replaces_tag(*type);
        add_tag(out, line.levels.back(), line.levels.back().constructed ? "constructed" : "primitive",
                implicit);
    }
    if (line.text) {
        out.add("\n");
        out.add(2 * outer + indent + 2, ' ');
        constexpr std::pair<std::string_view, std::string_view> words[] = {
            {"PLUS_INFINITY", "PLUS-INFINITY"},
            {"MINUS_INFINITY", "MINUS-INFINITY"},
            {"NOT_A_NUMBER", "NOT-A-NUMBER"}};
        std::string_view text = line.text;
        for (const auto& [stored, shown] : words)
            if (text == stored) text = shown;
        out.add(text);
    }
}

}  // namespace

const char* qorvun::ber::segment_text(World& world, const TypeRef& type, std::span<const uint8_t> contents) {
    const bool isText = type.family() == Family::UsefulTime ||
                        (type.family() == Family::CharString && type.traits().unit == 1);
    return isText ? trace_characters(world, reinterpret_cast<const char*>(contents.data()), contents.size())
                  : trace_octets(world, contents);
}

int zeqPrintBerValue(ZeqGlobal* record, TraceRecord* line) {
    return print_line(record, add_line, *line);
}
