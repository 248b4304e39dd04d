/* libqorvun: encoding, decoding and handling values of ASN.1 types. */
#ifndef QORVUN_H
#define QORVUN_H

#include "qorvun/api.h"
#include "qorvun/constraints.h"
#include "qorvun/exer.h"
#include "qorvun/flags.h"
#include "qorvun/json.h"
#include "qorvun/link.h"
#include "qorvun/name_index.h"
#include "qorvun/oer.h"
#include "qorvun/per.h"
#include "qorvun/present.h"
#include "qorvun/records.h"
#include "qorvun/sax.h"
#include "qorvun/test_driver.h"
#include "qorvun/user_encoding.h"
#include "qorvun/values.h"
#include "qorvun/variables.h"
#include "qorvun/xer.h"
#include "qorvun/xml.h"

#endif
