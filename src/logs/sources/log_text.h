#pragma once

#include <iconv.h>

#include <string>
#include <string_view>

class LogSource;
class RunContext;

// Makes text of the raw data of a log source: without byte-order marks, UTF-16 reduced to single bytes, "@" for NUL
// bytes, and in the character set that the profile wants.
class LogTextReader {
 public:
  LogTextReader(RunContext& ctx, LogSource& source);
  ~LogTextReader();
  LogTextReader(const LogTextReader&) = delete;
  LogTextReader& operator=(const LogTextReader&) = delete;

  void StartFile();
  // At most `size` bytes, which must have room for a character; 0 at the end of the file.
  size_t Read(RunContext& ctx, char* buffer, size_t size);
  // Whether Read has given all text of what came from the source.
  bool IsUpToDate() const { return input.empty(); }
  // Leaves out the next bytes of the text; false where only reading leads on.
  bool Skip(uint64_t bytes);

 private:
  size_t ReadClean(RunContext& ctx, char* buffer, size_t size);
  size_t ReadStart(RunContext& ctx, char* buffer, size_t size);
  size_t NarrowUTF16(char* buffer, size_t size);
  bool ReadInput(RunContext& ctx);

  LogSource& source;
  bool atStart = true;
  bool isUTF16 = false;
  bool highByteIsNext = false;  // a character of two bytes was cut between two reads

  iconv_t converter;       // only when the profile asks for one
  std::string block;       // what the converter reads from
  std::string_view input;  // the part of it that is not converted yet
  bool needsInput = true;
};
