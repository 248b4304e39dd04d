// A simple type comes in every stored form: each as a PDU of its own, and all of them side by side in one
// SEQUENCE, where a value that outgrows its place would reach its neighbour.
#include "samples.h"

#include "support/constraint.h"
#include "support/hex.h"

namespace qorvun::fuzz {

using namespace qorvun::test;

namespace {

// What an open type or a relayed extension holds under the XML rules.
std::string xml(std::string_view text) {
    // Gives the octets of the text as an hstring in value notation: <T/> becomes '3C542F3E'H.
    // Blanks between the digits are dropped.
    std::string digits = to_hex({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    std::erase(digits, ' ');
    return "'" + digits + "'H";
}

// Each value suits all stored forms of its type, since all_samples() uses it for every one of
// them, alone and side by side.
std::vector<Sample> simple_samples() {
    // The numbers have a gap, so that an index and a value can't be mistaken for each other: blue
    // is the third item, index 2 under PER, but 1000 under BER.
    const std::vector<NamedNumber> colours = {{"red", 0}, {"green", 1}, {"blue", 1000}};
    // Many values sit at an edge. -129 is the first negative number that needs two octets under
    // BER, and 255 needs a leading zero octet there. 6 lies outside -5..5, which only the
    // extensible type allows. {third} sets bit 2 and so has just the 3 bits that its size demands.
    // {2 100 3} joins its first arcs to 2 * 40 + 100 = 180, which takes two octets. {300, 1, 2}
    // isn't in the order that DER wants for a SET OF.
    return {
        {integer(), "-129"},
        {integer().width(8).at_least(0), "255"},
        {integer(0, 100).width(2), "77"},
        {integer(-5, 5).width(1).extensible(), "6"},
        {enumerated(colours), "blue"},
        {enumerated(colours, {{"black", 7}}), "black"},
        {boolean(), "TRUE"},
        {null(), "NULL"},
        {real(), "1.5"},
        {real(), "-6.02e23"},
        {real().width(4), "0.1"},
        {bits(), "'0110111001011101'B"},
        {bits().size(12), "'101000010011'B"},
        {bits().size(0, 20).extensible(), "'0110111'B"},
        {bits({{"first", 0}, {"third", 2}}).size(3, 9), "{third}"},
        {octets(), "'4A6F6E'H '6573'H"},
        {octets().size(5), "'4A6F6E6573'H"},
        {octets().size(1, 4).extensible(), "'4A6F'H"},
        {visible(), "\"Jon\" \"es\""},
        {visible().size(5), "\"Jones\""},
        {printable().size(1, 8).alphabet("JONESjones"), "\"Jones\""},
        {numeric().size(0, 8), "\"12 34\""},
        {ia5().size_at_least(2), "\"a@b\""},
        {utf8().size(0, 8), "\"J\xC3\xA9\""},
        {utf8().size(0, 4).extensible(), "\"J\xC3\xA9\""},
        {bmp().size(0, 4).extensible(), "\"A\xE2\x82\xAC\""},
        {universal().size(0, 4), "\"A\xE2\x82\xAC\""},
        {oid(), "{2 100 3}"},
        {oid().width(8).size(0, 8), "{1 2 840 113549}"},
        {relative_oid(), "{8571 3 2}"},
        {chars(35), "\"/ISO/Registration-Authority/19785\""},
        {chars(36), "\"19785/a\""},
        {utc_time(), "\"240131120015Z\""},
        {utc_time(), "\"240131120000+0130\""},
        {generalized_time(), "\"20240131120015.5Z\""},
        {generalized_time(), "\"20240131120015-0500\""},
        {iso_time(14), "\"2024-W05\""},
        {iso_time(31), "\"2024-01-31\""},
        {iso_time(32), "\"12:00:15\""},
        {iso_time(33), "\"2024-01-31T12:00:15\""},
        {iso_time(34), "\"P1Y2M3DT4H5M6.5S\""},
        {any(), "'30800201050000'H"},
        {sequence_of(integer()), "{1, 2, 300}"},
        {sequence_of(octets()).size(1, 3), "{'01'H, ''H}"},
        {sequence_of(visible(Store::Terminated).size(0, 8)).size(0, 3).extensible(), "{\"a\", \"bc\"}"},
        {set_of(integer()), "{300, 1, 2}"},
        {set_of(octets().pointer()).size(0, 4), "{'0203'H, '01'H}"},
    };
}

// Gives one SEQUENCE with a component for each stored form, all with the same value: two forms of
// an INTEGER with the value 5 make {c0 5, c1 5}. The type must have at least one form, because the
// opening brace comes with the first component.
Sample side_by_side(const Sample& sample) {
    std::vector<Member> components;
    std::string value;
    for (const Type& form : every_form(sample.type)) {
        // The name is taken before the component is added, so the count so far is its index and
        // the names begin with c0. The same name goes into the type and into the value, which must
        // agree.
        const std::string name = "c" + std::to_string(components.size());
        components.emplace_back(name, form, optional);
        value += (value.empty() ? "{" : ", ") + name + " " + sample.value;
    }
    // All forms of a type have the same tag, and all components are optional. Without automatic
    // tags a BER decoder couldn't tell which of them is present.
    return {sequence("Forms", std::move(components)).automatic_tags(), value + "}"};
}

std::vector<Sample> records() {
    // `initial` may be absent and would have the tag of `family`, which is a VisibleString too.
    // Its own tag 0 keeps the two apart.
    const Type name =
        sequence("Name", {{"given", visible()},
                          {"initial", visible(Store::Terminated).pointer().implicit(0), optional},
                          {"family", visible(Store::Inline).size(1, 12)}})
            .implicit(1, TagClass::Application);
    // The components of a SET may come in any order, so each needs a tag that no other has; a new
    // one must keep to that. The value below gives every component with a default something other
    // than that default, so that none is left out as superfluous.
    const Type person =
        set("Person", {{"name", name},
                       {"title", visible().tagged(0), default_("\"Mr\"")},
                       {"number", integer().implicit(2, TagClass::Application), default_("51")},
                       {"roles", bits({{"a", 0}, {"b", 1}}).implicit(4), default_("{b}")},
                       {"spouse", name.pointer().tagged(2), optional},
                       {"weight", real().implicit(5), default_("70.5")},
                       {"children", sequence_of(name, Store::Linked).implicit(3), default_("{}")}})
            .implicit(0, TagClass::Application);
    // With 100 components, tags pass 30, from where BER needs more than one octet for a tag, and
    // the presence bits of PER no longer fit into a 64-bit word. The values set c0, c7 and c99:
    // both ends and one near the start.
    std::vector<Member> many;
    for (int i = 0; i < 100; ++i) many.emplace_back("c" + std::to_string(i), integer(), optional);
    // 3000 digits are 1500 octets. CER cuts strings after 1000 octets of contents, which leaves
    // 500 for the second segment.
    const std::string longText = "'" + std::string(3000, '5') + "'H";  // for CER in two segments
    // In the value of Defaults, `list` is given but equals its default {1, 2}, so DER must leave
    // it out. `octets` differs from its default and is sent, and the other three are absent and
    // take theirs.
    return {
        {octets(), longText},
        {octets(Store::Linked), "'41'H " + longText},
        {bits().implicit(1000), longText},
        {integer().tagged(2).tagged(1), "5"},
        {name.tagged(10, TagClass::Application), "{given \"John\", family \"Smith\"}"},
        {name, "{given \"John\", initial \"P\", family \"Smith\"}"},
        {person,
         "{name {given \"John\", family \"Smith\"}, title \"Dr\", number 5, roles {a}, "
         "spouse {given \"Mary\", family \"Smith\"}, weight 80, "
         "children {{given \"Ralph\", family \"Smith\"}, {given \"Susan\", family \"Jones\"}}}"},
        {sequence("Defaults", {{"list", sequence_of(integer(), Store::Inline).size(0, 3), default_("{1, 2}")},
                               {"octets", octets(Store::Inline).size(0, 3), default_("'41'H")},
                               {"arcs", oid(Store::Inline).size(0, 5), default_("{1 2 3}")},
                               {"oid", oid(Store::EncodedInline).size(0, 5), default_("{1 2 3}")},
                               {"text", visible(Store::Terminated).pointer(), default_("\"abc\"")}})
             .automatic_tags(),
         "{list {1, 2}, octets '42'H}"},
        {set("ManyInSet", many).automatic_tags(), "{c0 0, c7 7, c99 99}"},
        {sequence("ManyInSequence", many).automatic_tags(), "{c0 0, c7 7, c99 99}"},
        {embedded_pdv({{"syntax", oid().implicit(0)}, {"value", octets().implicit(1)}}),
         "{syntax {2 100 3}, value '41'H}"},
        {character_string({{"syntax", oid().implicit(0)}, {"value", octets().implicit(1)}}),
         "{syntax {2 100 3}, value '41'H}"},
    };
}

// Both types reach themselves through ref() and a pointer, so the name in ref() must match the one
// that the type is given. Each value comes to an end by itself: in Tree at a `leaf`, in Node where
// `next` is absent.
std::vector<Sample> types_that_contain_themselves() {
    const Type pair = sequence("Pair", {{"left", ref("Tree").pointer()}, {"right", ref("Tree").pointer()}});
    return {
        {choice("Tree", {{"leaf", integer()}, {"pair", pair}, {"wood", set_of(ref("Tree").pointer())}}),
         "pair : {left leaf : 1, right wood : {leaf : 3, leaf : 2}}"},
        {sequence("Node", {{"next", ref("Node").pointer(), optional}, {"a", null(), optional}}),
         "{next {next {a NULL}}}"},
    };
}

// Later versions of these may know more.
std::vector<Sample> extensible_types() {
    // `a` and `b` are the root, though `b` stands behind the additions. `x` and `y` form one group
    // and come or go together, `z` is a group by itself, and `w` is a single addition. The value
    // {a 1, b FALSE} is what a sender without any of the additions would make.
    const Type groups = sequence("Groups", {{"a", integer()},
                                            {"x", integer(), in_group(1)},
                                            {"y", boolean(), in_group(1)},
                                            {"z", octets(Store::Inline).size(0, 4), in_group(2), optional},
                                            {"w", octets(), addition},
                                            {"b", boolean()}})
                            .automatic_tags();
    const Type additions = set("Additions", {{"a", integer(), default_("7")},
                                             {"x", boolean(), addition},
                                             {"y", visible().pointer(), addition, optional},
                                             {"old", integer().implicit(1), obsolete}})
                               .extensible();
    const Type between = sequence("Between", {{"a", integer(), optional}, {"b", boolean()}}).extensible_at(2);
    // A CHOICE without a tag of its own, so that what surrounds it must cope with an alternative
    // it doesn't know: Bag and Around place it between other components, and the list below puts a
    // tag around it.
    const Type later = choice(
        "Later", {{"none", null().implicit(0)}, {"old", null(), obsolete}, {"some", octets(), addition}});
    // `bits` has a 1 for each addition that is present, and `encodings` has one entry for each 1:
    // here two and two. Each entry must be one complete value, for BER sends it as it stands and
    // refuses anything else.
    const std::string unknown = "unknown {bits '11'B, encodings {'9F7B0100'H, '30800000'H}}";
    // The two flags at the end of an entry are `relaySafe` and `holdsXml`, in this order. Entries
    // with `unknown` set the first; those whose unknown part is made by xml() set both, since such
    // octets are no BER value.
    return {
        {groups, "{a 1, x 2, y TRUE, z '41'H, w '42'H, b FALSE}"},
        {groups, "{a 1, b FALSE}"},
        {groups, "{a 1, x 2, y TRUE, w '42'H, b FALSE, " + unknown + "}", true},
        {additions, "{a 1, x TRUE, y \"yes\"}"},
        {additions, "{a 1, x TRUE, " + unknown + "}", true},
        {between, "{a 1, b TRUE}"},
        {sequence("Marked", {{"a", integer()}}).extensible(), "{a 1}"},
        {set("Bag", {{"i", integer()}, {"later", later}, {"any", any().tagged(9), optional}}),
         "{i 1, later some : '41'H, any '0500'H}"},
        {sequence("Around", {{"before", integer()}, {"later", later}, {"after", boolean()}}),
         "{before 1, later some : '41'H, after TRUE}"},
        {sequence_of(later.tagged(5)), "{none : NULL, some : ''H}"},
        {later, "unknown : {tag 0, encoding " + xml("<x k='1'>a<soh/><!--c--></x>") + "}", true, true},
        {additions, "{a 1, x TRUE, unknown {bits '1'B, encodings {" + xml("<x><y>1</y></x>") + "}}}", true,
         true},
        {later, "unknown : {tag 32773, encoding '850107'H}", true},
    };
}

// Values that hold encodings of others.
std::vector<Sample> holders() {
    constexpr unsigned kRefersToInput = 0x0002;
    // The names matter: the object set below refers to these types by Number, Text and Record.
    const Type number = integer().named("Number"), text = visible().named("Text"),
               record = sequence("Record", {{"n", integer()}, {"t", utf8().flags(kRefersToInput), optional}});
    // The code selects the type of an open type: 1 is Number, 2 is Text, 3 is Record. Any sample
    // that holds an encoding must pair it with the right code.
    const std::shared_ptr<const ObjectSet> objects =
        object_set(object_class({{"code", integer(), test::unique}, {"type", type_field()}}),
                   {"{code 1, type Number}", "{code 2, type Text}", "{code 3, type Record}"}, true);
    const Type open = open_type().selected_by({objects, "type", "code", "code"});
    const Type first = sequence("First", {{"code", integer()}, {"value", open}});
    // Here the open type comes before its code, so its type is known only once the rest has been
    // read. The code may also be absent, and then its default 3 selects Record.
    const Type last = sequence("Last", {{"value", open.tagged(0)}, {"code", integer(), default_("3")}});
    const Type packed =
        sequence("Packed", {{"code", integer()}, {"value", open.packed().flags(kRefersToInput), optional}});
    // The tag of `b` is explicit and lies around the encoding that is held, which keeps its
    // INTEGER tag. The tag of `c` is implicit and belongs to it: the encoding begins with 82 in
    // place of the 1A of a VisibleString.
    const Type fixed =
        sequence("Fixed", {{"a", fixed_open_type(record)},
                           {"b", fixed_open_type(number).tagged(1), optional},
                           {"n", fixed_open_type(number), optional},
                           {"c", fixed_open_type(text, Kind::OpenTypeFixedExtra).implicit(2)}});
    // The held encodings are BER and fit the selected type: with code 1 stands '020105'H, an
    // INTEGER of one octet with the value 5. In the list of Last, the second element has no code
    // and holds a Record by default; the third has code 4, which no object has, so its type stays
    // unknown.
    std::vector<Sample> all = {
        {number, "5"},
        {text, "\"five\""},
        {record, "{n 5, t \"five\"}"},
        {first, "{code 1, value '020105'H}"},
        {sequence_of(last), "{{value '1A0141'H, code 2}, {value '3003020105'H}, {value '0500'H, code 4}}"},
        {packed, "{code 2, value '1A0141'H}"},
        {fixed, "{a '3003020105'H, b '020105'H, n '020106'H, c '820141'H}"},
    };
    // From here on the same types hold XML. Only `holdsXml` is set, as nothing in these values is
    // unknown to the type.
    all.push_back({first, "{code 3, value " + xml("<Record><n>5</n></Record>") + "}", false, true});
    all.push_back({last, "{value " + xml("<Text>a&lt;</Text>") + ", code 2}", false, true});
    all.push_back({packed, "{code 1, value " + xml("<Number>5</Number>") + "}", false, true});
    all.push_back({fixed,
                   "{a " + xml("<R><n>5</n></R>") + ", b " + xml("<N>5</N>") + ", c " + xml("<T/>") + "}",
                   false, true});
    all.push_back({sequence_of(fixed_open_type(boolean())), "{" + xml("<B><true/></B>") + "}", false, true});
    // Contents can lie in an OCTET STRING or in a BIT STRING, so the type is built once around
    // each. `always` names BER for its contents, whatever rules the outer value is under.
    for (const Type& string : {octets(), bits()}) {
        const Type contents =
            sequence("Contents", {{"plain", containing(record, ~uint64_t{0}, string)},
                                  {"always", containing(number, ZEQ_BER, string).pointer(), optional}});
        all.push_back({contents, "{plain CONTAINING {n 5}, always CONTAINING 7}"});
    }
    return all;
}

// What the packed rules lay out in ways of their own.
std::vector<Sample> packed_types() {
    const Type huge = integer(Store::Huge);
    // `inner` has an addition of its own and is itself part of a group of additions in `outer`.
    // PER wraps each of these in a length, so `s` lies two wrappers deep.
    const Type inner =
        sequence("Inner", {{"n", integer(-3, 3).width(1)}, {"s", octets(), addition, optional}});
    const Type outer =
        sequence("Outer", {{"b", boolean()},
                           {"e", enumerated({{"x", 0}, {"y", 1}, {"z", 2}}).extensible(), optional},
                           {"i", inner, in_group(1)},
                           {"d", integer(0, 300), default_("7"), in_group(1)},
                           {"l", sequence_of(null()), addition, optional}})
            .automatic_tags();
    // 32,800 digits are 16,400 octets. PER can't give a length of 16,384 or more in one piece, so
    // the string goes out as a fragment of 16,384 octets and a rest of 16.
    const std::string fragmented = "'" + std::string(2 * 16400, '5') + "'H";
    // Each constraint changes the layout under PER. The first range has 2^40 + 6 values and so
    // takes 41 bits. An alphabet of one letter needs no bits for its characters, only a length.
    // The two BMP ranges have 26 + 256 = 282 characters, which take 9 bits. '0000100'B would have
    // 5 bits without its trailing zeros, a size that neither 1..3 nor 7..9 allows, so two zeros
    // must stay.
    const std::vector<Sample> simple = {
        {integer().width(8).range(-5, int64_t{1} << 40), "123456789"},
        {huge.range(0, 100000).extensible(), "99999"},
        {ia5().size(0, 2), "\"ab\""},
        {ia5().alphabet("x").size(0, 3).extensible(), "\"xx\""},
        {visible().size(1, 20), "\"more than one word\""},
        {bmp().where(is::from_ranges({{0x41, 0x5A}, {0x400, 0x4FF}})), "\"A\xD0\x80\""},
        {bits({{"a", 0}}).where(is::size(is::range(1, 3) | is::range(7, 9))), "'0000100'B"},
        {iso_time(14), "\"R5/2024-W05-1T10:30.5+01/P1DT2.25H\""},
        {iso_time(14, 36).time_parts(9, 32).fraction(2),
         "\"2024-031T12:00:15.25-03:30/2025-001T00:00:00.00\""},
    };
    std::vector<Sample> all = {{outer, "{b TRUE, e z, i {n -1, s '41'H}, d 8, l {NULL, NULL}}"},
                               {outer, "{b TRUE, i {n 2, s " + fragmented + "}}"}};
    // The BOOLEAN in front takes a single bit under PER, so `b` doesn't begin at an octet boundary
    // and any padding or shifting has to be right. The tags are automatic because `b` may be a
    // type of any kind.
    for (const Sample& sample : simple)
        for (const Type& form : every_form(sample.type, is_segmented))
            all.push_back({sequence("", {{"a", boolean()}, {"b", form}}).automatic_tags(),
                           "{a TRUE, b " + sample.value + "}"});
    return all;
}

std::vector<Sample> all_samples() {
    std::vector<Sample> all;
    // A simple sample with n stored forms gives n + 1 entries: the SEQUENCE of all forms, then
    // each form as a PDU.
    for (const Sample& sample : simple_samples()) {
        all.push_back(side_by_side(sample));
        for (const Type& form : every_form(sample.type)) all.push_back({form, sample.value});
    }
    // The structures are taken over as they are, with their flags, and not multiplied by stored
    // forms. A new group of samples reaches the fuzz target only when it is added to this list.
    for (const auto& structures : {records(), types_that_contain_themselves(), extensible_types(), holders(),
                                   constrained_types(), packed_types(), nested_types()})
        all.insert(all.end(), structures.begin(), structures.end());
    return all;
}

}  // namespace

const std::vector<Sample>& samples() {
    // Built at the first call and kept until the program ends, so references into the list stay
    // valid and later calls cost nothing.
    static const std::vector<Sample> all = all_samples();
    return all;
}

}  // namespace qorvun::fuzz
