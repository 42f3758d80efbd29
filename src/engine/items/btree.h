#pragma once

#include <cstdint>
#include <map>

// A number for each of some numbers, in the order of their keys.
using BTree = std::map<uint32_t, uint32_t>;
