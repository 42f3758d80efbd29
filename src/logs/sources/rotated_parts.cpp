#include "logs/sources/rotated_parts.h"

#include "base/errors.h"
#include "config/node_access.h"
#include "logs/sources/log_data_reader.h"
#include "logs/sources/log_source_state.h"

// Whether the file that comes next was read before, and has more text now.
static bool HasUnreadRest(LogDataReader& reader, const SeenData& seen) {
  std::string beginning, block(64 << 10, '\0');
  size_t n = 1;
  while (n > 0 && beginning.size() < SeenData::beginningSize) {
    n = reader.Read(block.data(), block.size());
    beginning.append(block, 0, n);
  }
  uint64_t length = beginning.size();
  beginning.resize(std::min(beginning.size(), SeenData::beginningSize));
  const SeenDataRecord* record = beginning.empty() ? nullptr : seen.FindRecord(beginning);
  while (record && n > 0 && length <= record->bytesAlreadyProcessed) {
    n = reader.Read(block.data(), block.size());
    length += n;
  }
  return record && length > record->bytesAlreadyProcessed;
}

std::string FindUnreadPart(RunContext& ctx, Profile* profile, const SeenData& seen, const std::string& pathname) {
  if (!pathname.starts_with('/')) return "";  // on another machine
  const OwnedNode entry(ctx, NewStringNode(ctx, ""));
  SetNodeString(ctx, entry.get(), "type", "local");
  SetNodeString(ctx, entry.get(), "pathname", pathname + "?*");
  std::vector<std::string>& missing = ctx.State<LogSourceState>().missingData;
  const size_t numMissing = missing.size();
  std::string found;
  try {
    const auto source = CreateLogSource(ctx, entry.get(), ReadMode::Sample);
    source->profile = profile;
    source->ScanForMatches(ctx);
    if (source->GetFileList().empty()) return "";
    LogDataReader reader(ctx, *source);
    while (found.empty() && reader.NextFile()) {
      if (HasUnreadRest(reader, seen)) found = source->GetTypeName();
    }
  } catch (const Error&) {  // then nobody knows
  }
  missing.resize(numMissing);  // these files are no part of the log
  return found;
}
