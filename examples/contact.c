#include "contact.h"

#include <stddef.h>

enum { CONTACT, NAME, AGE, TYPE_COUNT };

static const uint16_t pdus[] = {CONTACT};

/* For each type the count of its tags, then the tags. */
static const uint16_t tags[] = {1, 16, 1, 12, 1, 2};

static const Slot slots[] = {{0}, {"name"}, {"age"}};

static const FieldRecord fields[] = {
    {.offset = offsetof(Contact, name), .type = NAME, .presence = -1, .name = 1, .flags = 0x02},
    {.offset = offsetof(Contact, age), .type = AGE, .presence = 0, .name = 2, .flags = 0x03 /* OPTIONAL */},
};

static const TypeRecord types[TYPE_COUNT] = {
    [CONTACT] =
        {
            .kind = 12, /* SEQUENCE */
            .name = "Contact",
            .tags = 0,
            .valueSize = sizeof(Contact),
            .fieldWidth = sizeof(uint8_t),
            .first = 0,
            .count = 2,
        },
    [NAME] =
        {
            .kind = 24,    /* text that ends with NUL */
            .flags = 0x21, /* behind a pointer; no name of its own */
            .tags = 2,
            .universalTag = 12,
        },
    [AGE] =
        {
            .kind = 0, /* INTEGER */
            .flags = 0x20,
            .tags = 4,
            .valueSize = sizeof(int32_t),
            .fieldWidth = sizeof(int32_t),
        },
};

/* zeqinit calls this once, to link the encoding rules that the application was built with. */
static void link_rules(ZeqGlobal *world) {
    zeqLinkBer(world);
}

ControlTable contactTable = {
    .initRoutine = link_rules,
    .layoutVersion = 15,
    .flags = 0x0001, /* with names */
    .tagLookup = -1,
    .pduMap = pdus,
    .pduCount = 1,
    .types = types,
    .typeCount = TYPE_COUNT,
    .fields = fields,
    .slots = slots,
    .tagTable = tags,
};
