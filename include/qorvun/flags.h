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

/* ---- zeqSetEncodingFlags, zeqSetDecodingFlags: one numbering for both words ------------------- */

/* Open types are coded with the value around them: a decoder fills in the decoded value wherever the
 * component relation tells its type, and an encoder takes it from there. Without this flag both handle the
 * encoding alone. */
#define AUTOMATIC_ENCDEC 0x2000u
/* ... and a decoder keeps the encoding beside the value. Encoders prefer it, also under other rules, which would
 * misread it. The constraints of that value are then not checked (qorvun/constraints.h). */
#define DONT_FREE_ENCODED 0x40000u
/* As AUTOMATIC_ENCDEC, under BER and XER, for components whose decoding the module defers. COMPRESS implies
 * it. */
#define IGNORE_DEFER_DECODING 0x400000u

/* No constraint check. What would not fit its place is refused all the same. */
#define NOCONSTRAIN 0x800u
/* Not for decoders: extensible constraints admit only what this version of the module knows. */
#define STRICT_CONSTRAINT_CHECKING 0x800000u
/* An encoder takes an open type whose key is in no object of an extensible set. */
#define ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT 0x1000000u

/* A decoder forgives faults of the sender that leave the value clear, such as needless leading octets.
 * DER, CER, canonical PER and the strict flags switch this off. */
#define ZEQ_RELAXED 0x400u
/* It refuses more than it does by default, such as padding bits that aren't 0. The older flag is the
 * milder. */
#define STRICT_ENCODING_DECODING_RULES 0x20008000u
#define OLD_STRICT_ENCODING_DECODING_RULES 0x20000000u

/* A decoded value may take no more memory than zeqSetDecodingLength allows. */
#define RESTRAIN 0x8u
/* A bad address in a value gives ZEQ_MEMORY_FAULT and no crash, also in calls that functions make meanwhile.
 * For that the call takes over SIGSEGV and SIGBUS, which belong to the whole process. */
#define TRAPPING 0x20000u
#define NOTRAPPING 0x200u /* the setters keep it the inverse of TRAPPING */

#define DEBUGPDU 0x2u        /* trace the call, and print each message when it is raised */
#define PRINT_ERRORS 0x4000u /* the messages alone; under either flag BER goes on to find more of them */

#define COMPRESS 0x40000000u       /* encodings are compressed */
#define DETERMINE_ENC_LENGTH 0x40u /* an encoder gives the length and no octets */
#define FRONT_ALIGN 0x80u          /* the encoding lies at the start of the caller's buffer */
#define BACK_ALIGN 0x100u          /* ... at its end */
#define BUFFER_PROVIDED 0x4u       /* zeqEncode and zeqDecode set it themselves */

/* BER. Without either of the first two, the PDU's type decides on the form of lengths. */
#define DEFINITE 0x10u
#define INDEFINITE 0x20u
#define IGNORE_PDU_TAG 0x1u /* decode the PDU whatever the outermost tag is */

/* PER: a component that equals its DEFAULT is left out. */
#define STRICT_PER_ENCODING_OF_DEFAULT_VALUES 0x8000000u

/* XER and E-XER */
#define COMPACT_XER_ENCODING 0x2000000u  /* no line breaks and no indentation */
#define _XML_DECLARATION 0x4000000u      /* the application has written it: XML encoders write none */
#define ZEQ_CHECK_STORED_XML 0x10000000u /* digits for stored octets that are no XML: see xml.h */

/* zeqCpyValue and zeqCmpValue pass over one half of open types and contained values. */
#define DONT_DO_ENCODED 0x80000u
#define DONT_DO_DECODED 0x100000u

/* Of other memory managers. Under the first, a decoding flag, zeqFreePDU releases only the decoded values of
 * open types; the second has no effect. */
#define OBJECT_HANDLE 0x1000u
#define SMART_POINTER 0x200000u

/* ---- other flag words ------------------------------------------------------------------------- */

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
#define JSON_ENC_CONTAINING_OBJECT 0x10u /* a contained value as {"containing":value}, not as its octets */

/* zeqCallerIsDecoder */
enum RunningOperation {
    ZEQ_ENCODING = 0,
    ZEQ_DECODING = 1,
    ZEQ_CHECKING = 2,
    ZEQ_COMPARING = 3,
    ZEQ_COPYING = 4
};

#endif
