// Inputs that follow from a number alone. libFuzzer's own depend on addresses, on the order of files in a
// folder and on what the code under test has done so far.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace qorvun::fuzz {

// The first numbers give the seeds as they are, the others damage them in turn.
std::string damaged_input(std::span<const std::string> seeds, uint64_t number);

}  // namespace qorvun::fuzz
