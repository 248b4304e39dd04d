// PER in both directions: the messages of all rules, and two of the kind that mobile networks send. Those are
// measured under DER too.
#include "measure.h"
#include "qorvun/link.h"
#include "qorvun/per.h"

namespace qorvun::test {
namespace {

unsigned width_in(Layout layout) {
    return layout == Layout::Terminated ? 4 : 8;
}

// Gives the endings that the shared messages carry, so that one filter for a layout finds these as
// well.
std::string named(const std::string& message, Layout layout) {
    return message + (layout == Layout::Terminated ? "/terminated" : "/counted");
}

// An open type that holds ten information elements, each an open type that one of 60 objects selects.
Message signalling(Layout layout) {
    const unsigned width = width_in(layout);
    const auto number = [width](int64_t upper) { return integer(0, upper).width(width); };
    const Type text =
        layout == Layout::Terminated ? printable(Store::Terminated).pointer() : printable().width(width);
    const Type criticality = enumerated({{"reject", 0}, {"ignore", 1}, {"notify", 2}}).width(width);
    // The sizes bind the value given for Area below: '02F839'H is 3 octets, and the cell has 28
    // binary digits.
    const Type area = sequence("Area", {{"network", octets().size(3).width(width)},
                                        {"cell", bits().size(28).width(width)},
                                        {"code", number(65535), optional}})
                          .extensible()
                          .automatic_tags();
    // Each type goes with a value for it. The text begins with the type's name, since a value in
    // an open type has to say which type it is of; a kind without a name could not be used here.
    const std::pair<Type, std::string> kinds[] = {
        {number(INT32_MAX).named("Identity"), "Identity : 1234567"},
        {octets().width(width).named("Payload"), "Payload : '7E004179000D0102F839F0FF0000000000000070'H"},
        {area, "Area : {network '02F839'H, cell '0000000000000000000100001011'B, code 17}"},
        {enumerated({{"emergency", 0}, {"signalling", 1}, {"data", 2}})
             .extensible()
             .width(width)
             .named("Cause"),
         "Cause : data"},
        {text.size(1, 150).extensible().named("NodeName"), "NodeName : \"node-17\""}};

    const Type elementClass = object_class({{"id", number(65535), unique}, {"type", type_field()}});
    std::vector<std::string> objects;
    // The kinds take turns, so each of the five serves 12 of the 60 objects. Identifier 7, for
    // instance, gets kinds[2], which is Area. The objects refer to the types by name.
    for (size_t id = 0; id < 60; ++id)
        objects.push_back("{id " + std::to_string(id) + ", type " + kinds[id % 5].first.spec().name + "}");
    // The component id is looked up among the objects, and the type field of the one that matches
    // tells what value holds.
    const Type element =
        sequence("Element", {{"id", number(65535)},
                             {"criticality", criticality},
                             {"value", open_type().selected_by(
                                           {object_set(elementClass, objects, true), "type", "id", "id"})}})
            .automatic_tags();
    const Type request = sequence("Request", {{"elements", sequence_of(element).size(0, 65535).width(width)}})
                             .extensible()
                             .automatic_tags();
    // The outer open type has a single object, so the code in the message below must be 15 for the
    // Request to be found.
    const auto procedures = object_set(object_class({{"code", number(255), unique}, {"type", type_field()}}),
                                       {"{code 15, type Request}"}, true);
    const Type message =
        sequence("Message", {{"code", number(255)},
                             {"criticality", criticality},
                             {"value", open_type().selected_by({procedures, "type", "code", "code"})}})
            .automatic_tags();

    std::string elements;
    // Takes the identifiers 3, 9, 15 and so on to 57, which makes ten elements. Modulo 5 they give
    // 3, 4, 0, 1, 2 and the same again, so each kind occurs twice. The type in the text must be
    // the one that the object with this identifier names, hence the same id % 5 as above.
    for (size_t id = 3; id < 60; id += 6)
        elements += (elements.empty() ? "{id " : ", {id ") + std::to_string(id) +
                    ", criticality reject, value " + kinds[id % 5].second + "}";
    // What the open types can hold is listed too, so that the world has these types as PDUs
    // besides the message itself.
    std::vector<Type> pdus = {request};
    for (const auto& kind : kinds) pdus.push_back(kind.first);
    return {named("signalling", layout), message,
            "{code 15, criticality ignore, value Request : {elements {" + elements + "}}}", pdus};
}

// Small constrained fields, in records whose addition groups hold further such records, three levels deep.
Message configuration(Layout layout) {
    const unsigned width = width_in(layout);
    const auto number = [width](int64_t lower, int64_t upper) { return integer(lower, upper).width(width); };
    const Type period =
        enumerated({{"ms5", 0}, {"ms10", 1}, {"ms20", 2}, {"ms40", 3}, {"ms80", 4}}).width(width);
    const Type setup = choice("", {{"release", null()}, {"setup", number(0, 15)}}).automatic_tags();

    // The innermost part, a list of one to eight small numbers. From here on the type and its
    // value text grow together.
    Type inner = sequence_of(number(0, 63)).size(1, 8).width(width);
    std::string value = "{1, 12, 33, 63}";
    // Works from the inside out: Third takes the list as its member more, Second takes Third, and
    // First, made last, is the type that is returned.
    for (const char* const name : {"Third", "Second", "First"}) {
        // Narrow ranges make for fields of a few bits. In unaligned PER the threshold has 97
        // possible values and takes 7 bits, and -100 is sent as its distance from the lower bound,
        // 40.
        inner = sequence(name, {{"id", number(1, 32)},
                                {"enabled", boolean()},
                                {"period", period},
                                {"threshold", number(-140, -44), optional},
                                {"offset", number(-30, 30), optional},
                                {"timer", period, optional},
                                {"report", setup},
                                {"mask", bits().size(6).width(width), optional, in_group(1)},
                                {"count", number(0, 1023), optional, in_group(1)},
                                {"spare", boolean(), optional, in_group(2)},
                                {"priority", number(0, 7), optional, in_group(3)},
                                {"more", inner, optional, in_group(3)}})
                    .automatic_tags();
        // Offset and spare are left out. As spare is alone in group 2, that whole group is absent
        // between two that are present.
        value =
            "{id 7, enabled TRUE, period ms40, threshold -100, timer ms10, report setup : 9, mask '101100'B, "
            "count 600, priority 5, more " +
            value + "}";
    }
    return {named("configuration", layout), inner, value};
}

// Of so many elements that they come in fragments.
Message long_list(Layout layout) {
    const Message list = item_list(layout);
    // Drops the outer braces, so that the elements can be written twice within one new pair.
    const std::string items = list.value.substr(1, list.value.size() - 2);
    // PER sends a count of 16,384 or more in fragments. The 10,000 elements of item_list stay
    // below that; these 20,000 give a fragment of 16,384 and a rest of 3,616.
    return {named("long_list", layout), list.type, "{" + items + ", " + items + "}"};
}

const bool kAdded = [] {
    // Runs after the encoding rules are set, as Specimen calls prepare last. Signalling, with its
    // open types, is measured only under the two codecs that have this flag.
    const auto automatic = [](TestWorld& world) { zeqSetFlags(world, AUTOMATIC_ENCDEC); };
    const Codec aligned{.links = {zeqLinkPer}, .rules = ZEQ_PER_ALIGNED, .prepare = automatic};
    const Codec unaligned{.links = {zeqLinkPer}, .rules = ZEQ_PER_UNALIGNED};
    const Codec der{.links = {zeqLinkBer, zeqLinkDer}, .rules = ZEQ_DER, .prepare = automatic};
    add_benchmarks("per", aligned);
    add_benchmarks("uper", unaligned);
    for (const Layout layout : kLayouts) {
        add_benchmarks("per", aligned, long_list(layout));
        add_benchmarks("per", aligned, signalling(layout));
        add_benchmarks("der", der, signalling(layout));
        add_benchmarks("uper", unaligned, configuration(layout));
        add_benchmarks("der", der, configuration(layout));
    }
    return true;
}();

}  // namespace
}  // namespace qorvun::test
