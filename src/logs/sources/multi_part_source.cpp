/*
 * Presents several log sources as one: calls about the current file go to the part at current, and
 * OpenNextFile moves on when that part has no more files. Open must come first, as it sets current
 * back and clears the list of missing data. In an update, a part that fails can land in that list
 * instead of stopping the others.
 */
#include "logs/sources/multi_part_source.h"

#include "config/messages.h"
#include "logs/sources/log_source_state.h"
#include "tasks/task_progress.h"

MultiPartLogSourceFile::MultiPartLogSourceFile(ConfigNode* group, std::vector<std::unique_ptr<LogSource>> parts,
                                               ReadMode mode)
    : LogSource(group, mode), parts(std::move(parts)) {}

sstring MultiPartLogSourceFile::GetStepName(size_t part, size_t partCount) {
  // Parts count from 0: the first of two is "reading_log_data__part_0".
  sstring name = "reading_log_data";
  return partCount < 2 ? name : name + "__part_" + std::to_string(part);
}

void MultiPartLogSourceFile::ScanForMatches() {
  matchedPathnames.clear();
  for (auto& part : parts) {
    part->ScanForMatches();
    for (const sstring& pathname : part->GetFileList()) matchedPathnames.push_back(pathname);
  }
}

void MultiPartLogSourceFile::Open() {
  std::vector<MissingLogData>& missing = ctx.State<LogSourceState>().missingData;
  missing.clear();
  size_t failures = 0;
  for (auto& part : parts) {
    part->whenIdle = [this] {
      if (whenIdle) whenIdle();
    };
    try {
      part->Open();
    } catch (const Error& error) {
      // Only ReadMode::New gets past a failure, and only while another part is left; with a single
      // part its error is thrown.
      if (mode != ReadMode::New || ++failures == parts.size()) throw;
      missing.push_back({GetErrorText(ctx, error)});
    }
  }
  current = 0;
  started = hasData = false;
}

bool MultiPartLogSourceFile::OpenNextFileOfPart() {
  try {
    if (!parts[current]->OpenNextFile()) return false;
    hasData = true;
    return true;
  } catch (const ConnectionLost& lost) {
    // Before the first file of any part a lost connection is thrown on; later, false ends just
    // this part, and OpenNextFile goes on to the next.
    if (!hasData || (mode != ReadMode::New && mode != ReadMode::All)) throw;
    ctx.State<LogSourceState>().missingData.push_back({GetErrorText(ctx, lost)});
    return false;
  }
}

bool MultiPartLogSourceFile::OpenNextFile() {
  for (; current < parts.size(); current++) {
    LogSource& part = *parts[current];
    sstring step = GetStepName(current, parts.size());
    // started keeps the step from beginning again with each file of the same part.
    if (!started && mode != ReadMode::Sample) StartProgressStep(ctx, step.c_str(), part.GetTotalSize());
    started = true;
    if (OpenNextFileOfPart()) return true;
    if (mode != ReadMode::Sample) FinishProgressStep(ctx, step.c_str());
    started = false;
  }
  return false;
}

size_t MultiPartLogSourceFile::ReadRaw(char* buffer, size_t size) {
  return parts[current]->ReadRaw(buffer, size);
}

sstring MultiPartLogSourceFile::GetReadingMessage() {
  sstring messages;
  for (auto& part : parts) {
    if (!messages.empty()) messages += "; ";
    messages += part->GetReadingMessage();
  }
  return messages;
}

double MultiPartLogSourceFile::GetTotalSize() const {
  double total = 0;
  for (auto& part : parts) {
    double size = part->GetTotalSize();
    if (size < 0) return -1;
    total += size;
  }
  return total;
}
