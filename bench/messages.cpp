// The messages on which every rule is measured.
#include "measure.h"

namespace qorvun::test {

namespace {

constexpr int kMany = 10'000;

// Turns a layout into choices of storage, so that each message below is written once for both.
struct Forms {
    explicit Forms(Layout layout) : isCounted(layout == Layout::Counted) {}

    // Sets the octets of a number, or of the count that goes with a string or a list: 8 when
    // counted, otherwise 4.
    Type wide(const Type& type) const { return type.width(isCounted ? 8 : 4); }
    // Takes the function that makes a string type, such as visible or utf8, and calls it with the
    // store that the layout wants. Only counted text has a count to widen; the other kind is found
    // through a pointer and ends with NUL.
    Type text(Type (*kind)(Store)) const {
        return isCounted ? wide(kind(Store::Pointer)) : kind(Store::Terminated).pointer();
    }
    std::string name(const std::string& message) const {
        return message + (isCounted ? "/counted" : "/terminated");
    }

    bool isCounted;
};

// The first element goes in before the loop, which therefore starts at 1 and puts a comma before
// each further one. With a kMany of 3, "x" would give "{x, x, x}".
std::string copies_of(const std::string& element) {
    std::string list = "{" + element;
    for (int i = 1; i < kMany; ++i) list.append(", ").append(element);
    return list + "}";
}

}  // namespace

Message personnel_record(Layout layout) {
    const Forms forms(layout);
    const Type text = forms.text(visible);
    // The implicit tag takes the place of the string's own. Where tagged() is used on this type
    // below, it puts a context tag around the APPLICATION 3 and keeps both.
    const Type date = text.implicit(3, TagClass::Application);
    const Type name = sequence("Name", {{"givenName", text}, {"initial", text}, {"familyName", text}})
                          .implicit(1, TagClass::Application);
    const Type child = set("ChildInformation", {{"name", name}, {"dateOfBirth", date.tagged(0)}});
    // The members of the SET stand in the order of their tags, APPLICATION 1 and 2 before context
    // 0 to 3, and not in the order in which the standard's example lists them.
    const Type record =
        set("PersonnelRecord", {{"name", name},
                                {"number", forms.wide(integer()).implicit(2, TagClass::Application)},
                                {"title", text.tagged(0)},
                                {"dateOfHire", date.tagged(1)},
                                {"nameOfSpouse", name.tagged(2)},
                                {"children", forms.wide(sequence_of(child)).implicit(3), default_("{}")}})
            .implicit(0, TagClass::Application);
    // The pieces join to one text in value notation. It says nothing of storage, so both layouts
    // use the same one.
    return {
        forms.name("record"), record,
        R"({name {givenName "John", initial "P", familyName "Smith"}, number 51, title "Director", )"
        R"(dateOfHire "19710917", nameOfSpouse {givenName "Mary", initial "T", familyName "Smith"}, children {)"
        R"({name {givenName "Ralph", initial "T", familyName "Smith"}, dateOfBirth "19571111"}, )"
        R"({name {givenName "Susan", initial "B", familyName "Jones"}, dateOfBirth "19590717"}}})"};
}

Message personnel_records(Layout layout) {
    const Forms forms(layout);
    const Message record = personnel_record(layout);
    // Type and text are both taken from the single record, so a change there reaches the 10,000
    // copies too.
    return {forms.name("records"), forms.wide(sequence_of(record.type)).named("Records"),
            copies_of(record.value)};
}

Message item_list(Layout layout) {
    const Forms forms(layout);
    // The number 4660 is 0x1234 and needs two octets in BER; the 32 hex digits of the data make 16
    // octets.
    const Type item = sequence("Item", {{"id", forms.wide(integer())}, {"data", forms.wide(octets())}});
    return {forms.name("list"), forms.wide(sequence_of(item)).named("Items"),
            copies_of("{id 4660, data '000102030405060708090A0B0C0D0E0F'H}")};
}

Message long_string(Layout layout) {
    const Forms forms(layout);
    // Two hex digits make an octet, so 500,000 times the digit 5 gives 250,000 octets of 0x55.
    return {forms.name("string"), forms.wide(octets()).named("Octets"),
            "'" + std::string(500'000, '5') + "'H"};
}

Message mixed_record(Layout layout) {
    const Forms forms(layout);
    // Captures forms by reference, which holds because the lambda is used only within this
    // function.
    const auto number = [&](int64_t lower, int64_t upper) { return forms.wide(integer(lower, upper)); };
    const Type cause = enumerated({{"normal", 0}, {"busy", 1}, {"lost", 2}, {"refused", 3}});
    // The two addresses have a fixed size and lie in the value itself, while the name is text in
    // the form that the layout asks for.
    const Type address = choice("Address", {{"v4", octets(Store::Inline).size(4)},
                                            {"v6", octets(Store::Inline).size(16)},
                                            {"name", forms.text(ia5)}})
                             .automatic_tags();
    const Type bearer = sequence("Bearer", {{"id", number(0, 15)},
                                            {"rate", number(0, 1'000'000), optional},
                                            {"flags", forms.wide(bits()).size(12)},
                                            {"address", address},
                                            {"cause", cause, optional}})
                            .extensible()
                            .automatic_tags();
    // After the seven members of the root come the additions: note by itself, then level and
    // roaming together in one group. A value that has roaming must have level too, as only roaming
    // is optional there.
    const Type session = sequence("Session", {{"serial", forms.wide(integer())},
                                              {"urgent", boolean(), default_("FALSE")},
                                              {"cause", cause},
                                              {"user", forms.text(utf8), optional},
                                              {"key", forms.wide(octets()).size(0, 32), optional},
                                              {"peer", address},
                                              {"bearers", forms.wide(sequence_of(bearer)).size(1, 8)},
                                              {"note", forms.text(ia5), addition, optional},
                                              {"level", number(-120, 0), in_group(1)},
                                              {"roaming", boolean(), in_group(1), optional}})
                             .automatic_tags();
    // Leaves out urgent, user and note, so a default, an optional member and an addition are
    // absent while the group after them is present. The first bearer has a rate and no cause, the
    // second a cause and no rate. Each flags text has the 12 digits that its size demands, and -97
    // lies within -120 to 0.
    return {
        forms.name("mixed"), session,
        R"({serial 70000, cause busy, key '0011223344556677'H, peer name : "gateway.example", bearers {)"
        R"({id 5, rate 64000, flags '101000000001'B, address v4 : 'C0000201'H}, )"
        R"({id 6, flags '000011110000'B, address v4 : 'C0000202'H, cause lost}}, level -97, roaming TRUE})"};
}

}  // namespace qorvun::test
