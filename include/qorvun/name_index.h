/* Generated search tables from a name to a 16-bit index.
 *
 * Names are NUL-terminated and compared octet by octet; a NULL name is the empty one. The index 0xFFFF means
 * that a name is not listed.
 */
#ifndef QORVUN_NAME_INDEX_H
#define QORVUN_NAME_INDEX_H

#include <stdint.h>

enum NameIndexMethod { NAME_INDEX_ONE = 0, NAME_INDEX_SORTED = 1, NAME_INDEX_HASH = 2 };

typedef struct NameIndex {
    uint16_t method;   /* any but these three finds nothing */
    const void *table; /* a NameIndexEntry, NameIndexList or NameIndexHash, by the method */
} NameIndex;

typedef struct NameIndexEntry {
    const char *name;
    uint16_t index;
} NameIndexEntry;

typedef struct NameIndexList {
    uint16_t count;
    const NameIndexEntry *entries; /* ascending as by strcmp */
} NameIndexList;

typedef struct NameIndexHashEntry {
    const char *name;
    uint16_t next; /* of the chain, in the same array; 0xFFFF ends it */
    uint16_t index;
} NameIndexHashEntry;

/* A name's hash begins as the seed plus its length; each octet makes it (2 * hash) ^ octet, in 32 bits. */
typedef struct NameIndexHash {
    const NameIndexHashEntry *entries; /* the first of every bucket, then the rest of the chains */
    uint32_t seed;
    uint16_t bucketCount;
} NameIndexHash;

#define NAMESPACES_EXCEPT 0x1u /* the list names what is excluded, not what is admitted */

/* The FROM or EXCEPT list of an ANY-ELEMENT or ANY-ATTRIBUTES instruction. Its names are URIs; the empty one
 * stands for the absent namespace. */
typedef struct NamespaceRestriction {
    uint32_t flags;
    NameIndex list;
} NamespaceRestriction;

#endif
