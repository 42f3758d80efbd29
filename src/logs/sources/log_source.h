#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <vector>

#include "base/errors.h"
#include "base/sstring.h"

class ConfigNode;
class Profile;
class RunContext;

enum class ReadMode : uint8_t {
  All,     // for a new database
  New,     // only data that the database does not have yet
  Once,    // all data, for nobody who remembers what was read
  Sample,  // to see what the log is like: the newest files first; leaves no trace
};

// Where raw log data comes from: a sequence of files. What has no files, such as the output of a command, is one file.
// LogDataReader makes text of the data and leaves out what was read before.
// Whatever a source has open is closed with it.
class LogSource {
 public:
  // `entry` describes it, as those in "log.source" of a profile do.
  LogSource(ConfigNode* entry, ReadMode mode);
  virtual ~LogSource() = default;

  // Finds the files that there are now.
  virtual void ScanForMatches() {}
  const std::vector<sstring>& GetFileList() const { return matchedPathnames; }
  // Whether there are files now that the run did not find: then a log was rotated meanwhile, and the next run reads
  // them.
  virtual bool HasNewFiles() const { return false; }

  // The same before reading them: raises when one that must exist is missing.
  virtual void Open() { ScanForMatches(); }
  // Goes on to the next file that can be read. False after the last one.
  virtual bool OpenNextFile() = 0;
  // At most `size` bytes of the file; 0 at its end.
  virtual size_t ReadRaw(char* buffer, size_t size) = 0;
  // Whether another program may be writing the data at this moment, which then has no end. IsSilent waits: true when
  // nothing has come for so long.
  virtual bool IsStream() const { return false; }
  virtual bool IsSilent(int /*milliseconds*/) { return false; }
  // Leaves out the next bytes of the file; false where only reading leads on.
  virtual bool SkipRaw(uint64_t) { return false; }

  // Begins the file again. Only for files whose size is known.
  virtual void Restart() {}

  // What is being read: the path of the file, "command", "stdin".
  virtual sstring GetTypeName() const = 0;
  // The log to which the file belongs, with all of its parts and copies; empty when nobody knows.
  virtual sstring GetNameOfLog() const { return GetTypeName(); }
  // The size of the file as it is stored; 0 when nobody knows.
  virtual uint64_t GetFileSize() const { return 0; }
  // When the last line of the file was written at the latest, in seconds since 1970; 0 when nobody knows.
  virtual int64_t GetLatestTime() const { return 0; }
  // Whether the file may well be read twice.
  virtual bool IsQuickToRead() const { return false; }
  // How an update knows what of the data was read before.
  enum class Memory : uint8_t {
    Beginning,       // data with a new beginning is new
    KnownBeginning,  // it may as well be old data whose beginning was removed
    LastRow,         // the source itself goes on behind the last row that was stored
  };
  virtual Memory GetMemory() const { return Memory::Beginning; }
  struct LastRow {
    std::string table;  // tells one source from the others
    std::string value;
  };
  // The last row that was handed out to its end.
  virtual LastRow GetLastRow() const { return {}; }
  // Whether it is a file of this machine.
  virtual bool IsLocalFile() const { return false; }
  // Changes whenever the file does, and stays when it is renamed; empty for what is no file.
  virtual sstring GetFileState() const { return ""; }
  // Whether more may be written to the file at any moment; of one that ends within a line that is likely for a day.
  virtual bool IsBeingWritten(bool /*endsInLine*/) const { return false; }
  // At the end of the file: whether it was its real end.
  virtual bool IsComplete() const { return true; }
  // Whether the rest may be readable later: the disk or the connection has failed, not the file.
  virtual bool HasFailed() const { return false; }

  // --- For the user
  virtual sstring GetReadingMessage() = 0;  // about the whole source
  virtual sstring GetProgressLabel() = 0;   // about the file that is being read
  // How much there is to read and how much has been read, in bytes on the disk; -1 when nobody knows.
  virtual double GetTotalSize() const { return -1; }
  virtual double GetPosition() const { return -1; }

  RunContext& ctx;
  const ReadMode mode;
  // Whose log data it is; null while there is no profile yet.
  Profile* profile = nullptr;
  // Called several times a second while the source waits for data.
  std::function<void()> whenIdle;

 protected:
  // An option of the profile, and else of the preferences.
  bool IsSwitchedOn(std::string_view option) const;

  std::vector<sstring> matchedPathnames;  // in the order in which they are read
};

// All enabled sources of a "log.source" group, as one. The profile may be null.
std::unique_ptr<LogSource> CreateLogSourcesFromNode(Profile* profile, ConfigNode* node, ReadMode mode);
// The steps that it takes to read the sources of a profile, for DefineProgressSteps.
std::vector<sstring> GetReadingSteps(const Profile& profile);
// Notes that some log data cannot be read. The run goes on with the rest.
void ReportMissingLogData(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters,
                          bool isTriedAgain = true);
// Notes something that has happened to a log, for the outcome of the run. Nobody needs to do the run again.
void ReportLogChange(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters);
// A sentence with a blank before it for each of these, which are forgotten.
std::string TakeLogChanges(RunContext& ctx);
// At the end of a run, when the rest is stored: raises when some log data was missing.
void CheckMissingLogSources(RunContext& ctx);
// Why it was; empty when all was there. It is forgotten then.
std::string TakeMissingLogData(RunContext& ctx);
// What a run says that needs log data and found none in the source.
Error MakeNoDataError(LogSource& source);
// The source that one entry of such a group describes.
std::unique_ptr<LogSource> CreateLogSource(ConfigNode* entry, ReadMode mode);
