#pragma once

#include <string>
#include <string_view>

// Makes fit to be shown what another machine has said, or an error that repeats it: one line, which is cut when it is
// long. A stranger could fill the log, or change the terminal.
std::string MakePlainLine(std::string_view message);

// Makes text harmless for a terminal, piece by piece. Log lines and answers of other machines may hold characters that
// command it: change what it shows, or type for the user. They appear as "\x1b"; line ends, tabs and all letters stay.
class TerminalText {
 public:
  // Within one line, line ends and tabs appear as "\x0a", too.
  enum Place { InLines, WithinLine };
  explicit TerminalText(Place place = InLines) : place(place) {}

  std::string Show(std::string_view piece);

 private:
  void ShowByte(std::string& shown, unsigned char byte, bool isBeforeLineEnd);

  Place place;
  int missing = 0;      // bytes of a UTF-8 character that has begun
  bool isHeld = false;  // the byte C2, with which control characters begin, too
};
