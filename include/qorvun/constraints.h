/* The constraint checker: whether a value is one that its type allows.
 *
 * Once it is linked, every encoder runs it before it writes and every decoder after it has read, unless their
 * flags have NOCONSTRAIN. A violation ends such a call with ZEQ_CONSTRAINT_VIOLATED, and the message names
 * the component at fault. Besides the constraints that are written it checks what holds for every value of a
 * type: the alphabets of NumericString, PrintableString, IA5String and VisibleString, that an ENUMERATED is
 * one of its enumerators, that the contents of an OBJECT IDENTIFIER are whole.
 *
 * Extensible constraints count only under STRICT_CONSTRAINT_CHECKING, which decoders ignore. A value that no
 * object of an extensible set holds passes a decoder, and an encoder only under
 * ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT. Strings in linked segments, REALs of the mixed form, and
 * ObjectDescriptor, TeletexString, VideotexString, GraphicString, GeneralString, UTCTime and GeneralizedTime
 * held as texts are not checked; EMBEDDED PDV and CHARACTER STRING are not entered.
 */
#ifndef QORVUN_CONSTRAINTS_H
#define QORVUN_CONSTRAINTS_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* An internal flag (zeqSetInternalFlags): zeqCheckConstraints leaves the path to the value at fault where
 * zeqGetErrMsg finds it. "5.3.2" is the second element of the third component of PDU 5. */
#define ZEQ_ERROR_PATH 0x10u

/* Checks a value of a PDU, numbered as for zeqEncode, under the encoding and the decoding flags together. It
 * needs no link, but enters the decoded values of open types only with the checker that is linked. The value
 * is not changed, nor, without ZEQ_ERROR_PATH, is the last message.
 *
 * Returns 0, also when the control table was generated without constraints, or tells the first fault: one of
 * the ZEQ_VIOLATED_ codes for its kind of constraint; ZEQ_BAD_PDU_NUMBER; ZEQ_NULL_POINTER;
 * ZEQ_LIMIT_EXCEEDED for a bad OBJECT IDENTIFIER; ZEQ_BAD_OID_IRI; ZEQ_PATTERN_NOT_LINKED; ZEQ_MEMORY_FAULT
 * under TRAPPING. For all else it is ZEQ_CONSTRAINT_VIOLATED: constraints on TIME, a pattern on one-octet
 * characters, a count beyond its array, lack of memory. */
ZEQ_API int zeqCheckConstraints(ZeqGlobal *world, int pdunum, void *value);

/* ---- for the init routine of generated code ----------------------------------------------
 *
 * Which checker the codecs run is kept in zeqConstrainFp, so the last link decides for the whole process. */

/* The full checker; the first of the two links the value comparer as well. */
ZEQ_API void zeqLinkConstraint(ZeqGlobal *world);
ZEQ_API void zeqLinkConstraintVelmarAware8(ZeqGlobal *world);

/* The same of a lighter one, which only calls the functions of user-defined constraints (CONSTRAINED BY):
 *
 *     int function(ZeqGlobal *world, void *value, void **handle);
 *
 * `value` is where the parent holds the value, or its pointer; `*handle` is the same address. Any result but
 * 0 is a violation, and stands in its message. */
ZEQ_API void zeqLinkUserConstraint(ZeqGlobal *world);
ZEQ_API void zeqLinkUserConstraintVelmarAware8(ZeqGlobal *world);

/* Without it a PATTERN ends the call with ZEQ_PATTERN_NOT_LINKED. */
ZEQ_API void zeqLinkPatternConstraint(ZeqGlobal *world);

/* Without it no REAL satisfies a single value or a range. The REAL link function of every rule calls it. */
ZEQ_API void zeqLinkConstraintReal(ZeqGlobal *world);

#ifdef __cplusplus
}
#endif

#endif
