/* Parsing an XML document into a stream of events.
 *
 * The document is UTF-8, in one piece or in many. Namespaces are resolved, and entities that its DOCTYPE
 * declares are expanded; nothing outside the document is fetched, and nothing is validated. Memory grows with
 * the depth of the document, its DOCTYPE and its longest tag, comment or instruction, not with its length.
 *
 * A parse that succeeds doesn't prove the document well-formed. In particular, attribute values, comments and
 * instructions are handed over without a check of their UTF-8.
 */
#ifndef QORVUN_SAX_H
#define QORVUN_SAX_H

#include "qorvun/name_index.h"
#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* It lasts until the element's end has been reported. */
typedef struct SaxElement {
    const char *namespaceUri; /* NULL: none */
    const char *localName;
    const char *qualifiedName;
} SaxElement;

typedef struct SaxAttribute {
    const char *namespaceUri;
    const char *localName;
    const char *qualifiedName;
    const char *value; /* references are replaced; white space stays as it is written */
    uint32_t valueLength;
    struct SaxAttribute *next; /* the one that stands before it in the tag */
} SaxAttribute;

/* Any handler may be NULL, and handlers may change the table while the parse runs. One that returns anything
 * but 0 stops the parse. Texts are NUL-terminated and last for the call; an identifier that the document
 * doesn't give is NULL. */
typedef struct SaxHandlerTable {
    int (*reserved[4])(void *userData);
    /* `standalone` is 1 for yes, 2 for no, else 0. */
    int (*xmlDecl)(void *userData, const char *version, const char *encoding, int standalone);
    int (*startDoctypeDecl)(void *userData, const char *name, const char *systemId, const char *publicId,
                            int hasInternalSubset);
    int (*endDoctypeDecl)(void *userData, const char *name);
    int (*unparsedEntityDecl)(void *userData, const char *name, const char *systemId, const char *publicId,
                              const char *notation);
    int (*notationDecl)(void *userData, const char *name, const char *systemId, const char *publicId);
    /* Gets the last attribute of the tag, or NULL. */
    int (*startElement)(void *userData, const SaxElement *element, const SaxAttribute *attributes);
    int (*endElement)(void *userData, const SaxElement *element, const SaxAttribute *none);
    /* At most 2048 octets at a time, of whole characters. */
    int (*characters)(void *userData, const char *text, uint32_t length);
    /* The prefix of the default namespace is empty; its URI is NULL when it is taken away. */
    int (*startPrefixMapping)(void *userData, const char *prefix, const char *uri);
    int (*endPrefixMapping)(void *userData, const char *prefix);
    int (*processingInstruction)(void *userData, const char *target, const char *data, uint32_t length);
    int (*comment)(void *userData, const char *text, uint32_t length);
    int (*startCDATA)(void *userData);
    int (*endCDATA)(void *userData);
    int (*startEntity)(void *userData, const char *name);
    int (*endEntity)(void *userData, const char *name);
    /* A reference to an external entity. */
    int (*unexpEntityRef)(void *userData, const char *name, const char *systemId, const char *publicId);
} SaxHandlerTable;

/* What the functions of a stream learn of the parse. */
typedef struct ExdContext {
    ZeqGlobal *world;
    const void *rootInfo;   /* NULL */
    const void *namespaces; /* NULL */
    void *input;            /* the input buffer's value and length; the functions may change them */
    uint64_t inputLength;
} ExdContext;

/* A document in pieces. `open` gives the first one; `swap` gives the next when an octet is needed, after
 * which the one before is not looked at again. NULL is the end. `close` is called after a parse that was
 * neither stopped nor failed, with the number of octets that were read of the last piece. */
typedef struct ExdStreamTable {
    void *(*open)(ExdContext *context, uint32_t *length);
    void *(*swap)(ExdContext *context, uint32_t *length);
    uint64_t (*close)(ExdContext *context, uint32_t position);
} ExdStreamTable;

#define SAX_KEEP_DECLARATIONS 0x1u   /* those of namespaces are reported as attributes too */
#define SAX_NO_DOCTYPE 0x2u          /* refuse one */
#define SAX_NO_INSTRUCTIONS 0x4u     /* refuse processing instructions */
#define SAX_DOCTYPE_IS_BAD_TAG 0x8u  /* refuse one as a syntax error */
#define SAX_NO_BYTE_ORDER_MARK 0x10u /* refuse one */
#define SAX_EXTERNAL_ENTITIES 0x20u  /* accept and report them */
#define SAX_STORE_CONSUMED \
    0x40u                    /* input->length becomes what `close` returns, or the octets that were read */
#define SAX_MANY_ROOTS 0x80u /* go on behind the root element, to the end of the input */
/* During the parse, world->runtimeContext->saxPositionFunction tells the line and column of the next octet.
 * Afterwards it is NULL. Called then, through a copy that a handler has made of it, it tells where the parse
 * was stopped or failed, else 0 and 0. */
#define SAX_POSITIONS 0x100u
#define SAX_CHECK_INSTRUCTIONS 0x20000000u /* as if there were a handler for them */

/* Returns 0, or what a handler stopped the parse with. After an error zeqGetErrMsg tells what and where; its
 * code is jumped with to the world's `jumpTarget`, a jmp_buf, or returned when there is none or the parse
 * runs inside another call.
 *
 * Copies for the handlers lie on `stack` (zeqInitStackMem); after a stop or an error, call zeqFreeStack.
 * `rootRestriction` is NULL or the NamespaceRestriction that the root element must satisfy. `streams` is an
 * ExdStreamTable, or NULL when `input` is the whole document. Of the world's decoding flags, ZEQ_RELAXED
 * accepts any name of an encoding, and the strict rules want the root element that the DOCTYPE names. */
ZEQ_API int zeqSAXParse(ZeqGlobal *world, DataBuffer *input, void *userData, const SaxHandlerTable *handlers,
                        StackMemory *stack, const void *rootRestriction, const void *streams, uint32_t flags);

/* Gives in one piece the newest object of a stack: the `length` octets from `start` up to the current
 * position, which fill every block that they leave. An object that had to be moved is taken off the stack;
 * its copy lasts until the stack is popped below the block of `start`, or freed. NULL: no memory, or no such
 * object. */
ZEQ_API void *zeqConsolidate(ZeqGlobal *world, StackMemory *stack, void *start, uint64_t length);

#ifdef __cplusplus
}
#endif

#endif
