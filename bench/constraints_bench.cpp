// What the checker adds to BER on valid values: checked/... against unchecked/..., which has NOCONSTRAIN.
#include "measure.h"
#include "qorvun.h"

namespace qorvun::test {

namespace {

constexpr int kMany = 10'000;

template <class Element>
std::string many(Element element) {
    // The first element is written outside the loop, so the separators fall between elements only.
    // `element` is called once for each index from 0 to 9999 and returns value notation.
    std::string list = "{" + element(0);
    for (int i = 1; i < kMany; ++i) list += ", " + element(i);
    return list + "}";
}

// With the sizes and alphabets of X.691 A.2.
Message constrained_record(Layout layout) {
    const bool isCounted = layout == Layout::Counted;
    // Has to follow the layout that personnel_record() is asked for below, because the value comes
    // from there and only its type is replaced.
    const Type text = isCounted ? visible().width(8) : visible(Store::Terminated).pointer();
    const Type letters = text.alphabet("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-.");
    const Type date = text.alphabet("0123456789").size(8).implicit(3, TagClass::Application);
    // The constraints narrow the permitted values and leave the tags alone. `initial` must have
    // exactly one letter, the other two parts from 1 to 64.
    const Type name = sequence("Name", {{"givenName", letters.size(1, 64)},
                                        {"initial", letters.size(1)},
                                        {"familyName", letters.size(1, 64)}})
                          .implicit(1, TagClass::Application);
    const Type child = set("ChildInformation", {{"name", name}, {"dateOfBirth", date.tagged(0)}});
    Message message = personnel_record(layout);
    message.type = set("PersonnelRecord", {{"name", name},
                                           {"number", integer().implicit(2, TagClass::Application)},
                                           {"title", text.tagged(0)},
                                           {"dateOfHire", date.tagged(1)},
                                           {"nameOfSpouse", name.tagged(2)},
                                           {"children", sequence_of(child).implicit(3), default_("{}")}})
                       .implicit(0, TagClass::Application);
    return message;
}

Message constrained_list() {
    const Type item = sequence("Item", {{"id", integer(0, 65535)}, {"data", octets().size(16)}});
    // Takes over just the value of item_list(), so its items must have ids from 0 to 65535 and
    // exactly 16 octets of data to pass the checker.
    return {"list", sequence_of(item), item_list(Layout::Terminated).value};
}

Message related_pairs() {
    const Type number = integer(0, 65535).named("Number");
    std::vector<std::string> objects;
    // The codes run from 0 to 99 and are unique, as the class demands. They all lead to the same
    // type, so the pairs differ only in the row that has to be found.
    for (int i = 0; i < 100; ++i) objects.push_back("{code " + std::to_string(i) + ", type Number}");
    const auto set =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}), objects, true);
    const Type pair = sequence("Pair", {{"code", integer().where(is::in_table(set, "code"))},
                                        {"value", open_type().selected_by({set, "type", "code", "code"})}});
    return {"pairs",
            sequence_of(pair),
            many([](int i) { return "{code " + std::to_string(i * 37 % 100) + ", value Number : 4660}"; }),
            {number}};
}

Message unconstrained_list() {
    Message message = item_list(Layout::Terminated);
    // constrained_list() is already called "list"; a name of its own keeps the two results apart.
    message.name = "plain_list";
    return message;
}

// Registers six messages with two settings each. The checker is linked in both cases, so the
// settings differ in NOCONSTRAIN alone. `flags` is captured by value because the lambda is stored
// in the codec and can run after the loop has moved on.
const bool kAdded = [] {
    for (const Message& message :
         {constrained_record(Layout::Terminated), constrained_record(Layout::Counted), constrained_list(),
          related_pairs(), mixed_record(Layout::Terminated), unconstrained_list()})
        for (const uint32_t flags : {0u, NOCONSTRAIN})
            add_benchmarks(
                flags ? "unchecked" : "checked",
                {.links = {zeqLinkBer, zeqLinkConstraint},
                 .prepare =
                     [flags](TestWorld& world) { zeqSetFlags(world, flags | AUTOMATIC_ENCDEC | DEFINITE); }},
                message);
    return true;
}();

}  // namespace

}  // namespace qorvun::test
