/*
 * Encrypts and decrypts single values, and signs texts, with one key from a file of the
 * installation. Each call reads that file through ReadKey, which has it made at the first need.
 * EncryptText lays out nonce, ciphertext and tag in one buffer and writes it as hexadecimal digits
 * behind the marker. DecryptText takes it apart in the same order and returns the text only if the
 * tag fits.
 */
#include "config/encrypted_values.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "base/digests.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/hexadecimal.h"
#include "base/system_facts.h"
#include "config/installation.h"

// An encrypted value: "KEA1", then in hexadecimal digits
//   nonce       12 bytes, random for every value
//   ciphertext  as long as the text, AES-256-GCM
//   tag         16 bytes, which tells whether anything was changed

namespace {

constexpr std::string_view marker = "KEA1";
constexpr int keyLength = 32;
// The default nonce length of GCM in OpenSSL, so no call has to set it. It is also part of the
// stored form: with another length, values stored earlier could not be read.
constexpr int nonceLength = 12;
constexpr int tagLength = 16;

using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)>;

unsigned char* Bytes(std::string& text) {
  return reinterpret_cast<unsigned char*>(text.data());
}

// Several processes may do this at once: the first key to get the name is everybody's.
void MakeKeyFile(const sstring& path) {
  std::string key(keyLength, '\0');
  // The key is written in full under another name and then linked to the real one, so nobody finds
  // half a key. The mode 0600 applies from the moment the file is created.
  sstring newPath = HiddenSiblingPath(path);
  int file = RAND_bytes(Bytes(key), keyLength) == 1
                 ? open(newPath.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)
                 : -1;
  bool made = file >= 0 && write(file, key.data(), key.size()) == keyLength && fsync(file) == 0;
  if (file >= 0) close(file);
  // link never replaces a file. EEXIST means that another process was first, which is as good:
  // ReadKey then reads that key. Replacing it would make values already encrypted with it
  // unreadable.
  made = made && (link(newPath.c_str(), path.c_str()) == 0 || errno == EEXIST);
  // Saved before unlink, which may change errno.
  int error = errno;
  unlink(newPath.c_str());
  if (!made) throw Error("$lang_messages.ERROR_WRITE_FILE", {path, SystemErrorText(error)});
}

std::string ReadKey() {
  sstring path = GetLogAnalysisInfoDirectory() + "EncryptionKey";
  if (!FileExists(path)) MakeKeyFile(path);
  std::string key = ReadWholeFile(path);
  // OpenSSL takes 32 bytes from the pointer whatever the string holds, so a file of another length
  // must not get that far.
  if (key.size() != keyLength) throw Error("$lang_messages.ERROR_ENCRYPTION_KEY", {path});
  return key;
}

// False when the text is no encrypted value.
bool ReadEncryptedForm(std::string_view text, std::string& value) {
  // The least that passes is 28 bytes, an encrypted empty text. This keeps the subtraction in
  // DecryptText from going below zero.
  return text.starts_with(marker) && FromHexadecimal(text.substr(marker.size()), value) &&
         value.size() >= nonceLength + tagLength;
}

}  // namespace

sstring EncryptText(std::string_view text) {
  std::string key = ReadKey();
  // With a text of 5 bytes the buffer has 33: the ciphertext starts at 12, the tag at 17.
  std::string value(nonceLength + text.size() + tagLength, '\0');
  unsigned char* nonce = Bytes(value);
  unsigned char* ciphertext = nonce + nonceLength;
  unsigned char* tag = ciphertext + text.size();
  CipherContext cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  int length = 0;
  // The order matters: the nonce is filled before the cipher takes it, and the tag exists only
  // after the final step. GCM needs a new nonce for every value under the same key.
  bool done = RAND_bytes(nonce, nonceLength) == 1 &&
              EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), nonce) == 1 &&
              EVP_EncryptUpdate(cipher.get(), ciphertext, &length, reinterpret_cast<const unsigned char*>(text.data()),
                                static_cast<int>(text.size())) == 1 &&
              EVP_EncryptFinal_ex(cipher.get(), ciphertext + length, &length) == 1 &&
              EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagLength, tag) == 1;
  if (!done) throw PlainError("Internal: Error encrypting a value");
  return std::string(marker) + ToHexadecimal(value);
}

sstring DecryptText(std::string_view encrypted) {
  std::string value;
  if (!ReadEncryptedForm(encrypted, value)) throw Error("$lang_messages.ERROR_DECRYPT_VALUE");
  std::string key = ReadKey();
  std::string text(value.size() - nonceLength - tagLength, '\0');
  unsigned char* ciphertext = Bytes(value) + nonceLength;
  CipherContext cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  int length = 0;
  // The final step compares the tag, so the tag is set before it. Until then the decrypted bytes
  // are unproven.
  bool done = EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(value)) == 1 &&
              EVP_DecryptUpdate(cipher.get(), Bytes(text), &length, ciphertext, static_cast<int>(text.size())) == 1 &&
              EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagLength, ciphertext + text.size()) == 1 &&
              EVP_DecryptFinal_ex(cipher.get(), Bytes(text) + length, &length) == 1;
  if (!done) throw Error("$lang_messages.ERROR_DECRYPT_VALUE");
  return text;
}

// Tests only the form and drops the decoded bytes, as DecryptText decodes them again. A text in
// that form whose tag does not fit raises an error and is not returned as it is.
sstring DecryptIfEncrypted(std::string_view text) {
  std::string ignored;
  return ReadEncryptedForm(text, ignored) ? DecryptText(text) : sstring(text);
}

std::string SignText(std::string_view text) {
  return SignWithKey(ReadKey(), text);
}
