// What stands around the outermost element, and line breaks.
#include "xml/xml_out.h"

#include "qorvun/xml.h"

// Writes what precedes the outermost element, the line break that may end the document, and the
// indentation of each new line. The constructor settles the line width, prolog() has to come
// before the first tag, and finish() hands back where the output ends. Each break also moves the
// start from which columns are counted.
const char* _xml_decl_buf = R"(<?xml version="1.0" encoding="UTF-8"?>)";

namespace qorvun {

namespace {

constexpr int64_t kLeastLineWidth = 80;
constexpr uint16_t kSystemDoctype = 1;

}  // namespace

// The least width is applied before the cast; a negative setting would otherwise become a huge
// limit, and no line would pass it.
XmlOut::XmlOut(World& world, Output& output, bool compact)
    : world_(world),
      output_(output),
      at_(output.start()),
      lineWidth_(static_cast<uint64_t>(std::max(kLeastLineWidth, world.record->lineWidth))),
      compact_(compact) {}

void XmlOut::prolog() {
    // A set flag leaves the declaration out.
    if (!(world_.record->encodingFlags & _XML_DECLARATION)) {
        write(_xml_decl_buf);
        new_line(0);
    }
    if (world_.xmlDoctypeKind) {
        write("<!DOCTYPE ");
        write(world_.xmlDoctypeName);
        write(world_.xmlDoctypeKind == kSystemDoctype ? " SYSTEM \"" : " PUBLIC \"");
        write(world_.xmlDoctypeUri);
        write("\">");
        new_line(0);
    }
    if (world_.xmlStylesheet) {
        write(R"(<?xml-stylesheet type="text/xsl" href=")");
        write(world_.xmlStylesheet);
        write("\"?>");
        new_line(0);
    }
}

uint8_t* XmlOut::finish() {
    if (is_set(world_, kFinalLineFeed)) new_line(0);
    return at_;
}

void XmlOut::break_line(unsigned level) {
    constexpr size_t kBlock = 16;
    // The line begins behind the line feed, so the blanks count towards the column.
    lineStart_ = written() + 1;
    char* const at = room(1 + level + kBlock);
    at[0] = '\n';
    // Blanks are stored in whole blocks: level 18 stores 32 and keeps 18. The extra block in the
    // room takes the surplus.
    for (size_t i = 0; i < level; i += kBlock) memset(at + 1 + i, ' ', kBlock);
    wrote(at + 1 + level);
}

}  // namespace qorvun
