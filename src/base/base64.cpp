/*
 * Encodes and decodes base64 with the block functions of OpenSSL, sizing the buffers beforehand
 * and trimming the results.
 */
#include "base/base64.h"

#include <openssl/evp.h>

#include "base/sstring.h"

std::string EncodeBase64(std::string_view bytes) {
  // Four characters for each three bytes begun, and one for the zero that EVP_EncodeBlock appends:
  // 4 bytes need 6 / 3 * 4 + 1 = 9.
  std::string encoded((bytes.size() + 2) / 3 * 4 + 1, '\0');
  const int size =
      EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()),
                      reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
  encoded.resize(static_cast<size_t>(size));
  return encoded;
}

std::string DecodeBase64(std::string_view text) {
  text = TrimTrailingWhitespace(TrimLeadingWhitespace(text));
  const size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
  std::string bytes(text.size() / 4 * 3, '\0');
  const int size = text.size() % 4 != 0 ? -1
                                        : EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                                                          reinterpret_cast<const unsigned char*>(text.data()),
                                                          static_cast<int>(text.size()));
  // EVP_DecodeBlock counts padding as bytes: for "QQ==" it returns 3, and 3 - 2 leaves the one
  // real byte.
  bytes.resize(size < 0 ? 0 : static_cast<size_t>(size) - padding);
  return bytes;
}
