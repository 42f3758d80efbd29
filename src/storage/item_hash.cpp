/*
 * Computes the 32-bit hashes of item texts. HashItem wraps the text in Bytes, which changes
 * letters to upper case on the way if asked, and hands it to one of four functions. They start
 * from 1, which is also the hash of an empty text, and rely on unsigned overflow.
 */
#include "storage/item_hash.h"

namespace {

constexpr char UpperCase(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

// The bytes of a text as the functions see them.
struct Bytes {
  std::string_view text;
  bool ignoreCase;

  size_t size() const { return text.size(); }
  // Without the cast, bytes above 127 would be negative where char is signed.
  uint32_t operator[](size_t i) const { return static_cast<uint8_t>(ignoreCase ? UpperCase(text[i]) : text[i]); }
};

// "AB" with step 1 gives (1 + 1) * 65 + 1 = 131, then (131 + 1) * 66 + 2 = 8714.
uint32_t MultSum(Bytes bytes, size_t step) {
  uint32_t hash = 1;
  uint32_t count = 0;
  for (size_t i = 0; i < bytes.size(); i += step) hash = (hash + 1) * bytes[i] + ++count;
  return hash;
}

uint32_t ShiftSum(Bytes bytes) {
  uint32_t hash = 1;
  uint32_t factor = 65536;
  for (size_t i = 0; i < bytes.size(); i++) {
    hash = (hash ^ (factor * bytes[i])) + static_cast<uint32_t>(i) + bytes[i];
    factor *= 2;
    // Sixteen doublings push the bit out; at 0 the xor would ignore all later bytes.
    if (factor == 0) factor = 1;
  }
  return hash;
}

uint32_t RandSum(Bytes bytes) {
  uint32_t hash = 1;
  // The order of the bytes does not count: "ab" and "ba" collide.
  for (size_t i = 0; i < bytes.size(); i++) hash += RandomWord(bytes[i]);
  return hash;
}

uint32_t RandSumShift(Bytes bytes) {
  const uint64_t largestFactor = uint64_t{1} << (bytes.ignoreCase ? 30 : 62);
  uint32_t hash = 1;
  uint64_t factor = 1;
  for (size_t i = 0; i < bytes.size(); i++) {
    hash += static_cast<uint32_t>((RandomWord(hash) + RandomWord(bytes[i])) * factor);
    factor *= 8;
    if (factor >= largestFactor) factor = 1;
  }
  return hash;
}

}  // namespace

uint32_t HashItem(ItemHashFunction function, std::string_view text, bool ignoreCase) {
  Bytes bytes = {text, ignoreCase};
  switch (function) {
    case ItemHashFunction::MultSumCI:
      return MultSum(bytes, 1);
    case ItemHashFunction::MultSumCI8:
      // Looks at 8 bytes at most: 20 characters give step 3 and 7 bytes.
      return MultSum(bytes, text.size() / 8 + 1);
    case ItemHashFunction::ShiftSum:
      return ShiftSum(bytes);
    case ItemHashFunction::RandSum:
      return RandSum(bytes);
    case ItemHashFunction::RandSumShift:
      return RandSumShift(bytes);
  }
  return 1;
}
