#pragma once

#include <iconv.h>

#include <cstdint>
#include <string>
#include <string_view>

class LogSource;
class RunContext;

// Makes text of the raw data of a log source: without byte-order marks, in the character set that the profile wants or
// else as it is (UTF-16 becomes UTF-8), and without the NULs before the first character.
class LogTextReader {
 public:
  explicit LogTextReader(LogSource& source);
  ~LogTextReader();
  LogTextReader(const LogTextReader&) = delete;
  LogTextReader& operator=(const LogTextReader&) = delete;

  void StartFile();
  // At most `size` bytes, which must have room for a character; 0 at the end of the file.
  size_t Read(char* buffer, size_t size);
  // Whether Read has given all text of what came from the source.
  bool IsUpToDate() const { return input.empty(); }
  // The NULs before the text.
  uint64_t GetLeadingNuls() const { return leadingNuls; }
  // Leaves out the next bytes of the text; false where only reading leads on.
  bool Skip(uint64_t bytes);

 private:
  size_t ReadStart(char* buffer, size_t size);
  size_t Convert(char* buffer, size_t size);
  bool ReadInput();
  void OpenConverter(const std::string& from, const std::string& to);
  void CloseConverter();

  LogSource& source;
  bool atStart = true;
  uint64_t leadingNuls = 0;

  // What the profile asks for; empty when it does not.
  std::string givenCharset, wantedCharset;
  iconv_t converter;         // of this file; there may be none
  size_t shortestCharacter;  // in bytes
  std::string block;         // what the converter reads from
  std::string_view input;    // the part of it that is not converted yet
  bool needsInput = true;
};

// When a machine crashes, its logs keep NULs for what was not written any more: from the middle of a line on, and the
// next line follows at once. This many of them are taken for such a hole.
constexpr size_t shortestHole = 32;
// Puts a line end in place of each hole in a text of this size, and "@" for other NULs. Those at the end stay: more may
// follow. Returns the new size.
size_t RemoveHoles(char* text, size_t size);
