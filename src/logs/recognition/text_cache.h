#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "engine/items/text_hash.h"

// Results by text, for what log lines repeat: user agents, hosts. A full cache starts afresh, so it
// never grows with the log.
template <class T>
class TextCache {
 public:
  explicit TextCache(size_t limit) : limit(limit) {}

  const T* Find(std::string_view text) const {
    auto found = results.find(text);
    return found == results.end() ? nullptr : &found->second;
  }

  // The kept result lives until the next Insert.
  const T& Insert(std::string_view text, T result) {
    if (results.size() >= limit) results.clear();
    return results.insert_or_assign(std::string(text), std::move(result)).first->second;
  }

 private:
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return HashText(text); }
  };

  size_t limit;
  std::unordered_map<std::string, T, Hash, std::equal_to<>> results;
};
