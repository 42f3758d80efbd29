#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/sstring.h"

class RunContext;

// Texts that many helpers return as a plain const char*: nobody frees them one by one. They live
// until the owner of a long loop calls ResetTempStringPools, or as long as the context.
class TempStringPool {
 public:
  // Room for n characters and their terminator, at an address that is a multiple of 8.
  char* Take(RunContext& ctx, size_t n);
  void Reset();

 private:
  struct Block {
    std::unique_ptr<char[]> data;
    size_t size = 0;
  };
  void AddBlock(RunContext& ctx, size_t size);

  Block current;
  size_t used = 0;             // bytes taken from the current block
  std::vector<Block> retired;  // blocks that filled up, kept until the next reset
};

char* TempString(RunContext& ctx, size_t n);
const char* CopyToTempString(RunContext& ctx, std::string_view text);
void ResetTempStringPools(RunContext& ctx);

// `text` with every `from` replaced by `to`; replaced text is not examined again.
const char* ReplaceAll(RunContext& ctx, const char* text, const char* from, const char* to);

// Decimal text in the number buffer of the context: valid until the next conversion.
const char* LongToString(RunContext& ctx, long n);
const char* UInt64ToString(RunContext& ctx, uint64_t n);
const char* UIntToString(RunContext& ctx, unsigned n);
const char* LongToString64(RunContext& ctx, long n);

bool IsAllDigits(std::string_view text);
// The path under which the file was opened, or "(unknown file)".
const char* OpenFileName(RunContext& ctx, FILE* file);
