/*
 * Converts text between character sets with iconv, and turns text of uncertain encoding into
 * UTF-8. The conversions share one Converter per thread, whose Open must succeed before Convert.
 * ToUTF8 skips the plain beginning, then walks on with TakeCharacter and converts from CP1252
 * those bytes that are no valid UTF-8.
 */
#include "base/charsets.h"

#include <iconv.h>

#include <cerrno>
#include <cstdint>
#include <cstring>

#include "base/errors.h"
#include "base/system_facts.h"

namespace {

// Opening a converter costs more than most conversions, and a run converts every line the same way: each thread keeps
// its last one.
class Converter {
 public:
  ~Converter() { Close(); }

  void Open(const sstring& from, const sstring& to) {
    if (IsOpen() && from == fromCharset && to == toCharset) {
      iconv(handle, nullptr, nullptr, nullptr, nullptr);  // forgets what an earlier text left behind
      return;
    }
    Close();
    // With "//IGNORE" iconv leaves out what the target set lacks. Where the suffix is not
    // accepted, the plain name is tried.
    handle = iconv_open((to + "//IGNORE").c_str(), from.c_str());
    if (!IsOpen()) handle = iconv_open(to.c_str(), from.c_str());
    if (!IsOpen()) {
      throw PlainError("Error creating converter to convert from charset '" + from + "' to charset '" + to +
                       "': " + SystemErrorText(errno));
    }
    // Noted after success. If opening fails, the handle stays closed and the next call tries
    // again, whatever the names are.
    fromCharset = from;
    toCharset = to;
  }

  std::string Convert(std::string_view text) {
    // A first guess: 100 bytes get 100 + 25 + 16 = 141. It is doubled below when it does not
    // suffice.
    std::string result(text.size() + text.size() / 4 + 16, '\0');
    char* in = const_cast<char*>(text.data());
    size_t inLeft = text.size();
    size_t length = 0;
    // iconv stops after characters that it left out, at those it refuses, and when the output is full.
    while (inLeft > 0) {
      // Computed anew in each round, because resize may have moved the buffer.
      char* out = result.data() + length;
      size_t outLeft = result.size() - length;
      size_t inBefore = inLeft;
      bool complete = iconv(handle, &in, &inLeft, &out, &outLeft) != static_cast<size_t>(-1);
      int error = errno;
      length = out - result.data();
      // EINVAL means that the text ends within a character; the incomplete rest is dropped.
      if (complete || error == EINVAL) break;
      if (error == E2BIG) {
        // iconv has advanced `in` and `inLeft` past what it converted, so the next round goes on
        // there. If it got nowhere for another reason, one byte is skipped, which also makes sure
        // that the loop ends.
        result.resize(2 * result.size());
      } else if (inLeft == inBefore) {
        in++;
        inLeft--;
      }
    }
    result.resize(length);
    return result;
  }

 private:
  bool IsOpen() const { return handle != closed; }
  void Close() {
    if (IsOpen()) iconv_close(handle);
    handle = closed;
  }

  // iconv_open reports failure with this value and not with a null pointer.
  inline static const iconv_t closed = reinterpret_cast<iconv_t>(-1);
  iconv_t handle = closed;
  sstring fromCharset;
  sstring toCharset;
};

std::string Convert(std::string_view text, const sstring& from, const sstring& to) {
  static thread_local Converter converter;
  converter.Open(from, to);
  return converter.Convert(text);
}

}  // namespace

sstring ConvertCharset(std::string_view text, const sstring& from, const sstring& to) {
  return Convert(text, from, to);
}

std::u16string ConvertUTF8ToUCS2(std::string_view text) {
  // Naming the byte order keeps iconv from putting a byte order mark in front. The cast below
  // relies on a little-endian machine.
  std::string bytes = Convert(text, "UTF-8", "UTF-16LE");
  return {reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2};
}

std::string ConvertUCS2ToUTF8(std::u16string_view text) {
  return Convert({reinterpret_cast<const char*>(text.data()), 2 * text.size()}, "UTF-16LE", "UTF-8");
}

// Cuts the first character off the text, which must not be empty. What is no valid UTF-8 loses one
// byte and yields U+FFFD.
std::string_view TakeCharacter(std::string_view& text) {
  auto take = [&](size_t length) {
    std::string_view character = text.substr(0, length);
    text.remove_prefix(length);
    return character;
  };
  const unsigned char first = text[0];
  if (first < 0x80) return take(1);
  const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  // Keeps the payload of the first byte: for C3 A9 the mask is 0x1F and leaves 3, then 3 << 6 |
  // 0x29 gives 0xE9.
  uint32_t code = first & (0xFF >> (length + 1));
  bool isValid = first >= 0xC2 && first <= 0xF4 && text.size() >= length;
  for (size_t i = 1; isValid && i < length; i++) {
    isValid = (text[i] & 0xC0) == 0x80;
    code = code << 6 | (text[i] & 0x3F);
  }
  // The smallest code that needs this length. E0 80 80 would give 0, which is below 0x800, and is
  // refused as overlong.
  const uint32_t smallest = length == 4 ? 0x10000 : length == 3 ? 0x800 : 0x80;
  if (isValid && code >= smallest && code <= 0x10FFFF && (code < 0xD800 || code > 0xDFFF)) return take(length);
  // One byte goes, not the whole length, since a valid character may begin at the next one. The
  // literal lies outside the text, by which ToUTF8 recognises this case.
  take(1);
  return "\uFFFD";
}

// How many letters the text begins with that are the same in all character sets: of most texts all, so they are looked
// at by eight.
static size_t CountPlainLetters(std::string_view text) {
  // The top bit of each of the eight bytes, which ASCII leaves clear.
  constexpr uint64_t foreignBits = 0x8080'8080'8080'8080;
  size_t count = 0;
  for (uint64_t letters; count + sizeof letters <= text.size(); count += sizeof letters) {
    memcpy(&letters, text.data() + count, sizeof letters);
    // The loop below finds the exact place within these eight.
    if (letters & foreignBits) break;
  }
  while (count < text.size() && static_cast<unsigned char>(text[count]) < 0x80) count++;
  return count;
}

// The result points into `text` when nothing had to be changed, otherwise into `buffer`, so both
// must outlive it.
std::string_view ToUTF8(std::string_view text, std::string& buffer) {
  std::string_view rest = text.substr(CountPlainLetters(text));
  if (rest.empty()) return text;
  bool isChanged = false;
  buffer.assign(text.data(), rest.data());
  while (!rest.empty()) {
    const std::string_view byte = rest.substr(0, 1);
    const std::string_view character = TakeCharacter(rest);
    // Compares addresses and not contents, so that a genuine U+FFFD in the text is kept as it is.
    const bool isForeign = character.data() != byte.data();
    isChanged = isChanged || isForeign;
    // A lone byte E9 becomes C3 A9 here.
    buffer += isForeign ? ConvertCharset(byte, "CP1252", "UTF-8") : character;
  }
  return isChanged ? buffer : text;
}
