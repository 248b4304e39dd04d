/* The constraint checker: whether a value is one that its type allows.
 *
 * Once it is linked, every encoder runs it before it writes and every decoder after it has read, unless their
 * flags have NOCONSTRAIN; those of E-XER only for PDUs with ZEQ_EXER_CHECKED (qorvun/exer.h). A violation
 * ends such a call with ZEQ_CONSTRAINT_VIOLATED, and the message names the component at fault. Besides the
 * constraints that are written it checks what holds for every value of a type: the alphabets of
 * NumericString, PrintableString, IA5String and VisibleString, that an ENUMERATED is one of its enumerators,
 * that the contents of an OBJECT IDENTIFIER are whole.
 *
 * Extensible constraints count only under STRICT_CONSTRAINT_CHECKING, which decoders ignore. A value that no
 * object of an extensible set holds passes a decoder, and an encoder only under
 * ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT. Strings in linked segments, REALs of the mixed form, and
 * ObjectDescriptor, TeletexString, VideotexString, GraphicString, GeneralString, UTCTime and GeneralizedTime
 * held as texts are not checked; EMBEDDED PDV and CHARACTER STRING are not entered.
 *
 * Nor is an open type that holds an encoding, even with a decoded value beside it. So under DONT_FREE_ENCODED
 * a decoding succeeds though such a value violates its constraints: give it to zeqCheckConstraints yourself.
 * The same holds for one that came before its selector, if a decode hook gave it a value that refers to its
 * input.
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

/* Without it a PATTERN ends the call with ZEQ_PATTERN_NOT_LINKED. A match takes time in proportion to the
 * length of the text; at worst also to the least count of a repetition, as in (a*)#1000. */
ZEQ_API void zeqLinkPatternConstraint(ZeqGlobal *world);

/* Without it no REAL satisfies a single value or a range. The REAL link function of every rule calls it. */
ZEQ_API void zeqLinkConstraintReal(ZeqGlobal *world);

/* ---- what a compiler makes of three kinds of constraints (qorvun/table.h): arrays of uint32_t ----
 *
 * An alphabet tree is a binary search tree in preorder: an entry, its left subtree, its right one. An entry
 * is a control word and its characters. Bits 30 and 31 of that word say which: 0 one character, 1 the lowest
 * and the highest of a range, 2 a list, 3 none. A list has its ascending characters and one more word, and
 * bits 26 to 28 count the words of its entry. Bit 25 says that there is a left subtree. The low 16 bits are
 * the words from this control word to that of the right subtree; 0: there is none. A tree without indexes,
 * which is enough for the checker, begins with a word of all ones. In a tree with indexes, a word before each
 * control word counts the characters below that entry instead.
 *
 * A pattern program is the count of its nodes, and then the nodes, of which the first is the start. A node is
 * transitions, and a 0. A transition is one of these numbers, the index of the node that it leads to (all
 * ones: a match, if the text ends there), and what is named:
 *
 *   1  takes a character; then its code
 *   2  takes one of a range; then the lowest and the highest
 *   3  takes any character
 *   4  a word boundary
 *   5  a repetition, first in its node, which leads to its body; then the node behind it, and the least and
 *      the most rounds (all ones: any number)
 *   6  the end of such a body, which leads to the node of the repetition
 *   7  takes nothing
 *
 * A property setting (X.680 38.2) is a word that names a form, with what holds for it; one for a date-time or
 * an interval is followed by those for the date and the time in it. A word with a bit that is marked (n) is
 * followed by that number of digits, which belongs to the same setting.
 *
 *   0x01  any form
 *   0x02  date       0x40 year, 0x100 month, 0x200 day, 0x400 week, 0x800 century;
 *                    0x1000 Basic, 0x2000 Proleptic, 0x4000 Negative, 0x8000 Large (n)
 *   0x04  time       0x80 hours, 0x100 minutes, 0x200 seconds, 0x40 fraction (n); 0x400 local, 0x800 UTC,
 *                    0x1000 with a difference; midnight is 0x4000 the start, 0x8000 the end of a day
 *   0x08  date-time
 *   0x10  interval   0x40 start, 0x80 end, 0x100 duration; points are 0x200 dates, 0x400 times, 0x800 both
 *   0x20  recurring  the same; 0x1000 recurrences (n, 0 for unlimited ones) */

#ifdef __cplusplus
}
#endif

#endif
