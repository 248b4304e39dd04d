/* Showing values and encodings to people, and converting octets to and from the texts that people type. What
 * prints does so through zeqPrint. Texts and octets that a call allocates are released with zeqFreeMemory. */
#ifndef QORVUN_PRESENT_H
#define QORVUN_PRESENT_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- values ----------------------------------------------------------------------------------- */

/* What zeqPrintPDU prints, as a text that ends with NUL. A record without an address gets memory, or only the
 * length when that is 1 on entry; the length counts the NUL. The caller's buffer keeps its length, and what
 * fits of a longer text: ZEQ_BUFFER_TOO_SMALL. */
ZEQ_API int zeqPrintPDUToBuffer(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output);

/* The room that this text needs, its NUL included; 0 when the value can't be printed. */
ZEQ_API uint64_t zeqDeterminePDUBufferLength(ZeqGlobal *world, int pdunum, void *value);

/* The older form of zeqPrintPDU; the world may be NULL. */
ZEQ_API int printPDU(ZeqGlobal *world, int pdunum, void *value, ControlTable *table);

/* ---- encodings -------------------------------------------------------------------------------- */

/* With offsets and characters under ZEQ_DEBUG_OFFSETS. */
ZEQ_API void zeqPrintHex(ZeqGlobal *world, const unsigned char *octets, long length);

/* As they are, or with `pretty` indented by their nesting. */
ZEQ_API void zeqPrintXML(ZeqGlobal *world, const char *text, long length, char pretty);
ZEQ_API void zeqPrintJSON(ZeqGlobal *world, const char *text, long length, char pretty);

/* An `output` with an address and a length is the caller's buffer (ZEQ_BUFFER_TOO_SMALL); any other gets
 * memory. No NUL ends a text: its length is that of `output`. ZEQ_BAD_INPUT for a bad text, with its position
 * in the world's message. */
enum { ZEQ_FORMAT_BINARY = 1, ZEQ_FORMAT_HEX = 2, ZEQ_FORMAT_BASE64 = 4 };
ZEQ_API int zeqConvertData(ZeqGlobal *world, DataBuffer *input, unsigned from, DataBuffer *output,
                           unsigned to);

/* ---- OCTET STRINGs that hold characters, digits, addresses or time stamps ---------------------
 * With `*octets` or `*text` NULL the result gets memory. Anything else is written to without a look at its
 * size, and needs the room stated. A NUL ends every text that is written. What can't be converted gives
 * ZEQ_BAD_INPUT. No characters or digits give no octets, and no memory. */

/* `length` octets; `length` + 1 characters, with '?' for each octet that can't be printed. */
ZEQ_API int zeqConvertASCIIToOctet(ZeqGlobal *world, const char *text, unsigned length,
                                   unsigned char **octets, unsigned *octetsLength);
ZEQ_API int zeqConvertOctetToASCII(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                   char **text);

/* Two digits in an octet; TBCD has the first one in the low half, and also takes * # a b c. (`length` + 1) /
 * 2 octets; 2 * `length` + 1 characters. */
ZEQ_API int zeqConvertBCDStringToOctet(ZeqGlobal *world, const char *digits, unsigned length,
                                       unsigned char **octets, unsigned *octetsLength);
ZEQ_API int zeqConvertOctetToBCDString(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                       char **text);
ZEQ_API int zeqConvertTBCDStringToOctet(ZeqGlobal *world, const char *digits, unsigned length,
                                        unsigned char **octets, unsigned *octetsLength);
ZEQ_API int zeqConvertOctetToTBCDString(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                        char **text);

/* IPv6 takes 16 octets and 46 characters. Dotted numbers take an octet each, and 4 * `length` characters but
 * at least 16. */
ZEQ_API int zeqConvertIPAddressToOctet(ZeqGlobal *world, const char *text, unsigned length,
                                       unsigned char **octets, unsigned *octetsLength);
ZEQ_API int zeqConvertOctetToIPAddress(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                       char **text);

/* A local time with its difference from UTC: 9 octets; 20 characters, in the style that the world read last.
 * ZEQ_BAD_TIME for what is none. */
ZEQ_API int zeqConvertTimeStampToOctet(ZeqGlobal *world, const char *text, unsigned length,
                                       unsigned char **octets);
ZEQ_API int zeqConvertOctetToTimeStamp(ZeqGlobal *world, const unsigned char *octets, char **text);

/* ---- display functions ------------------------------------------------------------------------
 * Generated code names them for types that print in a way of their own. They get the text that the printer
 * has for an OCTET STRING, such as '4142'H, and print what it stands for. */

ZEQ_API void zeqPrintOctetAsASCII(ZeqGlobal *world, char *text);
ZEQ_API void zeqPrintOctetAsBCDString(ZeqGlobal *world, char *text);
ZEQ_API void zeqPrintOctetAsTBCDString(ZeqGlobal *world, char *text);
ZEQ_API void zeqPrintOctetAsIPAddress(ZeqGlobal *world, char *text);
ZEQ_API void zeqPrintOctetAsTimeStamp(ZeqGlobal *world, char *text);

/* ---- for the application's own display functions ---------------------------------------------- */

/* A new text that shows the value; NULL for one that has none, and without memory. */
ZEQ_API char *GetDisplayValueOfSimpleType(ZeqGlobal *world, TypeRecord *type, void *value);
ZEQ_API char *GetDisplayValueOfFloatType(ZeqGlobal *world, TypeRecord *type, void *value);

ZEQ_API void zeqPrintReal(ZeqGlobal *world, TypeRecord *type, void *value);

/* A decimal REAL text in NR3 form, for which `output` has 80 octets. */
ZEQ_API int zeq_print_NR3(char *output, const char *text, int length, int traceForm);

/* Printing routines for functions that show values of a type their own way:
 *   int indent(ZeqGlobal *world, int adjust)                begins a line, `adjust` levels further left
 *   int64_t zeq_get_int(const void *number, unsigned width)
 *   int zeq_check_bit(const void *map, unsigned bit, unsigned width)
 *   int count_elements(const void *firstNode)
 *   void int_to_array(uint8_t *octets, const void *number, unsigned width)
 *   void print_as_hex(ZeqGlobal *world, const char *prefix, const uint8_t *octets, uint64_t length,
 *                     const char *suffix)
 *   void print_objid(ZeqGlobal *world, const void *arcs, uint16_t count, unsigned arcWidth)
 *   void print_gentime(ZeqGlobal *world, const TimeStruct *time)
 *   void print_utctime(ZeqGlobal *world, const TimeStruct *time) */
ZEQ_API extern void *zeqprint_redifined[9];

/* For memory managers: writes the message of the row, and leaves through the world's jump target if it has
 * one. */
ZEQ_API void zeqCnvtError(ZeqGlobal *world, uint32_t row, void *argument);

#ifdef __cplusplus
}
#endif

#endif
