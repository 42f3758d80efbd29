/*
 * Hands out short-lived texts by moving an offset through large blocks that belong to the context.
 * A full block is set aside, not freed, so earlier pointers hold until Reset, which frees those
 * blocks and starts the current one again from 0. Numbers bypass the pool and share one buffer of
 * the context.
 */
#include "foundation/temp_strings.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "foundation/run_context.h"

namespace {

constexpr size_t defaultBlockSize = 1'000'000;
constexpr size_t suspiciousBlockCount = 100;

template <class Number>
const char* NumberToText(RunContext& ctx, Number n) {
  *std::to_chars(ctx.numberBuffer, ctx.numberBuffer + sizeof(ctx.numberBuffer) - 1, n).ptr = '\0';
  return ctx.numberBuffer;
}

}  // namespace

char* TempStringPool::Take(RunContext& ctx, size_t n) {
  // Rounds up to a multiple of 8: used = 13 gives 20 & ~7 = 16. At first current.size is 0, so the
  // first call makes a block.
  size_t start = (used + 7) & ~size_t{7};
  if (start + n + 1 > current.size) {
    // A text larger than the default gets a block of its own size; the rest of the old block is
    // given up.
    AddBlock(ctx, std::max(n + 1, defaultBlockSize));
    start = 0;
  }
  used = start + n + 1;
  return current.data.get() + start;
}

void TempStringPool::AddBlock(RunContext& ctx, size_t size) {
  if (current.data) retired.push_back(std::move(current));
  current = {std::unique_ptr<char[]>(new char[size]), size};
  used = 0;
  if (retired.size() > suspiciousBlockCount)
    *ctx.debugStream << "#### WARNING: PROBABLE MEMORY LEAK; WE NOW HAVE " << retired.size() << " TEMP STRING POOLS"
                     << std::endl;
}

void TempStringPool::Reset() {
  // The current block stays allocated and its bytes are handed out anew, so pointers taken before
  // must not be used.
  retired.clear();
  used = 0;
}

char* TempString(RunContext& ctx, size_t n) {
  return ctx.tempStrings.Take(ctx, n);
}

const char* CopyToTempString(RunContext& ctx, std::string_view text) {
  char* copy = TempString(ctx, text.size());
  if (!text.empty()) memcpy(copy, text.data(), text.size());
  copy[text.size()] = '\0';
  return copy;
}

void ResetTempStringPools(RunContext& ctx) {
  ctx.tempStrings.Reset();
}

const char* ReplaceAll(RunContext& ctx, const char* text, const char* from, const char* to) {
  return CopyToTempString(ctx, ReplaceAll(std::string_view(text), from, to));
}

const char* LongToString(RunContext& ctx, long n) {
  return NumberToText(ctx, n);
}
const char* UInt64ToString(RunContext& ctx, uint64_t n) {
  return NumberToText(ctx, n);
}
const char* UIntToString(RunContext& ctx, unsigned n) {
  return NumberToText(ctx, n);
}
const char* LongToString64(RunContext& ctx, long n) {
  return NumberToText(ctx, n);
}

bool IsAllDigits(std::string_view text) {
  // An empty text passes too.
  return text.find_first_not_of("0123456789") == text.npos;
}

const char* OpenFileName(RunContext& ctx, FILE* file) {
  auto entry = ctx.openFileNames.find(file);
  return entry == ctx.openFileNames.end() ? "(unknown file)" : entry->second.c_str();
}
