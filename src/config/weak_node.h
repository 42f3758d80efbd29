#pragma once

#include <cstdint>

class ConfigNode;

// Remembers a node of the same context without keeping it alive: for cached look-ups.
class WeakNode {
 public:
  WeakNode() = default;
  explicit WeakNode(ConfigNode* node);
  // Null when there was none, or when it has been deleted.
  ConfigNode* Get() const;

 private:
  ConfigNode* node = nullptr;
  uint32_t life = 0;
};
