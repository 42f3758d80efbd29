#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "foundation/sstring.h"

class ConfigNode;
class RunContext;

// Where raw log data comes from: files, a command, a download, or several of these one after another.
class LogSource {
 public:
  virtual ~LogSource() = default;

  virtual void Open(RunContext& ctx) = 0;
  // At most `size` bytes; 0 at the end of the data. A block never holds data of two files, but lines may be split
  // between blocks.
  virtual size_t Read(RunContext& ctx, char* buffer, size_t size) = 0;
  // Whether the block that Read returned last is the first one of its file.
  virtual bool IsAtFileStart() const = 0;
  virtual void Close(RunContext& ctx) = 0;

  // The paths of the files that it would read now; none when its data does not lie in files.
  virtual std::vector<sstring> ListFiles(RunContext&) { return {}; }

  // The text that is shown while the source is read.
  virtual sstring GetReadingMessage(RunContext& ctx) = 0;
  // What is being read: the path of the file, "command", "stdin".
  virtual sstring GetTypeName() const = 0;
  // In bytes; -1 when nobody knows.
  virtual double GetTotalSize(RunContext& ctx) = 0;
};

// All enabled sources of a "log.source" node, as one. With `update` data that the database has already is left out.
std::unique_ptr<LogSource> CreateLogSourcesFromNode(RunContext& ctx, ConfigNode* node, bool update);
