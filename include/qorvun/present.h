/* Showing values and encodings to people, and converting octets to and from the texts that people type. What
 * prints does so through zeqPrint. Texts and octets that a call allocates are released with zeqFreeMemory. */
#ifndef QORVUN_PRESENT_H
#define QORVUN_PRESENT_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- values ---------------------------------------------------------------------------------- */

/* Prints a value, with or without a world. */
ZEQ_API int printPDU(ZeqGlobal *world, int pdunum, void *value, ControlTable *table);

/* Prints a value into a buffer. Without one, the library allocates it; a length of 1 without a buffer only
 * asks for the length. */
ZEQ_API int zeqPrintPDUToBuffer(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output);

/* Octets that a printed value needs, its NUL included; 0 when it can't be printed. */
ZEQ_API uint64_t zeqDeterminePDUBufferLength(ZeqGlobal *world, int pdunum, void *value);

/* New text that shows a simple value; NULL for structured ones. */
ZEQ_API char *GetDisplayValueOfSimpleType(ZeqGlobal *world, TypeRecord *type, void *value);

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

/* ---- encodings ------------------------------------------------------------------------------- */

/* Prints an encoding as a hex dump. */
ZEQ_API void zeqPrintHex(ZeqGlobal *world, const unsigned char *octets, long length);

/* Prints a JSON encoding, on request with its nesting indented. */
ZEQ_API void zeqPrintJSON(ZeqGlobal *world, const char *text, long length, char pretty);

/* Prints an XML encoding, on request with its nesting indented. */
ZEQ_API void zeqPrintXML(ZeqGlobal *world, const char *text, long length, char pretty);

/* Converts data between binary (1), hexadecimal text (2) and base64 text (4). An output record without a
 * buffer gets one. */
ZEQ_API int zeqConvertData(ZeqGlobal *world, DataBuffer *input, unsigned from, DataBuffer *output,
                           unsigned to);

/* Writes the message of a memory manager's error and leaves through the world's jump target. */
ZEQ_API void zeqCnvtError(ZeqGlobal *world, uint32_t row, void *argument);

/* ---- OCTET STRINGs that hold characters, digits, addresses or time stamps ----------------------
 * When `*octets` or `*text` is not NULL it must have room for the result; a NUL ends every text. */

/* Text to octets. */
ZEQ_API int zeqConvertASCIIToOctet(ZeqGlobal *world, const char *text, unsigned length,
                                   unsigned char **octets, unsigned *octetsLength);

/* Digits to BCD octets. */
ZEQ_API int zeqConvertBCDStringToOctet(ZeqGlobal *world, const char *digits, unsigned length,
                                       unsigned char **octets, unsigned *octetsLength);

/* IP address text to octets. */
ZEQ_API int zeqConvertIPAddressToOctet(ZeqGlobal *world, const char *text, unsigned length,
                                       unsigned char **octets, unsigned *octetsLength);

/* Octets to text. */
ZEQ_API int zeqConvertOctetToASCII(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                   char **text);

/* BCD octets to digits. */
ZEQ_API int zeqConvertOctetToBCDString(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                       char **text);

/* Octets to IP address text. */
ZEQ_API int zeqConvertOctetToIPAddress(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                       char **text);

/* TBCD octets to telephone digits. */
ZEQ_API int zeqConvertOctetToTBCDString(ZeqGlobal *world, const unsigned char *octets, unsigned length,
                                        char **text);

/* Nine octets to time-stamp text, in the style that was read last. */
ZEQ_API int zeqConvertOctetToTimeStamp(ZeqGlobal *world, const unsigned char *octets, char **text);

/* Telephone digits to TBCD octets. */
ZEQ_API int zeqConvertTBCDStringToOctet(ZeqGlobal *world, const char *digits, unsigned length,
                                        unsigned char **octets, unsigned *octetsLength);

/* Time-stamp text to nine octets. */
ZEQ_API int zeqConvertTimeStampToOctet(ZeqGlobal *world, const char *text, unsigned length,
                                       unsigned char **octets);

/* ---- display functions: they print what the text of an OCTET STRING, such as '4142'H, stands for ---- */

/* Shows an OCTET STRING as characters. */
ZEQ_API void zeqPrintOctetAsASCII(ZeqGlobal *world, char *text);

/* Shows an OCTET STRING as BCD digits. */
ZEQ_API void zeqPrintOctetAsBCDString(ZeqGlobal *world, char *text);

/* Shows an OCTET STRING as an IP address. */
ZEQ_API void zeqPrintOctetAsIPAddress(ZeqGlobal *world, char *text);

/* Shows an OCTET STRING as telephone digits. */
ZEQ_API void zeqPrintOctetAsTBCDString(ZeqGlobal *world, char *text);

/* Shows an OCTET STRING as a time stamp. */
ZEQ_API void zeqPrintOctetAsTimeStamp(ZeqGlobal *world, char *text);

/* ---- REAL ------------------------------------------------------------------------------------ */

/* New text that shows a REAL value; NULL when it has none. */
ZEQ_API char *GetDisplayValueOfFloatType(ZeqGlobal *world, TypeRecord *type, void *value);

/* Prints a REAL value. */
ZEQ_API void zeqPrintReal(ZeqGlobal *world, TypeRecord *type, void *value);

/* Decimal REAL text in NR3 form, for which `output` has 80 octets. */
ZEQ_API int zeq_print_NR3(char *output, const char *text, int length, int traceForm);

#ifdef __cplusplus
}
#endif

#endif
