#pragma once

#include <cstdint>

// What the value of a node can be.
enum class NodeType : uint8_t { None, String, Bool, Int, Uint64, Float, Table, Data, NodeReference };
constexpr bool IsNumber(NodeType type) {
  return type >= NodeType::Bool && type <= NodeType::Float;
}
