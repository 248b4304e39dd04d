// UTCTime, GeneralizedTime and the forms of TIME.
#include "per/per_cases.h"

namespace qorvun::test {
namespace {

// Makes the quoted notation in which a time is given to the encoder and comes back from the
// decoder.
std::string in_quotes(const std::string& text) {
    return '"' + text + '"';
}

// A length and the characters.
std::string sent(const std::string& text) {
    // The single length octet is right for texts below 128 characters only; longer ones would need
    // the two-octet form.
    std::vector<uint8_t> octets(text.begin(), text.end());
    octets.insert(octets.begin(), static_cast<uint8_t>(text.size()));
    return to_hex(octets);
}

Type time_of(unsigned kind) {
    // Kind 0 is the mixed one, which can hold a time of any other kind and sends which one it is.
    return iso_time(14, kind).pointer();
}

TEST(UsefulTimes, AreSentInUtc) {
    const Type utc = utc_time(), general = generalized_time();
    // The zone offset is taken off the hour, 07 with +0100 becoming 06Z, and trailing zeros of the
    // fraction go. Missing seconds are added as 00. With 0x04 a UTCTime leaves out seconds of 00,
    // but the canonical rules win over that setting.
    expect_encodings(
        {{general, in_quotes("20240506070809.500+0100"), sent("20240506060809.5Z")},
         {general, in_quotes("20240506070809"), sent("20240506070809Z")},
         {utc_time(Store::Terminated).pointer(), in_quotes("2405060708Z"), sent("240506070800Z")},
         {utc, in_quotes("240506070800Z"), sent("2405060708Z"), {.compatibility = 0x04}},
         {utc,
          in_quotes("240506070800Z"),
          sent("240506070800Z"),
          {.compatibility = 0x04, .canonical = true}}});
    // With 0x01 the length octet gives way to a field of four bits, here 2, and the 13 characters
    // follow at eight bits each even in UNALIGNED.
    expect_both_ways({{utc, in_quotes("240506070809Z"), "20 32 34 30 35 30 36 30 37 30 38 30 39 5A",
                       "23 23 43 03 53 03 63 03 73 03 83 03 95 A0"}},
                     {.compatibility = 0x01});
}

TEST(Times, TravelAsOlderPeersExpect) {
    const Type text = utc_time(Store::Terminated).pointer();
    expect_both_ways({{text, in_quotes("240506070809Z"), sent("240506070809Z")}}, {.compatibility = 0x2000});
    // Here the fraction digit 5 is sent as 4, counted from one.
    expect_both_ways({{time_of(37), in_quotes("PT1.5S"), "03 02 00 00 04", "03 02 00 20"}},
                     {.compatibility = 0x800000});
}

TEST(UsefulTimes, AreReadInAnyFormUnlessStrict) {
    const Type utc = utc_time(), general = generalized_time();
    // Missing seconds are filled in, and a fraction of an hour is worked out: 07,5 is 07:30:00. An
    // offset is kept as it came, even under kShortest, which does refuse missing seconds and a
    // trailing zero in the fraction.
    expect_decodings({{utc, sent("2405060708Z"), in_quotes("240506070800Z")},
                      {utc, sent("2405060708Z"), "D0037E", kShortest},
                      {utc, sent("240506070809"), "D0037E"},
                      {utc, sent("241306070809Z"), "D0012S: Out-of-range value in time type. Month = 13"},
                      {general, sent("2024050607,5Z"), in_quotes("20240506073000Z")},
                      {general, sent("20240506070809+0100"), in_quotes("20240506070809+0100"), kShortest},
                      {general, sent("20240506070809.50Z"), "D0037E", kShortest},
                      {general, sent(repeated("1", 32)), "D0037E"}});
}

TEST(Times, AreCutIntoFields) {
    // Two bits choose the span of the year: 2005 to 2020 in four bits, 2021 to 2276 in eight, 1749
    // to 2004 in eight, others with a length. So 2020-01-02 is 00 1111, month 0000 and day 00001,
    // 3C 02. Parts that are zero aren't sent, hence P2M for P0Y2M and -05 for -05:00. The fraction
    // 1000 exceeds 999 and takes the extension form. An end without a zone comes back with that of
    // the start.
    expect_both_ways(
        {{time_of(7), in_quotes("2020-01-02"), "3C 02"},
         {time_of(7), in_quotes("2024-05-06"), "40 03 42 80", "40 D0 A0"},
         {time_of(3), in_quotes("2004"), "80 FF", "BF C0"},
         {time_of(3), in_quotes("2277"), "C0 02 08 E5", "C0 82 39 40"},
         {time_of(4), in_quotes("-0044"), "01 D4"},
         {time_of(9), in_quotes("2005-366"), "00 01 6D", "02 DA"},
         {time_of(20), in_quotes("10:30+05:30"), "53 D2 BA"},
         {time_of(20), in_quotes("10:30-05:00"), "53 CA 80", {}, in_quotes("10:30-05")},
         {time_of(24).fraction(4), in_quotes("10.1000"), "54 02 03 E8", "54 08 0F A0"},
         {time_of(37), in_quotes("P0Y2M"), "40 10", {}, in_quotes("P2M")},
         {time_of(37), in_quotes("P40D"), "10 80 01 28", "10 80 94 00"},
         {time_of(37), in_quotes("P2W"), "20 04"},
         {time_of(37), in_quotes("PT1.05S"), "03 02 40 00 05", "03 02 40 28"},
         {time_of(0), in_quotes("R5/P1D"), "BA 01 05 10 04", "BA 02 0A 20 08"},
         {time_of(0), in_quotes("10.05Z"), "60 01 01 50 00 05", "60 04 05 40 14"},
         {time_of(0), in_quotes("2020-01-02T10:00Z"), "81 8F 00 88 A0 00"},
         {time_of(35).time_parts(0, 17), in_quotes("10+01/12"), "50 2C 04", {}, in_quotes("10+01/12+01")}});
}

TEST(Times, OfEveryKindComeBackUnderTheirOwnKindAndTheMixedOne) {
    // The position of a text is its kind, so the order of this list and of the loops below must
    // not change. The empty text holds the place of kind 0, the mixed one.
    std::vector<std::string> texts = {"",           "19C",      "-123C",      "1999",         "+12345",
                                      "1999-12",    "-0001-12", "1999-12-31", "+12345-12-31", "1999-365",
                                      "+12345-001", "1999-W53", "+12345-W01", "1999-W53-7",   "+12345-W01-1"};
    for (const std::string fraction : {"", ".250"})
        for (const std::string time : {"24", "23:59", "23:59:60"})
            for (const std::string zone : {"", "Z", "-15:59"}) texts.push_back(time + fraction + zone);
    // Position 7 is 1999-12-31 and position 31 is 23:59:60.250Z. They are copied because the
    // push_back calls that follow may move the strings.
    const std::string date = texts[7], time = texts[31], both = date + "T" + time,
                      duration = "P1Y2M3DT4H5M0.5S";
    texts.push_back(both);
    for (const std::string recurrence : {"", "R12/"})
        for (const std::string& interval :
             {date + "/" + date, time + "/" + time, both + "/" + both, duration, date + "/" + duration,
              time + "/" + duration, both + "/" + duration, duration + "/" + date, duration + "/" + time,
              duration + "/" + both})
            texts.push_back(recurrence + interval);

    // Guards the numbering: 1 empty, 14 dates, 18 times, 1 date with time and 20 intervals.
    ASSERT_EQ(texts.size(), 54u);
    for (unsigned kind = 1; kind < texts.size(); ++kind)
        for (const bool aligned : {true, false}) {
            // The own kind has to be told which date and time parts and how many fraction digits
            // to expect; the mixed kind is given none of this.
            const Type own = time_of(kind).time_parts(7, 31).fraction(3), mixed = time_of(0);
            const std::string text = in_quotes(texts[kind]);
            PerWorld world(own, aligned, {.flags = STRICT_ENCODING_DECODING_RULES, .otherPdus = {mixed}});
            EXPECT_EQ(world.decode(own, world.encode(own, text)), text);
            const std::string encoding = world.encode(mixed, text);
            // The mixed kind begins with six bits for the kind, counted from 0.
            EXPECT_EQ(hex(encoding)[0] >> 2, kind - 1) << text;
            EXPECT_EQ(world.decode(mixed, encoding), text);
        }
}

TEST(Times, ThatDoNotFitTheirKindAreRefused) {
    const std::string refused = "0012S: Out-of-range value in time type";
    // The text must have the very form of its kind: no Z where the kind is local, two digits where
    // fraction(2) asks for them, and no zone on the end of an interval alone. A recurrence count
    // has no leading zero, and an interval can't be two durations.
    expect_encodings({{time_of(21), in_quotes("12:00:00Z"), "E" + refused + ";"},
                      {time_of(18), in_quotes("12:60"), "E" + refused + ". Minute = 60"},
                      {time_of(17), in_quotes("12-16"), "E" + refused + ". Hour = -16"},
                      {time_of(3), in_quotes("999"), "E" + refused + ". Year = 999"},
                      {time_of(24).fraction(2), in_quotes("10.5"), "E" + refused + ";"},
                      {time_of(35).time_parts(0, 17), in_quotes("10/12+01"), "E" + refused + ";"},
                      {time_of(0), in_quotes("R05/P1D"), "E" + refused + ";"},
                      {time_of(0), in_quotes("P1D/P1D"), "E" + refused + ";"},
                      {time_of(0), in_quotes(""), "E" + refused + ";"}});
    // The fields can hold more than a time allows: seven bits give century 100, and 03 E7 is 999,
    // counted from day 1 and so day 1000. D4 begins with 53, one past the last kind. A duration
    // can't be a lone fraction, nor weeks together with days, and FF in an extension is -1, which
    // neither a day count nor a recurrence may be.
    expect_decodings({{time_of(15), "F8", in_quotes("31")},
                      {time_of(1), "C8", "D" + refused + ". Century = 100"},
                      {time_of(3), "C0 02 27 10", "D" + refused + ". Year = 10000"},
                      {time_of(9), "00 03 E7", "D" + refused + ". Day = 1000"},
                      {time_of(24), "50 00 0A", "D" + refused + ";"},
                      {time_of(0), "D4", "D" + refused + ";"},
                      {time_of(37), "01", "D0356S"},
                      {time_of(37), "30 00 00", "D0356S"},
                      {time_of(37), "18 00 10", "D0356S"},
                      {time_of(37), "10 80 01 FF", "D0023E"},
                      {time_of(47), "80 01 FF", "D0062S"}});
}

TEST(Times, NeedAHandlerForTheirOwnKind) {
    const Type both = time_of(33).time_parts(7, 15), date = time_of(7), year = time_of(3);
    const auto link = [](ZeqGlobal* world) {
        // Kinds and handlers are matched by position, so 33 gets the date and time handler and 3
        // the one that refuses.
        const uint32_t kinds[] = {33, 3};
        PerTimeHandler* const handlers[] = {_zeq_ept_date_time, _zeq_ept_not_supported};
        zeqLink_EPerTime(world, 2, kinds, handlers);
    };
    // PerWorld would link kPerLinks, so a plain TestWorld is used to choose the handlers here.
    TestWorld world({both, date, year}, {.links = {zeqLinkPer, link}});
    world.use(ZEQ_PER_ALIGNED);
    // Linking serves the encoder only: kind 33 is encoded, but decoding the same octets finds no
    // handler. Kind 7 was not linked at all, and kind 3 fails with the same code.
    EXPECT_EQ(world.encode(both, in_quotes("2020-01-02T10")), "3C 02 A0");
    EXPECT_EQ(world.decode(both, "3C 02 A0").substr(0, 6), "D0002S");
    EXPECT_EQ(world.encode(date, in_quotes("2020-01-02")).substr(0, 6), "E0002S");
    EXPECT_EQ(world.encode(year, in_quotes("2020")).substr(0, 6), "E0002S");
}

}  // namespace
}  // namespace qorvun::test
