// Printing JSON texts, as they are or with their nesting made visible. The text is taken token by token, so a
// text that is not well formed prints as well as it can.
#include <algorithm>
#include <cstdlib>

#include "present/print_out.h"
#include "qorvun/present.h"
#include "values/decimal_fields.h"

using namespace qorvun;

namespace {

size_t string_size(std::string_view text) {
    for (size_t i = 1; i < text.size(); ++i) {
        if (text[i] == '"') return i + 1;
        if (text[i] == '\\') ++i;
    }
    return text.size();
}

struct Token {
    std::string_view text;
    bool isValue;  // or the start of one
};

Token take_token(std::string_view& text) {
    const auto take = [&](size_t size, bool isValue) {
        const Token token{text.substr(0, size), isValue};
        text.remove_prefix(token.text.size());
        return token;
    };
    const char first = text[0];
    if (first == '{' || first == '[') return take(1, true);
    if (first == '"') return take(string_size(text), true);
    if (first == '-' || is_digit(first)) return take(text.find_first_not_of("+-.0123456789eE"), true);
    for (const std::string_view word : {"true", "false", "null"})
        if (text.starts_with(word)) return take(word.size(), true);
    return take(1, false);
}

void print_indented(PrintOut& out, std::string_view text, size_t step) {
    size_t depth = 0;
    bool afterName = false;  // the value stays on the line of its name
    bool empty = true;       // nothing has followed the last opening bracket
    const auto new_line = [&] {
        out.add('\n');
        out.add_indent(depth, step);
    };
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
        if (text.empty()) break;
        const Token token = take_token(text);
        const char first = token.text[0];
        const bool opens = first == '{' || first == '[';
        if (first == '}' || first == ']') {
            if (depth > 0) --depth;
            if (!empty) new_line();
        } else if (token.isValue && depth > 0 && !afterName) {
            new_line();
        }
        out.add(token.text);
        if (first == ':') out.add(' ');
        if (opens) ++depth;
        empty = opens;
        afterName = first == ':' || (afterName && !opens && first != ',');
    }
    out.add('\n');
}

}  // namespace

void zeqPrintJSON(ZeqGlobal* world, const char* text, long length, char pretty) {
    if (!world || !text) return;
    const std::string_view json(text, static_cast<size_t>(std::max(length, 0L)));
    PrintOut out(world);
    if (pretty)
        print_indented(out, json, static_cast<size_t>(std::abs(zeqGetJsonIndentSize(world))));
    else
        print_lines(out, json);
    out.finish();
}
