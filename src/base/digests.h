#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/sstring.h"

// The MD5 digest of the bytes as 32 lower-case hexadecimal digits: tells texts and files apart, protects nothing.
sstring ComputeMD5HexOfString(std::string_view bytes);
// The same for several beginnings of the bytes, in one pass. The lengths must ascend.
std::vector<sstring> ComputeMD5HexOfBeginnings(std::string_view bytes, const std::vector<size_t>& lengths);

// The SHA-256 digest of bytes that come in pieces.
class Sha256 {
 public:
  Sha256();
  void Add(std::string_view bytes);
  // As lower-case hexadecimal digits. Nothing can be added afterwards.
  std::string Finish();

 private:
  std::shared_ptr<void> state;
};

// Bytes that nobody can guess.
std::string MakeRandomBytes(size_t n);

// What is stored of a password: a salted hash that is slow to compute.
sstring HashPassword(std::string_view password);
// Also knows the MD5 digests that older installations stored.
bool IsPasswordOfHash(std::string_view password, std::string_view hash);

// What only those who have the key can compute from the text, in hexadecimal digits. It tells nothing about the key.
std::string SignWithKey(std::string_view key, std::string_view text);
// In a time that does not tell how much of them is equal.
bool EqualInConstantTime(std::string_view a, std::string_view b);
