/* What the tool-kit's compiler writes for an ASN.1 module: a C record for each type, numbers for the PDUs,
 * and the control table, from which the library learns how the values lie in memory. This is the module of
 * X.690 Annex A:
 *
 *   PersonnelRecord ::= [APPLICATION 0] IMPLICIT SET {
 *       name          Name,
 *       title         [0] VisibleString,
 *       number        EmployeeNumber,
 *       dateOfHire    [1] Date,
 *       nameOfSpouse  [2] Name,
 *       children      [3] IMPLICIT SEQUENCE OF ChildInformation DEFAULT {} }
 *
 *   ChildInformation ::= SET { name Name, dateOfBirth [0] Date }
 *
 *   Name ::= [APPLICATION 1] IMPLICIT SEQUENCE {
 *       givenName VisibleString, initial VisibleString, familyName VisibleString }
 *
 *   EmployeeNumber ::= [APPLICATION 2] IMPLICIT INTEGER
 *
 *   Date ::= [APPLICATION 3] IMPLICIT VisibleString -- YYYYMMDD
 */
#ifndef PERSONNEL_H
#define PERSONNEL_H

#include <qorvun.h>

enum { PERSONNEL_RECORD_PDU = 1, NAME_PDU = 2 };

typedef struct Name {
    char *givenName;
    char *initial;
    char *familyName;
} Name;

typedef struct ChildInformation {
    Name name;
    char *dateOfBirth;
} ChildInformation;

typedef struct Children {
    uint32_t count;
    ChildInformation *value;
} Children;

typedef struct PersonnelRecord {
    uint8_t present;
#define CHILDREN_PRESENT 0x80
    Name name;
    char *title;
    int32_t number;
    char *dateOfHire;
    Name nameOfSpouse;
    Children children;
} PersonnelRecord;

extern ControlTable personnelTable;

#endif
