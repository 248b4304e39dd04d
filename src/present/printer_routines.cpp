// Routines of the value printer for functions of the application. Each prints at once, so that its text keeps
// its place among what the function prints itself.
#include "present/notation.h"
#include "present/value_out.h"
#include "qorvun/present.h"

namespace qorvun {
namespace {

// Without a World nothing is printed. The output is finished before the return, so no text is held
// back while the application goes on printing.
template <class Print>
void print_now(ZeqGlobal* record, Print print) {
    World* const world = world_of(record);
    if (!world) return;
    ValueOut out(*world);
    print(out);
    out.finish();
}

int indent(ZeqGlobal* record, int adjust) {
    World* const world = world_of(record);
    // An empty string padded to twice the level gives the blanks: level 3 gives a line break and
    // six of them.
    return world ? zeqPrint(record, "\n%*s", 2 * line_level(*world, adjust), "") : 0;
}

int check_bit(const void* map, unsigned bit, unsigned width) {
    return zeq_check_bit(map, bit, width);
}

int count_elements(const void* node) {
    int count = 0;
    // Each node must begin with the pointer to the next one, and the last must hold null there. A
    // null list has 0 elements.
    for (; node; node = load<const void*>(node)) ++count;
    return count;
}

void int_to_array(uint8_t* octets, const void* number, unsigned width) {
    const uint64_t value = zeq_get_uint(number, width);
    // The most significant octet comes first: with width 4, i = 3 writes the top octet to
    // octets[0].
    for (unsigned i = width; i-- > 0;) octets[width - 1 - i] = static_cast<uint8_t>(value >> 8 * i);
}

void print_as_hex(ZeqGlobal* record, const char* prefix, const uint8_t* octets, uint64_t length,
                  const char* suffix) {
    print_now(record, [&](ValueOut& out) {
        // An octet takes two hexadecimal digits, so a width of 5 shows two octets.
        const uint64_t shown = std::min(length, out.width / 2);
        if (prefix) out.add(prefix);
        for (const uint8_t octet : std::span(octets, shown)) add_octet(out, octet);
        if (suffix && shown < length) out.add(" ...");
        if (suffix) out.add(suffix);
    });
}

void print_objid(ZeqGlobal* record, const void* arcs, uint16_t count, unsigned arcWidth) {
    // print_oid wants a value with its type, so both are made up here: a count with the pointer to
    // the arcs behind it, as `dataOffset` says. They are locals, which is enough because the
    // printing is over before the return.
    struct {
        uint64_t count;
        const void* arcs;
    } value{count, arcs};
    TypeRecord type{};
    type.kind = static_cast<uint32_t>(Kind::ArcsPointer);
    type.fieldWidth = static_cast<uint16_t>(arcWidth);
    type.dataOffset = sizeof value.count;
    print_now(record, [&](ValueOut& out) {
        print_oid(out, {{out.world.schema, &type}, reinterpret_cast<uint8_t*>(&value)});
    });
}

void print_gentime(ZeqGlobal* record, const TimeStruct* time) {
    print_now(record, [&](ValueOut& out) { print_time(out, *time, false); });
}

void print_utctime(ZeqGlobal* record, const TimeStruct* time) {
    print_now(record, [&](ValueOut& out) { print_time(out, *time, true); });
}

}  // namespace
}  // namespace qorvun

using namespace qorvun;

// The entries have no names, so their order is what identifies them. A pointer must be cast back
// to the exact signature of its function before it is called.
void* zeqprint_redifined[9] = {
    reinterpret_cast<void*>(indent),        reinterpret_cast<void*>(zeq_get_int),
    reinterpret_cast<void*>(check_bit),     reinterpret_cast<void*>(count_elements),
    reinterpret_cast<void*>(int_to_array),  reinterpret_cast<void*>(print_as_hex),
    reinterpret_cast<void*>(print_objid),   reinterpret_cast<void*>(print_gentime),
    reinterpret_cast<void*>(print_utctime),
};
