/*
 * Turns stored huge integers and object identifiers into decimal text, and puts decoded ones back
 * into their stored forms. Texts are built straight in work memory, so the returned views point
 * there and end with it. Object identifiers are kept either as a list of arcs or as encoded
 * contents octets, and the type's family picks the path in both directions. Values are checked
 * against their limits before room is taken for them.
 */
#include "codec/number_texts.h"

#include "codec/arc_sink.h"
#include "codec/string_sink.h"
#include "values/oid/object_identifier.h"

namespace qorvun {
namespace {

std::span<char> text_room(World& world, size_t size) {
    return {static_cast<char*>(work_room(world, size)), size};
}

std::string_view text_of_arcs(World& world, const ValueRef& value, bool checking) {
    // The largest uint64_t, 18446744073709551615, has 20 digits.
    constexpr size_t kLongestArc = 21;  // with its full stop
    const Arcs arcs(value);
    const uint64_t count = arcs.count();
    if (count < 2) fail(world, Row::BadOidValue, count);
    // Comes before the count is multiplied into a size for the work room.
    if (count > size_limit(value, checking)) fail(world, Row::SizeExceeded, count);
    // The count promises two arcs or more, so a walk that ends at once means there is no list
    // behind it.
    if (!(arcs.begin() != arcs.end())) fail(world, Row::NullPointerInValue);

    char* const start = text_room(world, count * kLongestArc).data();
    char* end = start;
    ArcRules rules;
    for (const uint64_t arc : arcs) {
        if (!rules.accept(arc)) fail(world, Row::BadOidValue, rules.arcs() - 1);
        end = std::to_chars(end, end + kLongestArc, arc).ptr;
        *end++ = '.';
    }
    // Drops the full stop that the loop puts behind the last arc, too.
    return {start, end - 1};
}

std::string_view text_of_contents(World& world, const ValueRef& value, bool checking) {
    const StringView contents = string_of(value);
    if (contents.count > size_limit(value, checking)) fail(world, Row::SizeExceeded, contents.count);
    // Empty contents may come with a null pointer; only a count above zero needs octets.
    if (contents.count && !contents.octets()) fail(world, Row::NullPointerInValue);

    // An octet gives at most three digits and a full stop, the first one another arc.
    const std::span<char> room = text_room(world, 4 * contents.count + 2);
    // For 1.2.840 the contents are 2A 86 48: three octets, so room for 14 characters, of which 7
    // are used.
    TextRoom text(room);
    const OidKind kind = value.type.kind() == Kind::OidEncoded ? OidKind::Absolute : OidKind::Relative;
    if (write_oid_text({contents.octets(), contents.count}, kind, OidNotation::Dotted, text) !=
        OidResult::Success)
        fail(world, Row::ArcTooLong, contents.count);
    return {room.data(), text.size()};
}

}  // namespace

std::string_view huge_text(World& world, const ValueRef& value) {
    const StringView stored = string_of(value);
    // Tested before the pointer, so an empty value is misencoded whether or not it has an address.
    if (stored.count == 0) fail(world, Row::ValueMisencoded);
    if (!stored.octets()) fail(world, Row::NullPointerInValue);
    // The sign rule affects both trimming and digits: a single octet FF is 255 when unsigned and
    // -1 otherwise.
    const bool isUnsigned = is_unsigned_huge(value.type.record());
    const HugeInteger number = trim_huge({stored.octets(), stored.count}, isUnsigned);
    // The limit applies to what is left after trimming, not to the stored length.
    if (number.size() > kLongestHuge) fail(world, Row::IntegerLengthTooLong, number.size());
    return write_huge_decimal(number, isUnsigned, text_room(world, decimal_room(number.size())));
}

std::string_view dotted_text(World& world, const ValueRef& value, bool checking) {
    return value.type.family() == Family::Arcs ? text_of_arcs(world, value, checking)
                                               : text_of_contents(world, value, checking);
}

void store_huge(World& world, const ValueSlot& slot, HugeInteger octets) {
    std::ranges::copy(octets, new_string(world, slot, octets.size()));
}

void store_arcs(World& world, const ValueSlot& slot, std::span<const uint64_t> arcs, bool checking) {
    // Counts arcs for the list form, but octets of contents for the encoded forms below.
    const uint64_t limit = slot.limit(checking);
    if (slot.type.family() == Family::Arcs) {
        if (arcs.size() > limit) fail(world, Row::SizeViolated, arcs.size());
        ArcSink sink(world, slot, arcs.size());
        for (const uint64_t arc : arcs) sink.add(arc);
        return;
    }

    const bool joins = slot.type.kind() == Kind::OidEncoded;
    // The first two arcs share one subidentifier: 1.2 becomes 40 * 1 + 2 = 42. Under a first arc
    // of 2 the sum is the second arc plus 80, which can pass 64 bits.
    const WideArc joined = joins ? joined_arcs(arcs[0], arcs[1]) : 0;
    if (joins) arcs = arcs.subspan(2);
    uint64_t size = joins ? subidentifier_size(joined) : 0;
    // The string is made at its exact size, so this pass must count just what the writing below
    // produces: for 1.2.840 one octet for 42 and two for 840.
    for (const uint64_t arc : arcs) size += subidentifier_size(arc);
    if (size > limit) fail(world, Row::SizeViolated, size);

    uint8_t* out = new_string(world, slot, size);
    if (joins) out = write_subidentifier(joined, out);
    for (const uint64_t arc : arcs) out = write_subidentifier(arc, out);
}

}  // namespace qorvun
