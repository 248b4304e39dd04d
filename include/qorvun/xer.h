/* The XML Encoding Rules and their canonical form (X.693): what generated code links.
 *
 * Both need a control table with names. In the bitmap of zeqPrivateSetMoreFlags, ZEQ_CXER needs
 * ZEQ_BUILT_FOR_CXER, and decoding with the PDU number 0 needs ZEQ_BUILT_FOR_XER_ROOT_NAMES.
 * COMPACT_XER_ENCODING, _XML_DECLARATION, zeqSetXmlDTD and zeqSetXmlStylesheet shape an XER document. */
#ifndef QORVUN_XER_H
#define QORVUN_XER_H

#include "qorvun/xml.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A handler codes the values of some kinds. Generated code only passes its address on; its argument is
 * the library's own. */
typedef struct XerDecodeFrame XerDecodeFrame;
typedef struct XerValueFrame XerValueFrame;
typedef void XerDecodeHandler(XerDecodeFrame *frame);
typedef void XerEncodeHandler(XerValueFrame *frame);

/* Link the decoder and the encoder: handlers[i] serves kinds[i]. A value of a kind without a handler
 * ends a call with ZEQ_NOT_SUPPORTED. */
ZEQ_API void zeqLinkDXer(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                         XerDecodeHandler *const *handlers);
ZEQ_API void zeqLinkEXer(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                         XerEncodeHandler *const *handlers);

/* Links the texts of REAL values. */
ZEQ_API void zeqLinkXerReal(ZeqGlobal *world);

/* What zeqDecode and zeqEncode call under ZEQ_XER and ZEQ_CXER. */
ZEQ_API int zeqXerDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);
ZEQ_API int zeqXerEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);

/* 1 when the root element of a PDU bears the name of a built-in type. */
ZEQ_API int _zeq_dx_is_basic_type(ZeqGlobal *world, int pdunum);

/* How the message about a document that is not canonical ends. */
ZEQ_API extern const char *const _cxer_diag_msgs[25];

/* ---- handlers, with the kinds they are for ------------------------------------------------ */

ZEQ_API XerDecodeHandler _zeq_dx_int;           /* 0, 55 */
ZEQ_API XerDecodeHandler _zeq_dx_huge_int;      /* 62 */
ZEQ_API XerDecodeHandler _zeq_dx_enum;          /* 6, 58 */
ZEQ_API XerDecodeHandler _zeq_dx_bool;          /* 8 */
ZEQ_API XerDecodeHandler _zeq_dx_null;          /* 5 */
ZEQ_API XerDecodeHandler _zeq_dx_real;          /* 7 */
ZEQ_API XerDecodeHandler _zeq_dx_char_real;     /* 59 */
ZEQ_API XerDecodeHandler _zeq_dx_mixed_real;    /* 60 */
ZEQ_API XerDecodeHandler _zeq_dx_unbnd_bit;     /* 1 to 4, 20, 21 */
ZEQ_API XerDecodeHandler _zeq_dx_fixed_octet;   /* 68 */
ZEQ_API XerDecodeHandler _zeq_dx_pad_char;      /* 22 */
ZEQ_API XerDecodeHandler _zeq_dx_nlltrm_char;   /* 23, 24, 78 */
ZEQ_API XerDecodeHandler _zeq_dx_unbnd_char;    /* 25 */
ZEQ_API XerDecodeHandler _zeq_dx_4byte_char;    /* 53, 54 */
ZEQ_API XerDecodeHandler _zeq_dx_utc_time;      /* 29, 30 */
ZEQ_API XerDecodeHandler _zeq_dx_array_objid;   /* 26 */
ZEQ_API XerDecodeHandler _zeq_dx_link_objid;    /* 27 */
ZEQ_API XerDecodeHandler _zeq_dx_unbnd_objid;   /* 28 */
ZEQ_API XerDecodeHandler _zeq_dx_encoded_objid; /* 63, 74 */
ZEQ_API XerDecodeHandler _zeq_dx_seq;           /* 11, 12, 56, 57 */
ZEQ_API XerDecodeHandler _zeq_dx_choice;        /* 13 */
ZEQ_API XerDecodeHandler _zeq_dx_unbnd_seqof;   /* 14, 16, 17, 19 */
ZEQ_API XerDecodeHandler _zeq_dx_link_seqof;    /* 15, 18, 76, 77 */
ZEQ_API XerDecodeHandler _zeq_dx_dlink_seqof;   /* 47, 48 */
ZEQ_API XerDecodeHandler _zeq_dx_opentype;      /* 9, 10, 51, 64, 65 */
ZEQ_API XerDecodeHandler _zeq_dx_containing;    /* 75 */
ZEQ_API XerDecodeHandler _zeq_dx_not_supported; /* the same as none */

/* NULL values need none. */
ZEQ_API XerEncodeHandler _zeq_ex_int;           /* 0, 55 */
ZEQ_API XerEncodeHandler _zeq_ex_huge_int;      /* 62 */
ZEQ_API XerEncodeHandler _zeq_ex_enum;          /* 6, 58 */
ZEQ_API XerEncodeHandler _zeq_ex_bool;          /* 8 */
ZEQ_API XerEncodeHandler _zeq_ex_real;          /* 7 */
ZEQ_API XerEncodeHandler _zeq_ex_char_real;     /* 59 */
ZEQ_API XerEncodeHandler _zeq_ex_mixed_real;    /* 60 */
ZEQ_API XerEncodeHandler _zeq_ex_pad_bit;       /* 1, 2 */
ZEQ_API XerEncodeHandler _zeq_ex_unbnd_bit;     /* 3, 4 */
ZEQ_API XerEncodeHandler _zeq_ex_unbnd_octet;   /* 20, 21 */
ZEQ_API XerEncodeHandler _zeq_ex_fixed_octet;   /* 68 */
ZEQ_API XerEncodeHandler _zeq_ex_pad_char;      /* 22 */
ZEQ_API XerEncodeHandler _zeq_ex_unbnd_char;    /* 23, 25 */
ZEQ_API XerEncodeHandler _zeq_ex_nlltrm_char;   /* 24, 78 */
ZEQ_API XerEncodeHandler _zeq_ex_4byte_char;    /* 53, 54 */
ZEQ_API XerEncodeHandler _zeq_ex_utc_time;      /* 29, 30 */
ZEQ_API XerEncodeHandler _zeq_ex_unbnd_objid;   /* 26, 28 */
ZEQ_API XerEncodeHandler _zeq_ex_link_objid;    /* 27 */
ZEQ_API XerEncodeHandler _zeq_ex_encoded_objid; /* 63, 74 */
ZEQ_API XerEncodeHandler _zeq_ex_seq;           /* 11, 12, 56, 57 */
ZEQ_API XerEncodeHandler _zeq_ex_choice;        /* 13 */
ZEQ_API XerEncodeHandler _zeq_ex_unbnd_seqof;   /* 14, 16, 17, 19 */
ZEQ_API XerEncodeHandler _zeq_ex_link_seqof;    /* 15, 18, 76, 77 */
ZEQ_API XerEncodeHandler _zeq_ex_dlink_seqof;   /* 47, 48 */
ZEQ_API XerEncodeHandler _zeq_ex_unbnd_any;     /* 9, 10 */
ZEQ_API XerEncodeHandler _zeq_ex_opentype;      /* 51 */
ZEQ_API XerEncodeHandler _zeq_ex_defer;         /* 64, 65 */
ZEQ_API XerEncodeHandler _zeq_ex_containing;    /* 75 */
ZEQ_API XerEncodeHandler _zeq_ex_not_supported; /* the same as none */

#ifdef __cplusplus
}
#endif

#endif
