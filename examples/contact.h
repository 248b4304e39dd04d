/* Contact ::= SEQUENCE { name UTF8String, age INTEGER OPTIONAL }
 *
 * What the tool-kit's compiler writes for an application: records for its values, numbers for its PDUs,
 * and a control table, from which the library learns how the values lie in memory. */
#ifndef CONTACT_H
#define CONTACT_H

#include <qorvun.h>

#define CONTACT_PDU 1

typedef struct Contact {
    uint8_t present;
#define CONTACT_AGE 0x80
    char *name;
    int32_t age;
} Contact;

extern ControlTable contactTable;

#endif
