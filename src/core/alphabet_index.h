// Index tables from characters to their position in a permitted alphabet, kept in the control table for the
// PER codec.
#pragma once

#include "qorvun/records.h"

namespace qorvun {

// Fills the tables that no world has filled yet.
void build_alphabet_indexes(const ControlTable& table);

}  // namespace qorvun
