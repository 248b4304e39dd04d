/* The test driver sends a value through every linked encoding rule, and logs each step through zeqPrint:
 * print, check, encode, decode, print, copy and compare.
 *
 * Its settings belong to the process and outlive every call, so one thread at a time may use it. If the
 * world's userPointer isn't NULL, it must be the address of an int64_t, in which the driver counts its runs.
 */
#ifndef QORVUN_TEST_DRIVER_H
#define QORVUN_TEST_DRIVER_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- testing ----------------------------------------------------------------------------------
 * A negative PDU number tests that PDU under the rules in force alone. Rules that aren't linked are passed
 * over in silence, and a value that comes back different from E-XER is logged but is no failure. */

/* Returns the code of the last pass that failed. The world's rules and flags are put back. */
ZEQ_API int zeqTest(ZeqGlobal *world, int pdunum, void *value);

/* Decodes under the rules in force, moves `encoding` past what that took, and tests the value. The world
 * keeps TRAPPING. */
ZEQ_API int zeqTestEncoding(ZeqGlobal *world, int pdunum, DataBuffer *encoding);

/* The same, until the buffer is empty, a test fails, or one takes no octets. */
ZEQ_API int zeqTestConcatenatedEncodings(ZeqGlobal *world, int pdunum, DataBuffer *encodings);

/* The same for each of an array; returns the number of failures. */
ZEQ_API int zeqTestMultipleEncodings(ZeqGlobal *world, int pdunum, DataBuffer *encodings, int count);

typedef struct JsonTestRecord {
    int32_t pduNumber;
    int32_t flags;     /* for zeqSetFlags */
    int32_t jsonFlags; /* for zeqSetJsonFlags */
    DataBuffer encoding;
    uint32_t expectsFailure; /* a refused encoding is then no failure; one that is accepted gets a warning */
} JsonTestRecord;

/* Like zeqTestEncoding. The caller has chosen JSON and set the record's flags. */
ZEQ_API int zeqTestJerEncoding(ZeqGlobal *world, JsonTestRecord *test);

/* Sees to both itself, and puts the world's own back. Returns the number of failures; 1 without JSON. */
ZEQ_API int zeqTestMultipleJerEncodings(ZeqGlobal *world, JsonTestRecord *tests, int count);

/* ---- settings ---------------------------------------------------------------------------------
 * A keyword list is words between colons, in either case and as short as one likes: "per:uper:+buf".
 *
 *   BER IBER DER PER UPER CPER CUPER XER CXER CER EXER OER COER JSON   these rules, in this order
 *   TRACE PPDU COPY CC          the default steps: trace, print, copy and compare, check constraints
 *   BUF                         everything once more, in buffers of exactly the size that is needed
 *   COMPRESS                    only compressed; by default each rule runs both ways if it can
 *   ALT                         short headings
 *   ASN1CHOP:n, JSON_INDENT:n   where traces cut a value; blanks for each level
 *   n                           only the run with this number
 *
 * Most names of qorvun/flags.h are keywords too, and NO in front of one reverses it. The first word that is
 * no rule or number removes the default steps, unless it begins with '+'. Unknown words are passed over. */

/* Applies a list to the settings as they are; not 0 when it had a keyword other than a rule. */
ZEQ_API int zeqParseString(char *text);

/* Begins with the default steps, and rules in the list replace the earlier ones. 1 when it had another
 * keyword. Without effect once one of the next two has fixed the settings. */
ZEQ_API int zeqSetTestFlags(char *text);

/* Takes the lists from the arguments of main. A keyword other than a rule fixes the settings. */
ZEQ_API int zeqSetTestFlagsEx(int count, char **vector);

/* Takes the list in ZEQ_TEST_RULES, which fixes the settings. zeqTest calls this itself. */
ZEQ_API int zeqParseEnvironment(void);

/* The settings as a keyword list, in a text that lasts until the next call. */
ZEQ_API const char *zeqGetTestFlags(void);

/* Returns the bits of the steps. `*env` receives seven addresses of 32-bit words, which may be written to:
 * the list of rules (room for 31, ended by 255), the encoding, decoding and JSON flags, an unused word, the
 * width for ASN1CHOP, and one that, if not 0, ends each pass behind the encoding. */
ZEQ_API uint32_t zeqGetTestEnv(int *runNumber, int *rulesCount, void ***env);

/* ---- encodings as the log shows them ---------------------------------------------------------- */

/* From 1024 octets on, runs of equal ones are folded. */
ZEQ_API void zeqPrintEncodedMessage(ZeqGlobal *world, const uint8_t *octets, uint64_t length);

/* Control characters show as \x01. The content of an XML element is cut after 1024 octets. */
ZEQ_API void zeqPrintXmlEncodedMessage(ZeqGlobal *world, const char *text, uint64_t length);
ZEQ_API void zeqPrintJsonEncodedMessage(ZeqGlobal *world, const char *text, uint64_t length);

#ifdef __cplusplus
}
#endif

#endif
