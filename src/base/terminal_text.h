#pragma once

#include <string>
#include <string_view>

// Makes fit to be shown what another machine has said, or an error that repeats it: one line, which is cut when it is
// long. A stranger could fill the log, or change the terminal.
std::string MakePlainLine(std::string_view message);

// Whether a byte of a text in UTF-8 is a control character, alone or with the byte before it: a terminal may obey it.
inline bool IsControl(unsigned char before, unsigned char byte) {
  return byte < ' ' || byte == 127 || (before == 0xC2 && byte >= 0x80 && byte < 0xA0);
}

// Makes text harmless for a terminal, piece by piece. Log lines and answers of other machines may hold characters that
// command it: change what it shows, or type for the user. They appear as "\x1b"; line ends, tabs and all letters stay.
class TerminalText {
 public:
  std::string Show(std::string_view piece);

 private:
  void ShowByte(std::string& shown, unsigned char byte, bool isBeforeLineEnd);

  int missing = 0;      // bytes of a UTF-8 character that has begun
  bool isHeld = false;  // the byte C2, with which control characters begin, too
};
