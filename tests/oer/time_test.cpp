/*
 * Checks how times travel under OER, either as counted text or as binary fields chosen by the kind
 * number of the type. Text is parsed before it is encoded, so some spellings are mended and
 * impossible ones refused. Decoding is stricter, and refuses forms that the encoder would never
 * produce. Durations start with an octet of bits that tells which fields follow.
 */
#include "oer/cases.h"

namespace qorvun::test {
namespace {

std::string quoted(const std::string& text) {
    return '"' + text + '"';
}

// Builds the expected octets of a text behind a one-octet length, so the text may not exceed 127
// characters.
std::string counted(const std::string& text) {
    // The cast makes the size a character that can be put in front of the text; a plain number
    // would not compile here.
    const std::string octets = static_cast<char>(text.size()) + text;
    return to_hex(std::span(reinterpret_cast<const uint8_t*>(octets.data()), octets.size()));
}

Type time_of(unsigned kind) {
    return iso_time(14, kind).pointer();
}

const Type kDuration = time_of(37);

TEST(OerTime, UsefulTimesAreCanonicalFromEveryForm) {
    for (const Type& form : every_form(generalized_time(), is_segmented)) {
        expect_both_ways({{form, quoted("20240301123000.25Z"), counted("20240301123000.25Z")}});
        // 12:30 at +0530 is 07:00 in UTC, and ZEQ_COER also fills in the missing seconds.
        expect_encoded({{form, quoted("202403011230+0530"), counted("20240301070000Z"), ZEQ_COER}});
        if (form.spec().kind == Kind::CharsPointer) continue;  // which takes any text
        expect_decoded({{form, counted("20240301123000"), "0013S", ZEQ_COER},
                        {form, counted("20241301123000Z"), "0012S"}});
    }
    // Outside ZEQ_COER the opposite happens: zero seconds are dropped and the offset is kept.
    expect_encoded({
        {generalized_time(), quoted("20240301123000Z"), counted("202403011230Z")},
        {utc_time(), quoted("490301123000+0530"), counted("4903011230+0530")},
        {generalized_time(Store::Terminated).pointer(), quoted("20241301123000Z"), "0012S"},
    });
    // A fraction belongs to the last unit given, so 12.5 hours reads as 12:30:00.
    expect_decoded({
        {generalized_time(), counted("2024030112.5"), quoted("20240301123000")},
        {utc_time(), counted("2403011230"), "0037E"},
        {utc_time(), counted("2"), "0031S"},
        {generalized_time(), counted("20240301123000." + times(17, "1") + "Z"), "0037E"},
    });
}

TEST(OerTime, EachKindHasItsFields) {
    const Type dateTime = time_of(33);
    // Offsets are signed minutes in two octets, so -15 hours is -900, or FC 7C. A fraction is sent
    // as a counted integer whose number of digits comes from the type: 39 zeros and a 7 are just
    // 01 07. February 30 passes, as days are not checked against the month. In a duration, 13
    // marks days, seconds and a fraction, and P300DT1.050S ends with 3 digits and the value 50.
    expect_both_ways({
        {time_of(3), quoted("0099"), "01 63"},
        {time_of(4), quoted("-0012"), "01 F4"},
        {time_of(5), quoted("2024-03"), "02 07 E8 03"},
        {time_of(6), quoted("+12345-12"), "02 30 39 0C"},
        {time_of(7), quoted("2024-02-30"), "02 07 E8 02 1E"},
        {iso_time(31, 7).capacity(10), quoted("2024-03-01"), "02 07 E8 03 01"},
        {time_of(8), quoted("-2147483648-01-31"), "04 80 00 00 00 01 1F"},
        {time_of(15), quoted("24"), "18"},
        {time_of(16), quoted("12Z"), "0C"},
        {time_of(17), quoted("12-15"), "0C FC 7C"},
        {time_of(18), quoted("12:59"), "0C 3B"},
        {time_of(19), quoted("12:59Z"), "0C 3B"},
        {time_of(20), quoted("12:59+05:30"), "0C 3B 01 4A"},
        {time_of(21), quoted("23:59:60"), "17 3B 3C"},
        {time_of(22), quoted("12:00:00Z"), "0C 00 00"},
        {time_of(23), quoted("12:00:00-00:30"), "0C 00 00 FF E2"},
        {time_of(30).fraction(3), quoted("12:00:00.500"), "0C 00 00 02 01 F4"},
        {time_of(30).fraction(40), quoted("12:00:00." + times(39, "0") + "7"), "0C 00 00 01 07"},
        {time_of(31), quoted("12:00:00.0Z"), "0C 00 00 01 00"},
        {time_of(32).fraction(2), quoted("12:00:00.05+01"), "0C 00 00 01 05 00 3C"},
        {dateTime.time_parts(7, 22), quoted("2024-03-01T12:00:00Z"), "02 07 E8 03 01 0C 00 00"},
        {time_of(0).count(33 << 6 | 18 << 12 | 7 << 18), quoted("2024-03-01T12:00"), "02 07 E8 03 01 0C 00"},
        {dateTime.time_parts(13, 21), quoted("2024-W09-5T12:00:00"), counted("2024-W09-5T12:00:00")},
        {dateTime.time_parts(7, 24), quoted("2024-03-01T12.5"), counted("2024-03-01T12.5")},
        {time_of(9), quoted("2024-061"), counted("2024-061")},
        {time_of(0), quoted("R5/P1D"), counted("R5/P1D")},
        {kDuration, quoted("P1Y0M"), "C0 01 01 01 00"},
        {kDuration, quoted("PT0S"), "02 01 00"},
        {kDuration, quoted("P2W"), "20 01 02"},
        {kDuration, quoted("P300DT1.050S"), "13 02 01 2C 01 01 01 03 01 32"},
    });
}

TEST(OerTime, TextsThatAreMendedOrRefused) {
    // Leading zero years are dropped and a decimal comma becomes a point. A fraction must have
    // exactly the digits its type names, and offsets stop at 15 hours.
    expect_encoded({
        {kDuration, quoted("P0Y5M"), "40 01 05"},
        {kDuration, quoted("P1W2D"), "0012S"},
        {time_of(0), quoted("12:00:00,5"), counted("12:00:00.5")},
        {time_of(0), quoted("noon"), "0012S"},
        {time_of(3), quoted("-0012"), "0012S"},
        {time_of(4), quoted("+2147483648"), "0012S"},
        {time_of(4), quoted("+123"), "0012S"},
        {time_of(7), quoted("2024-13-01"), "0012S"},
        {time_of(21), quoted("12:00:00Z"), "0012S"},
        {time_of(17), quoted("12+15:01"), "0012S"},
        {time_of(17), quoted("12+71582789"), "0012S"},  // 44 minutes, in 32 bits
        {time_of(30).fraction(3), quoted("12:00:00.5"), "0012S"},
    });
    // 03 E8 is 1000, too large for three digits. Durations are refused when empty, when a fraction
    // has no seconds (01), when weeks meet days (30), or when leading years are zero. A year count
    // of 2^32 does not fit its field.
    expect_decoded({
        {time_of(3), "01 F4", "0012S"},
        {time_of(4), "05 00 00 00 00 01", "0037E"},
        {time_of(18), "0C 3C", "0012S"},
        {time_of(30).fraction(3), "0C 00 00 02 03 E8", "0037E"},
        {time_of(30), "0C 00 00 00", "0037E"},
        {time_of(0), counted("12:00:00,5"), "0330E"},
        {kDuration, "00", "0356S"},
        {kDuration, "01 01 01 01 01", "0356S"},
        {kDuration, "30 01 01 01 01", "0356S"},
        {kDuration, "C0 01 00 01 01", "0356S"},
        {kDuration, "80 00", "0037E"},
        {kDuration, "80 05 01 00 00 00 00", "0023E"},
        {kDuration, "03 01 01 01 15 01 01", "0023E"},
        {kDuration, "03 01 01 01 00 01 0A", "0037E"},
    });
}

}  // namespace
}  // namespace qorvun::test
