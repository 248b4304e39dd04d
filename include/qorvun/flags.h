/* Encoding rules, flag words and operation numbers of the API. */
#ifndef QORVUN_FLAGS_H
#define QORVUN_FLAGS_H

/* zeqSetEncodingRules */
enum EncodingRules {
    ZEQ_BER = 0,
    ZEQ_PER_ALIGNED = 1,
    ZEQ_PER_UNALIGNED = 2,
    ZEQ_DER = 3,
    ZEQ_ECN = 4, /* always refused */
    ZEQ_XER = 5,
    ZEQ_CXER = 6,
    ZEQ_CER = 7,
    ZEQ_EXER = 8,
    ZEQ_OER = 9,
    ZEQ_COER = 10,
    ZEQ_JSON = 11,
    ZEQ_CPER = 12,
    ZEQ_CUPER = 13
};

/* zeqSetEncodingFlags, zeqSetDecodingFlags: one numbering for both words. */
#define IGNORE_PDU_TAG 0x1u  /* decode a PDU whatever its outermost tag is */
#define DEBUGPDU 0x2u        /* trace the call, print each message when it is raised */
#define BUFFER_PROVIDED 0x4u /* the caller provides the output buffer; set by zeqEncode and zeqDecode */
#define RESTRAIN 0x8u        /* limit the memory of a decoded value to the decoding length */
#define DEFINITE 0x10u       /* BER: definite lengths */
#define INDEFINITE 0x20u     /* BER: indefinite lengths */
#define DETERMINE_ENC_LENGTH 0x40u
#define FRONT_ALIGN 0x80u /* place the encoding at the start of the caller's buffer */
#define BACK_ALIGN 0x100u /* place the encoding at the end of the caller's buffer */
#define NOTRAPPING 0x200u /* always the inverse of TRAPPING */
#define ZEQ_RELAXED 0x400u
#define NOCONSTRAIN 0x800u /* no constraint checking */
#define OBJECT_HANDLE 0x1000u
#define AUTOMATIC_ENCDEC 0x2000u /* encode and decode open types */
#define PRINT_ERRORS 0x4000u     /* print each message when it is raised, without tracing */
#define TRAPPING 0x20000u        /* turn memory faults into return code 14 */
#define DONT_FREE_ENCODED 0x40000u
#define DONT_DO_ENCODED 0x80000u
#define DONT_DO_DECODED 0x100000u
#define SMART_POINTER 0x200000u
#define IGNORE_DEFER_DECODING 0x400000u
#define STRICT_CONSTRAINT_CHECKING 0x800000u
#define ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT 0x1000000u
#define COMPACT_XER_ENCODING 0x2000000u
#define _XML_DECLARATION 0x4000000u /* the application has written it: XML encoders write none */
#define STRICT_PER_ENCODING_OF_DEFAULT_VALUES 0x8000000u
#define ZEQ_CHECK_STORED_XML 0x10000000u /* open types that hold no well-formed XML are written as octets */
#define OLD_STRICT_ENCODING_DECODING_RULES 0x20000000u
#define STRICT_ENCODING_DECODING_RULES 0x20008000u
#define COMPRESS 0x40000000u

/* zeqSetPresetDecFlags */
#define PRESET_ADVANCE_INPUT 0x1u   /* move the input record past the decoded octets */
#define PRESET_TYPES_BY_INDEX 0x2u  /* PDU numbers index the types directly */
#define PRESET_OPEN_TYPE_FIELD 0x4u /* fill the user field of open types */

/* zeqSetDebugFlags: what encode and decode calls print */
#define ZEQ_DEBUG_DECODER_TRACE 0x1u
#define ZEQ_DEBUG_ENCODER_TRACE 0x2u
#define ZEQ_DEBUG_DECODER_OUTPUT 0x4u /* the decoded value */
#define ZEQ_DEBUG_DECODER_INPUT 0x8u
#define ZEQ_DEBUG_ENCODER_OUTPUT 0x10u
#define ZEQ_DEBUG_ENCODER_INPUT 0x20u /* the value to encode */
#define ZEQ_DEBUG_ERRORS 0x40u
#define ZEQ_DEBUG_OFFSETS 0x80u /* hex dumps with offsets and characters */

/* zeqSetJsonFlags */
#define JSON_ENC_ABSENT_COMPONENTS 0x1u
#define JSON_ENC_DEFAULT_VALUES 0x2u
#define JSON_USE_UNICODE_ESCAPE_SEQUENCE 0x4u
#define JSON_COMPACT_ENCODING 0x8u

/* zeqCallerIsDecoder */
enum RunningOperation {
    ZEQ_ENCODING = 0,
    ZEQ_DECODING = 1,
    ZEQ_CHECKING = 2,
    ZEQ_COMPARING = 3,
    ZEQ_COPYING = 4
};

#endif
