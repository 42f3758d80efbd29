#include "base/terminal_text.h"

#include <algorithm>

static void AddEscaped(std::string& shown, unsigned char byte) {
  constexpr const char* digits = "0123456789abcdef";
  shown.append("\\x").append({digits[byte >> 4], digits[byte & 15]});
}

static bool IsControl(unsigned char byte) {
  return byte < 0x20 || (byte >= 0x7F && byte < 0xA0);
}

void TerminalText::ShowByte(std::string& shown, unsigned char byte, bool isBeforeLineEnd) {
  constexpr unsigned char held = 0xC2;
  const bool continues = missing > 0 && (byte & 0xC0) == 0x80;
  if (isHeld && !(continues && IsControl(byte))) shown += static_cast<char>(held);
  const bool isCommand = continues ? isHeld && IsControl(byte) : IsControl(byte);
  const bool isLayout = place == InLines && (byte == '\n' || byte == '\t' || (byte == '\r' && isBeforeLineEnd));
  missing = continues ? missing - 1 : byte < held ? 0 : byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : byte < 0xF5 ? 3 : 0;
  isHeld = !continues && byte == held;
  if (isCommand && !isLayout) {
    AddEscaped(shown, byte);
  } else if (!isHeld) {
    shown += static_cast<char>(byte);
  }
}

std::string TerminalText::Show(std::string_view piece) {
  std::string shown;
  shown.reserve(piece.size());
  for (size_t i = 0; i < piece.size(); i++) {
    // At the end of a piece a carriage return lets the next line take the place of this one: the progress does so.
    const bool isBeforeLineEnd = i + 1 == piece.size() || piece[i + 1] == '\n';
    ShowByte(shown, static_cast<unsigned char>(piece[i]), isBeforeLineEnd);
  }
  return shown;
}

std::string MakePlainLine(std::string_view message) {
  constexpr size_t longestLine = 500;
  size_t length = std::min(message.size(), longestLine);
  if (length < message.size()) {  // no half character
    while (length > 0 && (message[length] & 0xC0) == 0x80) length--;
  }
  std::string line(message.substr(0, length));
  std::ranges::replace_if(
      line, [](unsigned char c) { return c < ' ' || c == 127; }, ' ');
  return line;
}
