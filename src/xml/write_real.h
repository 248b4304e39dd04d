// REAL values as XML text (X.680 12.9 and 21.6), in the forms that encoding instructions choose from.
#pragma once

#include "model/value.h"
#include "xml/xml_out.h"

namespace qorvun {

enum class RealForm : uint8_t {
    Normal,    // 1.5E0, <PLUS-INFINITY/>
    TextOnly,  // the same where no element can stand: special values are refused
    Modified,  // 1.5, INF: under MODIFIED-ENCODINGS
    Decimal,   // never an exponent, a special value or minus zero: under DECIMAL
    Canonical  // as Normal, and a stored text is always composed anew
};

// The text reads back as the same number. All return whether it is an element, such as <PLUS-INFINITY/>.
bool write_real(XmlOut& out, double value, RealForm form);
bool write_real(XmlOut& out, float value, RealForm form);

// A decimal text as values hold it. One without an exponent stays as it is.
bool write_real_text(XmlOut& out, std::string_view text, RealForm form);

// A value that has been followed, in any stored form.
bool write_real(XmlOut& out, const ValueRef& value, RealForm form);

}  // namespace qorvun
