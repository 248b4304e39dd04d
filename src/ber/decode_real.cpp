// REAL: binary, decimal and special values (X.690 8.5) into a number or a text.
#include "ber/decoder.h"
#include "codec/real_sink.h"
#include "core/process_wide.h"
#include "qorvun/variables.h"
#include "values/real/binary_real.h"
#include "values/real/decimal_real.h"

namespace qorvun::ber {

// The first octet chooses the form, and the tests depend on their order: binary, special values, a
// lone zero octet, then the decimal forms 1 to 3. Empty contents are the number 0.
void Decoder::decode_real(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (!process_wide(zeqBerDecRealFp)) fail(world_, Row::RealNotLinked);
    if (contents.empty()) return store_real(world_, slot, 0);
    const unsigned first = contents[0];
    const Octets rest = contents.subspan(1);
    if (first & 0x80) {
        const BinaryReal real = read_binary_real(contents, world_.mode.relaxed);
        if (real.fault != Row::NoMessage) return report(world_, real.fault, real.argument);
        return store_real(world_, slot, real.value());
    }
    if (first >= 0x40 && first <= 0x43) {
        if (!rest.empty()) return report(world_, Row::ValueMisencoded);
        return store_special(world_, slot, static_cast<RealSpecial>(first));
    }
    // A zero octet alone counts as 0 in relaxed mode only.
    if (first == 0 && rest.empty()) {
        if (!world_.mode.relaxed) return report(world_, Row::RealTooLarge);
        return store_real(world_, slot, 0);
    }
    // Whatever no earlier test has taken ends here, such as 0x44, or 0 with octets behind it.
    if (first < 1 || first > 3) return report(world_, Row::ReservedReal, first);
    if (rest.empty()) return report(world_, Row::MantissaDigitsExpected);

    const bool wantsNumber = slot.type.kind() == Kind::Real;
    double number = 0;
    RealProblems problems;
    // A text goes through the same parser for its problems, with a null pointer in place of the
    // number. Of several problems the last one found is reported.
    zeq_decimalReal(as_text(rest), static_cast<NrForm>(first), wantsNumber ? &number : nullptr, problems);
    if (const auto found = problems.found(); !found.empty())
        return report(world_, found.back().row, found.back().argument);
    if (wantsNumber)
        store_real(world_, slot, number);
    else
        store_real_text(world_, slot, as_text(rest));
}

}  // namespace qorvun::ber
