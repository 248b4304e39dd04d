// One line of an XER or E-XER trace: the component, the type, a length or an index, and the value below them.
#include "codec/trace.h"
#include "core/memory/work_text.h"
#include "model/names.h"
#include "qorvun/xml.h"

using namespace qorvun;

namespace {

using Category = TraceRecord::Category;

// A length of -1 means that there is none. For NotEncoded it suppresses the note; for the
// categories below it marks an error, and testing it first keeps them from printing -1 as a
// length.
void add_note(WorkText& out, Category category, long length) {
    if (category == Category::NotEncoded) {
        if (length != -1) out.add(" [not encoded]");
    } else if (length == -1) {
        out.add(" [encode/decode error]");
    } else if (category == Category::Length) {
        out.print(" [length = %ld]", length);
    } else if (category == Category::UserFormatted) {
        out.print(" [user formatted, length = %ld]", length);
    } else if (category == Category::EncodedLength) {
        // This has no leading space, because add_line() leaves out the type here and a field's
        // name already ends with one.
        out.print("encoded [length = %ld]", length);
    } else if (category == Category::Index) {
        out.print(" [index = %ld]", length);
    }
}

void add_line(WorkText& out, const TraceRecord& line) {
    const size_t indent = 2 * line.nestedLevel;
    out.add(indent, ' ');
    // A name wins over a number. The number shows only for components and only if it isn't zero,
    // as in "#3 ".
    if (line.fieldName)
        out.print("%s ", line.fieldName);
    else if (line.fieldNumber && line.fieldKind == TraceFieldKind::Component)
        out.print("#%u ", line.fieldNumber);
    if (line.type && line.category != Category::EncodedLength) {
        if (has_own_name(*line.type)) out.print("%s ", name_of(line.type->name));
        out.add(zeq_typename(*line.type));
    }
    if (line.kind != TraceRecord::Kind::Skipped) add_note(out, line.category, line.length);
    // The value gets its own line, two spaces deeper than its component.
    if (line.text && *line.text) {
        out.add("\n");
        out.add(indent + 2, ' ');
        out.add(line.text);
    }
}

}  // namespace

int zeqPrintXerValue(ZeqGlobal* record, TraceRecord* line) {
    // The total belongs to no component, so it bypasses add_line() and has neither indent nor
    // type.
    if (line->category == Category::Total)
        return zeqPrint(record, "Total encoded length = %ld\n", static_cast<long>(line->length));
    return print_line(record, add_line, *line);
}
