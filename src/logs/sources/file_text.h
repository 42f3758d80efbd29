#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "logs/sources/log_text.h"

class LogSource;
struct KnownEnd;

// The text of one file of a log source after the other: what comes next, and what came last. It knows nothing of
// earlier runs.
class FileText {
 public:
  explicit FileText(LogSource& source) : source(source), text(source) {}

  // The source has gone on to another file.
  void StartFile();
  // Begins the file again. Only where its size is known.
  void Restart();
  // How much of the text was read or left out, in bytes.
  uint64_t GetPosition() const { return position; }
  // The NULs before the text, which are no part of it.
  uint64_t GetLeadingNuls() const { return text.GetLeadingNuls(); }

  // At most `size` bytes, which must have room for a character; 0 at the end of the file. Lines may be split.
  size_t Read(char* buffer, size_t size);
  // The next bytes, at most so many; empty at the end of the file. They live until the next call.
  std::string_view Take(uint64_t most);
  // Goes on behind that place, or to the end of a shorter file. What stands before it is the text that came last.
  void SkipTo(const KnownEnd& end);
  // Leaves out the rest of a line in which the text has ended, up to a line end or a hole. Returns whether there was
  // any.
  bool SkipRestOfLine();

  // Shows the text that comes next, and comes back. `look` gets it piece by piece until the end, or until it returns
  // `isEnough`; else it returns how many of the last bytes must come again in front of the next piece. What takes long
  // to read is shown up to 8 MB, or until it pauses; false where there may be more.
  static constexpr size_t isEnough = SIZE_MAX;
  bool LookAhead(const std::function<size_t(std::string_view)>& look);
  // The next line, with its end; empty at the end of the file. It lives until the next call.
  std::string_view FindLine();
  // Whether the end of the next line is there already: that of a log which is being written may take long.
  bool HasLine() const { return ahead.find('\n', aheadStart) != ahead.npos; }
  // Looks at the text that the file begins with, while nothing else was read of it.
  const std::string& FindBeginning();

  // That text as far as it is known, with "@" in place of NULs.
  const std::string& GetBeginning() const { return beginning; }
  void ForgetBeginning() { beginning.clear(); }
  // What came last.
  std::string_view GetRecent() const { return recent; }
  // The same. So much of it is kept at least.
  std::string TakeRecent(size_t length);
  // Whether the text has come from a source that has no more for now.
  bool IsUpToDate() const { return text.IsUpToDate(); }
  // Whether the last line of the file, if it has no end, should be left to the next run: the file is being written, or
  // its rest did not arrive, and a part of a line is worth nothing.
  bool LeavesLastLine(bool hasGrown) const;

 private:
  bool ReadAhead();
  bool HasStalled();
  void SkipText(uint64_t bytes);
  bool LookFurther(std::string shown, const std::function<size_t(std::string_view)>& look);
  void ReadAgainFrom(uint64_t place);
  void Pass(std::string_view next, size_t mostRecent);
  void KeepRecent(size_t length);
  bool MayBeInLine() const;

  LogSource& source;
  LogTextReader text;
  uint64_t position = 0;
  std::string ahead;  // text that was read before anybody asked for it
  size_t aheadStart = 0;
  std::string recent;  // the text before `position`, as far as somebody may need it
  std::string beginning;
};
