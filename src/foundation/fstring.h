#pragma once

#include <cstddef>
#include <deque>
#include <string_view>
#include <vector>

#include "foundation/sstring.h"

// A growable text buffer for text that is built piece by piece: pages, .cfg text, script output.
class fstring {
 public:
  fstring() = default;
  ~fstring();
  fstring(const fstring&) = delete;
  fstring& operator=(const fstring&) = delete;

  void Init(RunContext& ctx, const char* s);
  void Reserve(size_t n);
  void Append(std::string_view s);
  void Append(char c) {
    if (c == '\0') return;
    if (length + 1 >= capacity) Reserve(length + 1);
    data[length++] = c;
  }
  void AppendFrom(const char* s, size_t offset) { Append(std::string_view(s + offset)); }
  // Appends at most n bytes from s + offset; stops at a NUL.
  void AppendN(const char* s, size_t offset, size_t n);
  void set(std::string_view s);
  void SetFrom(const char* s, size_t offset) { set(std::string_view(s + offset)); }
  void SetN(const char* s, size_t offset, size_t n);
  void ReplaceAll(RunContext& ctx, const char* from, const char* to);
  void Clear() { length = 0; }
  // Shortens the text to its first n bytes.
  void Truncate(size_t n) { length = n < length ? n : length; }

  size_t size() const { return length; }
  bool empty() const { return length == 0; }
  std::string_view view() const { return {data, length}; }
  // The text with a terminating NUL, valid until the next change.
  const char* c_str();

 private:
  friend class FstringPool;
  friend int ReleasePooledFstring(fstring* text);

  RunContext* context = nullptr;
  char* data = nullptr;
  size_t capacity = 0;
  size_t length = 0;  // below capacity, so that a terminator always fits
};

// The fstrings of one context. They are handed out, given back and reused, never deleted alone.
class FstringPool {
 public:
  fstring* Get(RunContext& ctx, const char* s);
  void Release(fstring* text);

 private:
  std::deque<fstring> all;
  std::vector<fstring*> released;  // the last one released is the next one handed out
};

fstring* GetPooledFstring(RunContext& ctx, const char* s = "");
int ReleasePooledFstring(fstring* text);

// An fstring of the pool that goes back at the end of its scope.
class ScopedFstring {
 public:
  explicit ScopedFstring(RunContext& ctx, const char* s = "") : text(GetPooledFstring(ctx, s)) {}
  ~ScopedFstring() { ReleasePooledFstring(text); }
  ScopedFstring(const ScopedFstring&) = delete;
  ScopedFstring& operator=(const ScopedFstring&) = delete;
  fstring* operator->() const { return text; }
  fstring& operator*() const { return *text; }

 private:
  fstring* text;
};
