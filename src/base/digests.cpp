/*
 * Wraps OpenSSL for digests, password hashes, random bytes and signatures, with digests written as
 * hexadecimal digits. HashPassword joins a random salt and the result of Scrypt into one text;
 * IsPasswordOfHash takes that text apart and computes the hash again with the same salt. Its
 * comparisons end in EqualInConstantTime.
 */
#include "base/digests.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <memory>
#include <new>

#include "base/errors.h"
#include "base/hexadecimal.h"

namespace {

// "scrypt:<salt>:<hash>", both hexadecimal.
constexpr std::string_view scryptMark = "scrypt:";
constexpr size_t saltLength = 16;
constexpr size_t hashLength = 32;

std::string Scrypt(std::string_view password, std::string_view salt) {
  // These numbers are not part of the stored text, so changing cost, blockSize or parallel makes
  // existing hashes fail. scrypt needs about 128 * 16384 * 8 bytes, or 16 MiB, which the limit of
  // 64 MiB must cover.
  constexpr uint64_t cost = 16'384, blockSize = 8, parallel = 1, memoryLimit = 64 << 20;
  std::string hash(hashLength, '\0');
  const int isDone = EVP_PBE_scrypt(password.data(), password.size(),
                                    reinterpret_cast<const unsigned char*>(salt.data()), salt.size(), cost, blockSize,
                                    parallel, memoryLimit, reinterpret_cast<unsigned char*>(hash.data()), hash.size());
  if (isDone != 1) throw std::bad_alloc();  // a hash of zeros would fit other passwords, too
  return hash;
}

}  // namespace

sstring ComputeMD5HexOfString(std::string_view bytes) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  EVP_Digest(bytes.data(), bytes.size(), digest, &length, EVP_md5(), nullptr);
  return ToHexadecimal({reinterpret_cast<const char*>(digest), length});
}

std::vector<sstring> ComputeMD5HexOfBeginnings(std::string_view bytes, const std::vector<size_t>& lengths) {
  using Digest = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;
  Digest running(EVP_MD_CTX_new(), EVP_MD_CTX_free), ended(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  EVP_DigestInit_ex(running.get(), EVP_md5(), nullptr);
  std::vector<sstring> digests;
  size_t done = 0;
  for (size_t length : lengths) {
    // Lengths 3 and 5 feed three bytes and then two. A smaller length after a larger one would
    // wrap the unsigned difference, and none may exceed the bytes.
    EVP_DigestUpdate(running.get(), bytes.data() + done, length - done);
    done = length;
    // Finishing ends a context, so a copy is finished while the running one takes more bytes.
    EVP_MD_CTX_copy_ex(ended.get(), running.get());
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_DigestFinal_ex(ended.get(), digest, &size);
    digests.push_back(ToHexadecimal({reinterpret_cast<const char*>(digest), size}));
  }
  return digests;
}

// Copies of the object share this one context: what is added to one counts for the other.
Sha256::Sha256() : state(EVP_MD_CTX_new(), [](void* context) { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(context)); }) {
  EVP_DigestInit_ex(static_cast<EVP_MD_CTX*>(state.get()), EVP_sha256(), nullptr);
}

void Sha256::Add(std::string_view bytes) {
  EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(state.get()), bytes.data(), bytes.size());
}

std::string Sha256::Finish() {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  EVP_DigestFinal_ex(static_cast<EVP_MD_CTX*>(state.get()), digest, &length);
  return ToHexadecimal({reinterpret_cast<const char*>(digest), length});
}

std::string MakeRandomBytes(size_t n) {
  std::string bytes(n, '\0');
  if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(n)) != 1)
    throw PlainError("The system has no random numbers to give.");
  return bytes;
}

sstring HashPassword(std::string_view password) {
  // A new salt each time gives equal passwords different texts, of 7 + 32 + 1 + 64 = 104
  // characters.
  std::string salt = MakeRandomBytes(saltLength);
  return std::string(scryptMark) + ToHexadecimal(salt) + ":" + ToHexadecimal(Scrypt(password, salt));
}

bool IsPasswordOfHash(std::string_view password, std::string_view hash) {
  if (!hash.starts_with(scryptMark)) return EqualInConstantTime(ComputeMD5HexOfString(password), hash);
  hash.remove_prefix(scryptMark.size());
  std::string salt, expected;
  size_t divider = hash.find(':');
  // A missing divider, bad digits or a wrong length give false before the slow hash is computed.
  return divider != hash.npos && FromHexadecimal(hash.substr(0, divider), salt) &&
         FromHexadecimal(hash.substr(divider + 1), expected) && expected.size() == hashLength &&
         EqualInConstantTime(Scrypt(password, salt), expected);
}

std::string SignWithKey(std::string_view key, std::string_view text) {
  unsigned char signature[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), reinterpret_cast<const unsigned char*>(text.data()),
       text.size(), signature, &length);
  return ToHexadecimal({reinterpret_cast<const char*>(signature), length});
}

bool EqualInConstantTime(std::string_view a, std::string_view b) {
  // Unequal sizes return at once, so the time can tell the length but not the content.
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}
