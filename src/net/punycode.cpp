#include "net/punycode.h"

#include <algorithm>
#include <cstdint>

#include "base/charsets.h"

namespace {

constexpr uint32_t base = 36, least = 1, most = 26, skew = 38, damp = 700, firstBias = 72;

char ToDigit(uint32_t digit) {
  return static_cast<char>(digit < 26 ? 'a' + digit : '0' + digit - 26);
}

void AppendNumber(std::string& text, uint32_t number, uint32_t bias) {
  for (uint32_t k = base;; k += base) {
    const uint32_t threshold = k <= bias ? least : std::min(k - bias, most);
    if (number < threshold) break;
    text += ToDigit(threshold + (number - threshold) % (base - threshold));
    number = (number - threshold) / (base - threshold);
  }
  text += ToDigit(number);
}

uint32_t AdaptBias(uint32_t delta, uint32_t numCharacters, bool isFirst) {
  delta = isFirst ? delta / damp : delta / 2;
  delta += delta / numCharacters;
  uint32_t k = 0;
  for (; delta > (base - least) * most / 2; k += base) {
    delta /= base - least;
  }
  return k + (base - least + 1) * delta / (delta + skew);
}

std::string EncodeLabel(const std::string& label) {
  const std::u16string characters = ConvertUTF8ToUCS2(label);
  std::string encoded;
  for (const char16_t c : characters) {
    if (c < 0x80) encoded += static_cast<char>(c);
  }
  const uint32_t numPlain = static_cast<uint32_t>(encoded.size());
  if (numPlain == characters.size()) return label;
  if (numPlain > 0) encoded += '-';
  uint32_t done = numPlain, delta = 0, bias = firstBias;
  for (uint32_t next = 0x80; done < characters.size(); next++, delta++) {
    uint32_t lowest = UINT32_MAX;
    for (const uint32_t c : characters) {
      if (c >= next) lowest = std::min(lowest, c);
    }
    delta += (lowest - next) * (done + 1);
    next = lowest;
    for (const uint32_t c : characters) {
      if (c < next) delta++;
      if (c != next) continue;
      AppendNumber(encoded, delta, bias);
      bias = AdaptBias(delta, done + 1, done == numPlain);
      delta = 0;
      done++;
    }
  }
  return "xn--" + encoded;
}

}  // namespace

std::string ToNetworkName(const std::string& host) {
  std::string name;
  for (size_t begin = 0; begin <= host.size();) {
    const size_t end = std::min(host.find('.', begin), host.size());
    name += (begin == 0 ? "" : ".") + EncodeLabel(host.substr(begin, end - begin));
    begin = end + 1;
  }
  return name;
}
