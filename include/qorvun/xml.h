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

/* zeqIsWellFormedXml */
#define ZEQ_XML_MARKUP 0x1u /* knows comments, instructions and CDATA sections; '>' may stand in text */
#define ZEQ_XML_SINGLE_ELEMENT 0x2u /* nothing stands before or behind the element */

/* 1 when a text can be copied into a document: it is empty, or one element whose tags nest, in UTF-8
 * without control characters. A quick look, not a parser: names, attributes and references are not
 * examined. */
ZEQ_API int zeqIsWellFormedXml(const char *text, uint64_t length, uint32_t flags);

/* Prints an XER or E-XER trace line. */
ZEQ_API int zeqPrintXerValue(ZeqGlobal *world, TraceRecord *record);

/* ---- conversions between XML and other encoding rules ------------------------------------ */

/* Chooses the XML rules of the conversions: ZEQ_XER, ZEQ_CXER or ZEQ_EXER; 22 for any other. */
ZEQ_API int zeqSetXMLEncodingRules(ZeqGlobal *world, uint32_t rules);

/* The rules that were chosen. Without a choice the first of E-XER, XER and CXER that the application
 * was built for becomes it; all ones when there is none. */
ZEQ_API uint32_t zeqGetXMLEncodingRules(ZeqGlobal *world);

/* Decode `input` and encode the value again, open types included; `rules` are those of the side that
 * is not XML. The buffers are as for zeqDecode and zeqEncode, whose codes come back; 22 without XML
 * rules. The world's rules and flags stay as they were. */
ZEQ_API int zeqXML2Binary(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                          DataBuffer *output);
ZEQ_API int zeqBinary2XML(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                          DataBuffer *output);

#ifdef __cplusplus
}
#endif

#endif
