// Type constraints, table constraints and component relations.
#include "check_cases.h"
#include "support/oer_link.h"

namespace qorvun::test {
namespace {

// Checks how an open type or a value field is held to the row of an object set that a key in the
// same message picks, and how table and type constraints act beside such relations. The fixture
// keeps two content types and the same two rows in an extensible and a closed set, so a test can
// show what extensibility changes. Its static helpers build a message around a relation, and
// expect_cases then pairs a value with the return code and a part of the message text. Tests that
// need decoding, memory figures or direct calls build a TestWorld, where the type listed first has
// PDU number 1.
struct Relations : testing::Test {
    const Type small = integer(0, 7).named("Small"), text = ia5().named("Text");
    const std::vector<Type> contents = {small, text};
    // The default matters to the tests: an object that leaves level out has level 0, so the row
    // with code 1 relates to level 0 and the row with code 2 to level 5.
    const Type coded = object_class(
        {{"code", integer(), unique}, {"level", integer(), default_("0")}, {"type", type_field()}});
    const std::vector<std::string> objects = {"{code 1, type Small}", "{code 2, level 5, type Text}"};
    const std::shared_ptr<const ObjectSet> open = object_set(coded, objects, true),
                                           closed = object_set(coded, objects);

    // The four names are the set, the field that must agree, the field that finds the row, and the
    // component that supplies the key. With levels above 0 the key is looked for that many levels
    // further out than the sequence around the open type.
    static Type selected_in(const std::shared_ptr<const ObjectSet>& set, uint8_t row = ZEQ_CK_RELATION_FIELD,
                            unsigned levels = 0) {
        return open_type().where(is::related({set, "type", "code", "code"}, row, levels));
    }
    static Type key_first(const std::shared_ptr<const ObjectSet>& set) {
        return sequence("Message", {{"code", integer()}, {"value", selected_in(set)}});
    }
    // Here the key follows the value it governs, so the relation can't be settled when the value
    // is reached. The default also lets a message omit the key, which then counts as 1 and picks
    // Small.
    static Type key_last(const std::shared_ptr<const ObjectSet>& set) {
        return sequence("Message",
                        {{"value", selected_in(set).tagged(0)}, {"code", integer(), default_("1")}});
    }
};

TEST_F(Relations, TieAnOpenTypeToItsKeyWhereverThatStands) {
    // Both orders must give the same results, so the loop takes the builders themselves and
    // applies each to the open and the closed set.
    for (const auto message : {key_first, key_last}) {
        const Type growing = message(open), fixed = message(closed);
        // No row has code 3. The extensible set lets it pass with code 0 but still leaves a
        // message, while the closed set gives 68. For a key that is known, such as 2 with a Small,
        // both sets give 68.
        const std::string unknown = "{code 3, value Small : 9}";
        expect_cases(
            {
                {growing, "{code 1, value Small : 7}", 0},
                {growing, "{code 2, value '020101'H}", 0},
                {growing, "{code 1, value Small : 8}", 77,
                 "value = 8; check PDU #2 (type: Small) of field 'value' (type: OpenType) PDU #1 'Message'"},
                {growing, "{code 2, value Small : 7}", 68, "for extensible object set"},
                {fixed, "{code 2, value Small : 7}", 68, "relation constraint violated; check field 'value'"},
                {growing, unknown, 0, "relation constraint violated; check"},
                {fixed, unknown, 68},
            },
            0, contents);
        // Strict checking takes away the leniency of the extensible set: the same unknown key now
        // gives 68 instead of 0 with a message.
        expect_cases({{growing, unknown, 68}}, STRICT_CONSTRAINT_CHECKING, contents);

        TestWorld world({growing, small, text}, {.links = kChecked});
        zeqSetFlags(world, AUTOMATIC_ENCDEC | ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT);
        // With code 3 there is no row to choose a type by, so the value must travel as plain
        // octets in both directions. They hold INTEGER 9, beyond the range of Small, and must not
        // cause an error either.
        const std::string encoding = world.encode(growing, "{code 3, value '020109'H}");
        ASSERT_EQ(world.code(), 0) << encoding;
        world.decode(growing, encoding);
        EXPECT_EQ(world.code(), 0);
    }
    // The key is left out, so its default 1 applies: a Small fits, a Text does not.
    expect_cases({{key_last(closed), "{value Small : 1}", 0}, {key_last(closed), "{value Text : \"\"}", 68}},
                 0, contents);
}

// The relation must put the number of the selected type into the open type even when its content
// stays undecoded, since a caller needs that number to decode it later.
TEST_F(Relations, GiveAnUndecodedOpenTypeItsNumber) {
    for (const bool byIndex : {false, true}) {
        const Type message =
            sequence("Message", {{"code", integer()}, {"value", selected_in(open).packed()}});
        TestWorld world({message, small, text}, {.links = kChecked});
        world->presetDecodingFlags = byIndex ? PRESET_TYPES_BY_INDEX : 0;
        // With PRESET_TYPES_BY_INDEX the same int carries an index into the type table instead of
        // a PDU number, both in the call to the decoder and in the open type, so the expected
        // number has to switch with it.
        const auto number_of = [&](const Type& type) {
            return byIndex ? static_cast<int>(world.table().index(type)) : world.pdu(type);
        };
        // The sequence holds code 2 and then 16 01 41, the IA5String "A". Code 2 picks Text.
        std::vector<uint8_t> octets = hex("30 06 02 01 02 16 01 41");
        for (const uint32_t flags : {0u, AUTOMATIC_ENCDEC}) {
            zeqSetDecodingFlags(world, flags);
            DataBuffer input{octets.size(), octets.data()};
            int pdu = number_of(message);
            void* value = nullptr;
            ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0) << world.message();
            const OpenTypeRef held(component_of(world.ref(message, value), "value"));
            EXPECT_EQ(held.pdu_number(), number_of(text));
            // Without automatic decoding the three octets 16 01 41 are kept as they came. With it
            // the content is held as a decoded value and the length is 0.
            EXPECT_EQ(held.length(), flags ? 0u : 3u);
            EXPECT_EQ(zeqCheckConstraints(world, pdu, value), 0);
            zeqFreePDU(world, pdu, value);
        }
    }
}

TEST_F(Relations, OnValueFieldsAndWithRecordsBehindThem) {
    // The relation works on a plain value too: level must equal the level in the row that code
    // picks, so code 2 asks for 5 and code 1 for the default 0.
    const Constraint level = is::related({open, "level", "code", "code"});
    const auto message = [&](const Constraint& constraint) {
        return sequence("Message", {{"level", integer().width(2).where(constraint)}, {"code", integer()}});
    };
    // Key and related field change places here: level finds the row and code is compared. No row
    // has level 9, so the new code 9 passes in the extensible set, yet code 2 gives 68 because it
    // already belongs to the row with level 5.
    const Type byLevel = sequence(
        "Message",
        {{"level", integer()}, {"code", integer().where(is::related({open, "code", "level", "level"}))}});
    // Neither object gives a level, so both rows have 0 and the key 0 finds two of them. A Text
    // must pass although the first match says Small; level 1 finds no row in this closed set and
    // fails.
    const auto twins = object_set(coded, {"{code 1, type Small}", "{code 2, type Text}"});
    const Type either = sequence(
        "Message",
        {{"level", integer()}, {"value", open_type().selected_by({twins, "type", "level", "level"})}});
    // A relation combines with other constraints like any element. Level 5 with code 2 meets the
    // relation but not the range up to 4, hence 77. In the union, 7 passes through the single
    // value although the row says 5, while 8 meets neither side and gives 82.
    expect_cases(
        {
            {message(level), "{level 5, code 2}", 0},
            {message(level), "{level 0, code 1}", 0},
            {message(level), "{level 5, code 1}", 68, "field 'level'"},
            {message(level & is::range(0, 4)), "{level 5, code 2}", 77, "field 'level'"},
            {message(is::range(0, 9) & (level | is::value(7))), "{level 7, code 2}", 0},
            {message(is::range(0, 9) & (level | is::value(7))), "{level 8, code 2}", 82},
            {byLevel, "{level 9, code 9}", 0},
            {byLevel, "{level 9, code 2}", 68, "for extensible object set"},
            {either, "{level 0, value Text : \"\"}", 0},
            {either, "{level 1, value Text : \"\"}", 68},
        },
        0, contents);
}

TEST_F(Relations, FindTheirComponentInTheRightScope) {
    // Each Item is a scope of its own within the outer one, so a key must be found in the same
    // list element as the open type, whichever of the two stands first.
    const auto message = [&](uint8_t row, bool keyFirst) {
        std::vector<Member> components = {{"code", integer()}, {"value", selected_in(closed, row).tagged(0)}};
        if (!keyFirst) std::swap(components[0], components[1]);
        return sequence("Item", components).flags(ZEQ_TYPE_SUBSCOPE);
    };
    const std::string one = "{code 1, value Small : 1}", two = "{code 2, value Text : \"\"}";
    for (const bool keyFirst : {true, false}) {
        const Type list =
            holder_of(sequence_of(message(ZEQ_CK_RELATION_SUBSCOPE_FIELD, keyFirst))).flags(ZEQ_TYPE_SCOPE);
        // In the failing list, element 2 has code 2 with a Small. The next element has code 1,
        // which a Small would fit, so taking a neighbour's key would hide the error or report
        // another element.
        expect_cases({{list, "{x " + list_of(10'000, one, two) + "}", 0},
                      {list, "{x {" + two + ", {code 2, value Small : 1}, " + one + "}}", 68,
                       "field 'value' (type: OpenType) of element #2 (type: Item)"}},
                     0, contents);
    }

    // From two levels down, to a key that comes behind them.
    for (const uint8_t row : {ZEQ_CK_RELATION_FIELD, ZEQ_CK_RELATION_OUTER_FIELD}) {
        // The two kinds of relation look for their key from different places, so the scope flags
        // on Inner and Outer have to change together with the row kind.
        const unsigned flags =
            row == ZEQ_CK_RELATION_FIELD ? ZEQ_TYPE_SUBSCOPE : ZEQ_TYPE_SCOPE | ZEQ_TYPE_SUBSCOPE;
        // Inner has no code itself. The key lies one level out, in Outer, and behind the list, so
        // the relations of all the elements have to wait until the list has been passed.
        const Type inner = sequence("Inner", {{"value", selected_in(closed, row, 1)}}).flags(flags);
        const Type outer = sequence("Outer", {{"list", sequence_of(inner)}, {"code", integer()}})
                               .flags(row == ZEQ_CK_RELATION_FIELD ? unsigned{ZEQ_TYPE_SCOPE} : flags);
        const Type top = holder_of(outer).flags(ZEQ_TYPE_SCOPE);
        // The error must still name the place of the value, element 2 of the list, although the
        // key that settles it is read after the last element.
        expect_cases(
            {{top, "{x {list " + list_of(500, "{value Small : 1}", "{value Small : 2}") + ", code 1}}", 0},
             {top, "{x {list {{value Small : 1}, {value Small : 8}, {value Small : 1}}, code 1}}", 77,
              "of field 'value' (type: OpenType) of element #2 (type: Inner) of field 'list' (type: SEQUENCE "
              "OF) of field 'x'"}},
            0, contents);
    }
}

TEST_F(Relations, AnOpenTypeIsEnteredOnce) {
    static int visits;
    // The counter is static so that the lambda needs no capture. The comma expression counts the
    // call and returns 0, which lets the value pass.
    const Type leaf = boolean().named("Leaf").where(is::constrained_by([](auto...) { return ++visits, 0; }));
    // The second row names Message, the very type that carries the open type, so values can be
    // nested to any depth through code 2.
    const auto set = object_set(coded, {"{code 1, type Leaf}", "{code 2, level 5, type Message}"});
    // Both constraints bear on the same open type, and each could enter its content. Entered twice
    // at each of the 11 levels, the leaf would be visited 2 to the 11th, or 2048, times; the test
    // demands one visit.
    const Type value =
        open_type().where(is::in_table(set, "type") & is::related({set, "type", "code", "code"}));
    const Type message = sequence("Message", {{"value", value}, {"code", integer()}});
    // The second innermost value breaks the relation, as code 2 wants a Message and gets a Leaf.
    // The leaf must be visited once in that case too.
    for (const auto& [innermost, code] :
         {std::pair{"{code 1, value Leaf : TRUE}", 0}, {"{code 2, value Leaf : TRUE}", 68}}) {
        std::string nested = innermost;
        for (int i = 0; i < 10; ++i) nested = "{code 2, value Message : " + nested + "}";
        TestWorld world({message, leaf}, {.links = kChecked});
        void* const made = world.make(message, nested);
        // The count outlives a pass of the loop, so it has to start from 0 just before the check
        // that is measured.
        visits = 0;
        EXPECT_EQ(zeqCheckConstraints(world, 1, made), code);
        EXPECT_EQ(visits, 1);
    }
}

TEST_F(Relations, ThoseThatWaitShareTheirPathsAndKeepTheirOwn) {
    // Tree refers to itself by name, so leaves can lie at any depth while the key that governs
    // them is a single code after the whole tree in Batch.
    const Type tree =
        choice("Tree", {{"sub", sequence_of(ref("Tree"))}, {"leaf", selected_in(closed)}}).automatic_tags();
    const Type batch = sequence("Batch", {{"tree", tree}, {"code", integer()}}).flags(ZEQ_TYPE_SCOPE);
    const std::string good = "leaf : Small : 7", bad = "leaf : Small : 8";
    // The depth must be at least 1, as the loop decrements before it tests. Depth 1 is one list of
    // 1000 leaves, and depth 30 wraps that list in 29 more.
    const auto peak_at = [&](int depth) {
        TestWorld world({batch, small, text}, {.links = kChecked});
        std::string value = "sub : " + list_of(1000, good, good);
        while (--depth) value = "sub : {" + value + "}";
        void* const made = world.make(batch, "{tree " + value + ", code 1}");
        // The first call discards the peak left from making the value, so the second returns the
        // level the check starts from.
        CountingMemory::take_peak();
        const uint64_t before = CountingMemory::take_peak();
        EXPECT_EQ(zeqCheckConstraints(world, 1, made), 0);
        return CountingMemory::take_peak() - before;
    };
    // Separate paths would cost 29 more steps for each of the 1000 waiting leaves, or 29,000
    // entries. The limit of 50,000 allows fewer than two bytes for each, so it holds just when the
    // outer steps are shared.
    EXPECT_LT(peak_at(30), peak_at(1) + 50'000);

    const auto rows = [&](const std::string& first, const std::string& second) {
        return "{tree sub : {sub : " + list_of(2, good, first) + ", sub : " + list_of(2, good, second) +
               "}, code 1}";
    };
    const std::string row = "of element #2 (type: Tree) of field 'sub' (type: SEQUENCE OF) of element #";
    // Sharing must not mix up the places. The two rows differ in one outer step, so the same bad
    // leaf at element 2 has to be reported under element 1 in one value and under element 2 in the
    // other.
    expect_cases({{batch, rows(bad, good), 77, row + "1"}, {batch, rows(good, bad), 77, row + "2"}}, 0,
                 contents);
}

TEST_F(Relations, AnOpenTypeIsEnteredOnceWhateverIsEnteredBetween) {
    static int visits;
    const Type leaf = boolean().named("Leaf").where(is::constrained_by([](auto...) { return ++visits, 0; }));
    const auto set = object_set(coded, {"{code 1, type Leaf}", "{code 2, type Message}"});
    const Constraint listed = is::in_table(set, "type"), related = is::related({set, "type", "code", "code"});
    // This reaches the same open types from outside, through an inner subtyping of the list, so
    // they may be met a second time after other values have been entered in between.
    const Constraint again = is::with_components({{"values", is::with_component(listed)}});
    const auto message = [&](const Type& value, bool keyFirst) {
        std::vector<Member> components = {{"values", sequence_of(value)}, {"other", open_type().tagged(0)}};
        components.insert(keyFirst ? components.begin() : components.end(), {"code", integer()});
        return sequence("Message", components).flags(ZEQ_TYPE_SCOPE);
    };
    std::string nested =
        "{code 1, values " + list_of(100, "Leaf : TRUE", "Leaf : TRUE") + ", other Leaf : TRUE}";
    for (int i = 0; i < 5; ++i) nested = "{code 2, values {Message : " + nested + "}, other Leaf : TRUE}";

    // The five types put the table constraint and the relation on the element, in the inner
    // subtyping or in both places, with the key before or behind. A union of two equal subtypings
    // is among them, since each branch walks the list anew.
    for (const Type& type : {
             message(open_type().where(listed & related), false),
             message(open_type().where(related), true).where(again),
             message(open_type().where(related), false).where(again),
             message(open_type(), true).where(again | again),
             message(open_type().where(listed), false)
                 .where(is::with_components({{"values", is::with_component(related)}})),
         }) {
        TestWorld world({type, leaf}, {.links = kChecked});
        visits = 0;
        EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(type, nested)), 0);
        // The innermost message has 100 leaves in its list and one in other, which makes 101. Each
        // of the five messages around it adds the leaf in its own other, so 106 is one visit for
        // each leaf.
        EXPECT_EQ(visits, 106);
    }
}

TEST_F(Relations, OfAProtocolsFieldsGoByOneLookUp) {
    const Type level = enumerated({{"reject", 0}, {"ignore", 1}});
    const auto set =
        object_set(object_class({{"code", oid(), unique}, {"level", level}, {"type", type_field()}}),
                   {"{code {1 2}, level ignore, type Small}", "{code {1 3}, level reject, type Text}"});
    // All three components go by one row: code must be in the table, and level and value must
    // agree with the row it finds.
    const Type field = sequence("Field", {{"code", oid().where(is::in_table(set, "code"))},
                                          {"level", level.where(is::related({set, "level", "code", "code"}))},
                                          {"value", selected_in(set).pointer()}});
    // The unknown code {1 4} gives 69 from the table constraint on the key rather than 68 from the
    // relations that depend on it. With {1 3} and reject the level fits, so the value is blamed. A
    // value left out gives 11.
    expect_cases(
        {
            {field, "{code {1 2}, level ignore, value Small : 7}", 0},
            {field, "{code {1 4}, level ignore, value Small : 7}", 69},
            {field, "{code {1 2}, level reject, value Small : 7}", 68, "field 'level'"},
            {field, "{code {1 3}, level reject, value Small : 7}", 68, "field 'value'"},
            {field, "{code {1 2}, level ignore, value Small : 8}", 77},
            {field, "{code {1 2}, level ignore}", 11},
        },
        0, contents);
}

TEST_F(Relations, GoByTheComponentThatTheDecodersTake) {
    const Type header = sequence("Header", {{"code", integer(), default_("1")}});
    // Message has no code of its own, but both headers have one, so the name alone does not say
    // which is the key.
    const Type message =
        sequence("Message", {{"head", header}, {"more", header}, {"value", selected_in(closed)}})
            .flags(ZEQ_TYPE_SCOPE);
    TestWorld world({message, small, text}, {.links = kChecked});
    zeqSetDecodingFlags(world, AUTOMATIC_ENCDEC);
    // In the first encoding head holds code 2, more falls back to 1, and 16 00 is an empty
    // IA5String, so the key must come from head. In the second both headers are empty, the default
    // 1 applies, and the content is Small 5.
    for (const char* encoding : {"30 09 30 03 02 01 02 30 00 16 00", "30 07 30 00 30 00 02 01 05"}) {
        const std::string decoded = world.decode(message, encoding);
        EXPECT_EQ(world.code(), 0) << decoded;
    }
}

TEST_F(Relations, InsideOfAnInnerSubtypingAreNeverQuiet) {
    const Type message =
        sequence("Message", {{"code", integer()}, {"level", integer()}})
            .flags(ZEQ_TYPE_SCOPE)
            .where(is::with_components({{"level", is::related({closed, "level", "code", "code"})}}) |
                   is::with_components({{"code", is::value(1)}}));
    expect_cases({{message, "{code 2, level 5}", 0}, {message, "{code 1, level 5}", 68, "field 'level'"}}, 0,
                 contents);
}

TEST_F(Relations, TableConstraintsGoByTheSetAsItIsNow) {
    const auto code_in = [](const std::shared_ptr<const ObjectSet>& set) {
        return integer().where(is::in_table(set, "code"));
    };
    const Type any = open_type().where(is::in_table(closed, "type")), other = boolean().named("Other");
    // The open set lets the unknown 3 pass with code 0 but leaves a message. For open types,
    // '0101FF'H encodes the same BOOLEAN as Other : TRUE, but as undecoded octets it has no type
    // to compare, so it passes where the decoded value gives 69.
    expect_cases(
        {
            {code_in(closed), "2", 0},
            {code_in(closed), "3", 69, "0068S: Table constraint violated"},
            {code_in(open), "3", 0, "0068S"},
            {integer().width(1).where(is::in_table(closed, "level")), "0", 0},
            {any, "Text : \"\"", 0},
            {any, "Small : 8", 77},
            {any, "Other : TRUE", 69},
            {any, "'0101FF'H", 0},
        },
        0, {small, text, other});

    const Type code = code_in(open);
    TestWorld world({code, small, text}, {.links = kChecked});
    EXPECT_EQ(world.decode(code, "02 01 03"), "3");
    // This flag makes the unknown 3 fail with 69 even in the extensible set. That is needed for
    // the last step: once an object with code 3 has been added at run time, encoding 3 must
    // succeed because it is now a known row.
    world->compatibilityFlags = 0x80000;
    EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(code, "3")), 69);
    ASSERT_EQ(zeqAddInfoObject(world, 1, world.make(coded, "{code 3, type Small}")), 0);
    EXPECT_EQ(world.encode(code, "3"), "02 01 03");
}

// As in CLASS.&value, whose type differs from object to object (X.681 9.8).
TEST_F(Relations, CompareTheValuesOfOpenTypes) {
    // Other : 1 has the same number as Small : 1 in the table, but must give 69, as two open types
    // are equal only when their types agree as well.
    const Type other = integer().named("Other");
    // The object with code 0 has no value, so a message with key 0 finds its row but nothing there
    // to agree with, and any content gives 68.
    const auto set = object_set(object_class({{"code", integer(), unique}, {"value", open_type(), optional}}),
                                {"{code 0}", "{code 1, value Small : 1}", "{code 2, value Text : \"a\"}"});
    const Type listed = open_type().where(is::in_table(set, "value"));
    const Type message = sequence(
        "Message",
        {{"code", integer()}, {"value", open_type().where(is::related({set, "value", "code", "code"}))}});
    expect_cases(
        {
            {listed, "Small : 1", 0},
            {listed, "Text : \"a\"", 0},
            {listed, "Small : 2", 69, "0068S: Table constraint violated"},
            {listed, "Text : \"b\"", 69},
            {listed, "Other : 1", 69},
            {listed, "'020102'H", 0},
            {message, "{code 1, value Small : 1}", 0},
            {message, "{code 1, value Small : 2}", 68},
            {message, "{code 2, value Small : 1}", 68},
            {message, "{code 0, value Small : 1}", 68},
        },
        0, {small, text, other});
}

// A component may be narrower than the field of its class, and then it is stored in another way.
TEST_F(Relations, FindAKeyInWhateverFormItIsStored) {
    // The type of the key in the class and in the message are kept apart because they describe
    // different layouts in memory; a comparison must go by the value.
    struct Key {
        Type ofClass, ofComponent;
        std::string known, unknown;
    };
    const Type huge = integer(Store::Huge);
    // The unknown strings are beginnings of the known ones, so a comparison that stops at the
    // shorter length would match wrongly. In the last pair, 255 fills an unsigned octet; read as
    // signed it would be -1 and miss the row.
    for (const Key& key : std::vector<Key>{
             {ia5(Store::Terminated).pointer(), ia5(Store::Terminated).size(1, 20), quoted("abcdefghijk"),
              quoted("abcdefghij")},
             {ia5(Store::Inline).pointer(), ia5(Store::Inline).size(1, 20), quoted("abcdefghijk"),
              quoted("a")},
             {ia5(), ia5(Store::Terminated).pointer(), quoted("abc"), quoted("ab")},
             {huge, huge.at_least(0), "255", "254"},
             {choice("Code", {{"local", integer().width(8)}}),
              choice("Code", {{"local", integer().pointer()}}), "local : 1", "local : 2"},
             {integer().width(8), integer(Store::Unsigned).width(1), "255", "254"},
         }) {
        const auto set = object_set(object_class({{"code", key.ofClass, unique}, {"type", type_field()}}),
                                    {"{code " + key.known + ", type Small}"});
        const Type code = holder_of(key.ofComponent.where(is::in_table(set, "code")));
        const Type message = sequence("Message", {{"code", key.ofComponent}, {"value", selected_in(set)}});
        // A Small of 8 must give 77, not 68: this shows that the relation found the row and went
        // on to the type it names.
        expect_cases({{code, "{x " + key.known + "}", 0},
                      {code, "{x " + key.unknown + "}", 69},
                      {message, "{code " + key.known + ", value Small : 7}", 0},
                      {message, "{code " + key.known + ", value Small : 8}", 77}},
                     0, contents);
    }
}

// As in OPERATION.&error.&code ({Operations}{@code}).
TEST_F(Relations, ReadNoFieldOfAnInnerObjectFromTheOuterOne) {
    const Type error = object_class({{"fault", integer(), unique}, {"type", type_field()}});
    // The faults 10 and 20 differ from the codes 1 and 2, so a field taken from the outer object
    // in place of the inner one would change the results.
    const auto set =
        object_set(object_class({{"code", integer(), unique}, {"error", error.pointer()}}),
                   {"{code 1, error {fault 10, type Small}}", "{code 2, error {fault 20, type Text}}"}, true);
    const auto holding = [](const Type& value) {
        return sequence("Message", {{"key", integer()}, {"value", value}});
    };
    const Type byCode = holding(integer().where(is::related({set, "error.fault", "code", "key"})));
    const Type byFault = holding(open_type().where(is::related({set, "error.type", "error.fault", "key"})));
    // Strict checking makes a row that is not found an error despite the extensible set, so a 0
    // here proves that the path through the inner object was followed, for the compared field as
    // well as for the key.
    expect_cases({{integer().where(is::in_table(set, "error.fault")), "20", 0},
                  {byCode, "{key 2, value 20}", 0},
                  {byFault, "{key 20, value Text : \"\"}", 0},
                  {byFault, "{key 10, value Small : 8}", 77}},
                 STRICT_CONSTRAINT_CHECKING, contents);
    // No object has code 3, so there is no inner object to read a fault from. Without strict
    // checking that passes.
    expect_cases({{byCode, "{key 3, value 1}", 0}}, 0, contents);
}

// As in OPERATION.&Errors.&Type ({Operations}{@code}).
TEST_F(Relations, FindTypesInsideOfInnerObjects) {
    struct Nested {
        Type objectClass;
        std::string type, one, two;  // the path to the type; the fields beside the code in two objects
        bool hasSets = false;
    };
    // Wraps a class and its two objects in one more layer and lengthens the path by "errors.". As
    // a set, the first object gets both inner objects and so both types, while the second keeps
    // its own alone.
    const auto inside = [](const Nested& n, bool isSet, bool isPointer) {
        const Type inner = isPointer ? n.objectClass.pointer() : n.objectClass;
        const Member errors = isSet ? Member("errors", inner, many) : Member("errors", inner);
        const std::string one = "{code 1, " + n.one + "}", two = "{code 2, " + n.two + "}";
        return Nested{object_class({{"code", integer(), unique}, errors}), "errors." + n.type,
                      "errors " + (isSet ? "{" + one + ", " + two + "}" : one),
                      "errors " + (isSet ? "{" + two + "}" : two), isSet || n.hasSets};
    };
    std::vector<Nested> all = {{coded, "type", "type Small", "type Text"}};
    // The list grows while it is read. The first pass adds four forms around the plain class, and
    // the next four passes wrap each of those again, which gives 21 entries of up to two layers.
    for (size_t i = 0; i < 5; ++i)
        for (const int form : {0, 1, 2, 3}) all.push_back(inside(all[i], form & 1, form & 2));

    for (const Nested& n : all) {
        SCOPED_TRACE(n.one);
        const auto set = object_set(n.objectClass, {"{code 1, " + n.one + "}", "{code 2, " + n.two + "}"});
        const Type message = sequence(
            "Message",
            {{"code", integer()}, {"value", open_type().selected_by({set, n.type, "code", "code"})}});
        TestWorld world({message, small, text}, {.links = kChecked});
        zeqSetDecodingFlags(world, AUTOMATIC_ENCDEC);
        EXPECT_EQ(world.decode(message, "30 06 02 01 01 02 01 05"), "{code 1, value Small : 5}");
        EXPECT_EQ(world.decode(message, "30 06 02 01 02 16 01 41"), "{code 2, value Text : \"A\"}");
        const int code = zeqCheckConstraints(world, 1, world.make(message, "{code 1, value Text : \"A\"}"));
        // Where a set lies on the path, code 1 offers Small and Text alike, so a Text is accepted.
        // Without a set code 1 leads to Small alone, and a Text gives 68.
        EXPECT_EQ(code, n.hasSets ? 0 : 68);
    }
}

// As with &Errors ERROR, &Linked OPERATION.
TEST_F(Relations, FindNoTypesInACircleOfObjects) {
    const Type error = object_class({{"type", type_field()}});
    const Type operation =
        object_class(
            {{"code", integer(), unique}, {"linked", ref("OPERATION"), many}, {"errors", error, many}})
            .named("OPERATION");
    const auto set = object_set(operation, {"{code 1, linked {{code 2}}}"});
    const Type message = sequence(
        "Message",
        {{"code", integer()}, {"value", open_type().selected_by({set, "errors.type", "code", "code"})}});
    TestWorld world({message, small}, {.links = kChecked});
    zeqSetDecodingFlags(world, AUTOMATIC_ENCDEC);
    InfoObjectNode* const object = zeqGetInfoObjectSet(world, 1);
    auto* const linked = load<InfoObjectNode*>(
        component_of({world.type(operation), static_cast<uint8_t*>(object->value)}, "linked").place);
    // The linked object becomes the object itself, which closes the circle. As no object has
    // errors, a search for a type finds nothing, and it must end with 44 instead of going round
    // for ever.
    linked->value = object->value;
    world.decode(message, "30 06 02 01 01 02 01 05");
    EXPECT_EQ(world.code(), 44);
}

TEST_F(Relations, TakeTheEmptyEncodingThatNullHasUnderOer) {
    const Type nothing = null().named("Nothing");
    const auto set = object_set(coded, {"{code 1, type Nothing}"});
    for (const Constraint& constraint : {is::in_table(set, "type"), is::holding(nothing)}) {
        const Type message = sequence("Message", {{"value", open_type().where(constraint)}});
        TestWorld world({message, nothing}, {.links = {link_oer, zeqLinkConstraint}});
        world.use(ZEQ_OER);
        // Under OER an open type is preceded by its length, and NULL has an empty encoding, so the
        // single octet 0 is the complete message.
        uint8_t length = 0;
        DataBuffer input{1, &length}, relayed{};
        int pdu = 1;
        void* value = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0) << world.message();
        // The decoded value must also encode again: an empty content is valid here and must not be
        // taken for a missing one.
        EXPECT_EQ(zeqEncode(world, pdu, value, &relayed), 0) << world.message();
        zeqFreeBuf(world, relayed.value);
        zeqFreePDU(world, pdu, value);
    }
}

TEST_F(Relations, TypeConstraintsLeaveTheNumberAlone) {
    // In a union each type constraint may refuse the content without spoiling the number that the
    // other compares. Text fails the first and must still match the second.
    const Type either = open_type().where(is::holding(small) | is::holding(text));
    // The number in the first message is that of Text, third after the tested type and Small. The
    // last two rows give 77 because the content is checked against its own type, even where the
    // open type has no constraint.
    expect_cases(
        {
            {open_type().holding(small), "Text : \"\"", 66, "PDU number = 3"},
            {either, "Text : \"\"", 0},
            {either, "Small : 8", 77},
            {open_type(), "Small : 8", 77},
        },
        0, contents);

    TestWorld world({either, small, text}, {.links = kChecked});
    zeqSetDecodingFlags(world, AUTOMATIC_ENCDEC);
    EXPECT_EQ(world.decode(either, "02 01 05"), "Small : 5");
}

}  // namespace
}  // namespace qorvun::test
