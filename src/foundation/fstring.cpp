/*
 * Growable text buffers and the pool that lends them out. Growth goes through Reserve, which
 * leaves the capacity above the requested length, so that c_str can add its terminator. A pooled
 * buffer is filled by Get and goes back through Release to the context that Init recorded in it.
 */
#include "foundation/fstring.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "foundation/run_context.h"
#include "foundation/temp_strings.h"

fstring::~fstring() {
  free(data);
}

void fstring::Init(RunContext& ctx, const char* s) {
  context = &ctx;
  set(s);
}

void fstring::Reserve(size_t n) {
  if (n < capacity) return;
  size_t newCapacity = std::max<size_t>(2 * n, 32);
  void* larger = realloc(data, newCapacity);
  if (!larger) throw std::bad_alloc();
  data = static_cast<char*>(larger);
  capacity = newCapacity;
}

void fstring::Append(std::string_view s) {
  if (s.empty()) return;
  // The text may lie in this very buffer, which moves when it grows.
  bool ownText = s.data() >= data && s.data() < data + length;
  size_t offset = ownText ? s.data() - data : 0;
  Reserve(length + s.size());
  memcpy(data + length, ownText ? data + offset : s.data(), s.size());
  length += s.size();
}

void fstring::AppendN(const char* s, size_t offset, size_t n) {
  Append(std::string_view(s + offset, strnlen(s + offset, n)));
}

void fstring::set(std::string_view s) {
  Reserve(s.size());
  // The text may be part of this buffer. It is then shorter than the capacity, so Reserve has not
  // moved it, and memmove copes with the overlap.
  if (!s.empty()) memmove(data, s.data(), s.size());
  length = s.size();
}

void fstring::SetN(const char* s, size_t offset, size_t n) {
  set(std::string_view(s + offset, strnlen(s + offset, n)));
}

void fstring::ReplaceAll(RunContext& ctx, const char* from, const char* to) {
  set(::ReplaceAll(ctx, c_str(), from, to));
}

const char* fstring::c_str() {
  // Gives even an untouched fstring a buffer, so that the result is not null.
  Reserve(length);
  data[length] = '\0';
  return data;
}

fstring* FstringPool::Get(RunContext& ctx, const char* s) {
  fstring* text;
  if (released.empty()) {
    // A deque leaves its elements in place as it grows, so pointers handed out earlier stay good.
    text = &all.emplace_back();
  } else {
    text = released.back();
    released.pop_back();
  }
  text->Init(ctx, s);
  return text;
}

void FstringPool::Release(fstring* text) {
  // A page may have left megabytes behind; a small buffer is worth keeping.
  constexpr size_t largestKept = 4096;
  if (text->capacity > largestKept) {
    free(text->data);
    text->data = nullptr;
    text->capacity = 0;
  }
  text->length = 0;
  released.push_back(text);
}

fstring* GetPooledFstring(RunContext& ctx, const char* s) {
  return ctx.fstrings.Get(ctx, s);
}

int ReleasePooledFstring(fstring* text) {
  text->context->fstrings.Release(text);
  return 0;
}
