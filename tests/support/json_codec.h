// The name under which cases that are kept outside of the project include it.
#include "support/json_table.h"
