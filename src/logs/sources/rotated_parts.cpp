#include "logs/sources/rotated_parts.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "logs/sources/log_data_reader.h"
#include "logs/sources/log_file.h"
#include "logs/sources/log_source_state.h"
#include "tasks/safe_points.h"

enum class Part : uint8_t { Unknown, Read, HasUnreadRest };

// What the runs have read of the file that the reader has just begun.
static Part Examine(LogDataReader& reader, const std::string& path, const SeenData& seen) {
  struct stat status {};
  if (stat(path.c_str(), &status) == 0 && seen.HasReadToEnd(DescribeFileState(status))) return Part::Read;
  std::string beginning, block(64 << 10, '\0');
  size_t n = 1;
  while (n > 0 && beginning.size() < SeenData::beginningSize) {
    n = reader.Read(block.data(), block.size());
    beginning.append(block, 0, n);
  }
  uint64_t length = beginning.size();
  beginning.resize(std::min(beginning.size(), SeenData::beginningSize));
  const SeenDataRecord* record = beginning.empty() ? nullptr : seen.FindRecord(beginning);
  if (!record) return Part::Unknown;
  while (n > 0 && length <= record->bytesAlreadyProcessed) {
    StopIfCancelled();
    n = reader.Read(block.data(), block.size());
    length += n;
  }
  return length > record->bytesAlreadyProcessed ? Part::HasUnreadRest : Part::Read;
}

std::string FindUnreadPart(RunContext& ctx, Profile* profile, const SeenData& seen, const std::string& pathname) {
  if (!pathname.starts_with('/')) return "";  // on another machine
  const OwnedNode entry(NewStringNode(ctx, ""));
  SetNodeString(entry.get(), "type", "local");
  SetNodeString(entry.get(), "pathname", pathname + "?*");
  std::vector<std::string>& missing = ctx.State<LogSourceState>().missingData;
  const size_t numMissing = missing.size();
  Part newest = Part::Unknown;  // of those that are known: the older ones were looked at in their time
  std::string path;
  try {
    const auto source = CreateLogSource(entry.get(), ReadMode::Sample);
    source->profile = profile;
    source->ScanForMatches();
    if (source->GetFileList().empty()) return "";
    LogDataReader reader(*source);
    while (newest == Part::Unknown && reader.NextFile()) {
      path = source->GetTypeName();
      newest = Examine(reader, path, seen);
    }
  } catch (const Error&) {  // then nobody knows
  }
  missing.resize(numMissing);  // these files are no part of the log
  return newest == Part::HasUnreadRest ? path : "";
}
