/* What the XML encoding rules share: XER, canonical XER and E-XER (X.693). */
#ifndef QORVUN_XML_H
#define QORVUN_XML_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The declaration that the XML encoders write, and the only one that the XER decoder accepts. An
 * application may point it at another text, which must outlive the calls. */
ZEQ_API extern const char *_xml_decl_buf;

/* The names of the empty elements that stand for the control characters (X.680 12.15.5); NULL for
 * tab, line feed and carriage return, which stand for themselves. */
ZEQ_API extern const char *const _zeq_xmlcstr_ctrl[32];

/* ---- stored text ---------------------------------------------------------------------------
 *
 * A value may hold a piece of an encoding: in an open type, an ANY, a component whose decoding is
 * deferred, a relayed extension, and under CXER a string with a contents constraint. Its octets may
 * be anything, since they can come as digits or under other rules. The encoders of the text rules
 * copy them only so that they can't change the structure around them.
 *
 * XER, CXER and E-XER, whatever the flags:
 * - A stored document loses its byte order mark, declaration, DOCTYPE and stylesheet instruction.
 * - The rest must be balanced: tags have the form that XML gives them, each end tag names the element
 *   that the text opened last, no element, tag, comment, instruction or CDATA section stays open, and
 *   there is no declaration, such as a DOCTYPE with an internal subset. Text may stand beside
 *   elements. Anything else is 0037E; under E-XER an ANY-ELEMENT or a relayed element is 0256S.
 * - What stands without tags of its own around it (a relayed extension, an item of a list, under
 *   E-XER an UNTAGGED or deferred value) is one element, and has no text beside it. It is not
 *   relayed when the decoder would take it for a component or alternative that the type knows, nor
 *   by XER and CXER when their decoders could not read it: they know no attributes. Only an addition
 *   to a SEQUENCE or SET may be several elements under these two. Anything else is 0037E.
 * - A deferred component brings its own element under E-XER. One that was kept under XER has another
 *   and is 0037E. To pass it on, decode it under XER with IGNORE_DEFER_DECODING, and encode it under
 *   E-XER with AUTOMATIC_ENCDEC. The E-XER decoder keeps it under any flags; on the way back attributes
 *   of its element are 0037E, unless it is a simple value.
 * - With ZEQ_CHECK_STORED_XML an open type or ANY that is not balanced or has no element, or that
 *   zeqIsWellFormedXml refuses, is written as hexadecimal digits. XER asks that function about the
 *   whole text, without flags; E-XER about what would be copied, with ZEQ_XML_MARKUP. The flag does
 *   nothing under CXER, for a deferred component, nor under XER for a type whose octets stay in the
 *   input. Under E-XER an UNTAGGED value has no place for digits, which is 0037E.
 * - Under E-XER the octets are always digits in an attribute, in a LIST and in an open type with BASE64,
 *   and so is a text in a deferred value that has no element of its own.
 *
 * JSON: the text must be one value by RFC 8259, or one member where it is relayed into an object, and
 * is not relayed when the decoder would take it for a known member or alternative. Else 0364S.
 *
 * The application still answers for:
 * - the text being a value of the type that belongs there, and canonical under CXER;
 * - its characters, references, prefixes and repeated attributes. Control characters or an entity that
 *   nobody declares give a document that parsers refuse, though none with other elements;
 * - what its own encoding functions return, which is neither checked nor escaped.
 */

/* zeqIsWellFormedXml */
#define ZEQ_XML_MARKUP 0x1u         /* comments, instructions, CDATA, '>' in text, non-ASCII in tags */
#define ZEQ_XML_SINGLE_ELEMENT 0x2u /* nothing stands before or behind the element */

/* 1 when a text is empty or one element, in sequences of UTF-8 without control characters. A quick
 * look, not a parser, and no proof that the text is well-formed: tags are counted, but their names are
 * not compared, and attributes and references are not examined. */
ZEQ_API int zeqIsWellFormedXml(const char *text, uint64_t length, uint32_t flags);

/* Prints an XER or E-XER trace line. */
ZEQ_API int zeqPrintXerValue(ZeqGlobal *world, TraceRecord *record);

/* ---- conversions between XML and other encoding rules ------------------------------------ */

/* Chooses the XML rules of the conversions: ZEQ_XER, ZEQ_CXER or ZEQ_EXER; else ZEQ_UNKNOWN_RULES. */
ZEQ_API int zeqSetXMLEncodingRules(ZeqGlobal *world, uint32_t rules);

/* The rules that were chosen. Without a choice the first of E-XER, XER and CXER that the application
 * was built for becomes it; all ones when there is none. */
ZEQ_API uint32_t zeqGetXMLEncodingRules(ZeqGlobal *world);

/* Decode `input` and encode the value again, open types included; `rules` are those of the side that
 * is not XML. The buffers are as for zeqDecode and zeqEncode, whose codes come back;
 * ZEQ_UNKNOWN_RULES without XML rules. The world's rules and flags stay as they were, and
 * DONT_FREE_ENCODED is ignored.
 *
 * No piece of one rule's encoding is copied into the other's. An open type or ANY that stays encoded
 * is written as hexadecimal digits in XML (under E-XER with BASE64, as that), and goes back when it
 * came so; for BER, CER and DER its octets must be exactly one value. What has no such form ends the
 * conversion with 0037E: markup that was kept, a relayed extension, a component whose decoding stayed
 * deferred (see IGNORE_DEFER_DECODING), under E-XER an UNTAGGED open type or ANY that stayed encoded,
 * and under CXER anything stored. */
ZEQ_API int zeqXML2Binary(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                          DataBuffer *output);
ZEQ_API int zeqBinary2XML(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                          DataBuffer *output);

#ifdef __cplusplus
}
#endif

#endif
