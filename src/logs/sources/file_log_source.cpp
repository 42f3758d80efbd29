/*
 * Goes through a list of files and hands out their bytes, from the oldest file to the newest, or
 * the other way round for a sample. Open makes the list and must come first. OpenNextFile then
 * steps through it, leaves out what is known or cannot be opened, and sets the current file, on
 * which ReadRaw and the questions about name, time and position rest. What was opened or found
 * unreadable is noted in the SeenData of the run.
 */
#include "logs/sources/file_log_source.h"

#include <algorithm>
#include <ctime>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/messages.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"

void FileLogSource::ScanForMatches() {
  files = ListFiles();
  SortByAge(files);
  if (mode == ReadMode::Sample) std::ranges::reverse(files);
  matchedPathnames.clear();
  for (const ListedFile& listed : files) matchedPathnames.push_back(listed.path);
  // These are views of the strings in matchedPathnames, so the set is built once that list is
  // complete, and the list may not change without it.
  matched = {matchedPathnames.begin(), matchedPathnames.end()};
}

void FileLogSource::Open() {
  ScanForMatches();
  next = 0;
  finishedBytes = 0;
  file.reset();
  if (!IsSwitchedOn("log.processing.allow_empty_log_source")) {
    if (files.empty()) {
      throw Error(
          IsOneFile() ? "$lang_messages.ERROR_LOG_FILE_DOES_NOT_EXIST" : "$lang_messages.ERROR_NO_LOG_FILE_FITS",
          {GetAddress()});
    }
    CheckFiles();
  }
  // A sample has its files in reverse, so the last one would not be the newest.
  if (mode == ReadMode::Sample) return;
  if (IsSwitchedOn("log.processing.skip_most_recent_file")) LeaveOutNewestFile();
  skipsKnownNames = mode == ReadMode::New && IsSwitchedOn("log.processing.skip_processed_filenames_on_update");
}

void FileLogSource::LeaveOutNewestFile() {
  if (files.empty()) return;
  DebugLine(Debug::LogSources,
            GetMessageText(ctx, "$lang_messages.MSG_SKIPPING_MOST_RECENT_FILE", {files.back().path}));
  // Only the list to read loses the file. It stays in matched, so GetNameOfLog still finds it.
  files.pop_back();
}

bool FileLogSource::IsToBeSkipped() {
  if (mode != ReadMode::New) return false;
  SeenData& seen = ctx.State<LogSourceState>().seenData;
  // Without a known state only the name can tell, and that counts just where the option is on and
  // there is a profile.
  if (!fileState.empty() && seen.SkipFinished(fileState, current.path, !IsLocalFile())) return true;
  return skipsKnownNames && profile && IsFileAlreadyProcessed(*profile, current.path);
}

bool FileLogSource::OpenNextFile() {
  if (file && file->OpenNextMember()) return true;
  file.reset();
  while (next < files.size()) {
    // Files that were skipped count too, as they do in GetTotalSize.
    finishedBytes += current.size;
    current = files[next++];
    fileState = mode == ReadMode::All || mode == ReadMode::New ? FindFileState(current) : "";
    if (IsToBeSkipped()) {
      DebugLine(Debug::LogSources, "Skipping already-processed file: ", current.path);
      continue;
    }
    DebugLine(Debug::LogSources, "Opening file ", current.path, " for reading");
    std::string reason;
    file = OpenText(reason);
    if (file) {
      if (mode != ReadMode::Sample) ctx.State<LogSourceState>().seenData.pathnames.insert(current.path);
      return true;
    }
    // No reason means that the file is gone, or that OpenText has dealt with the report already.
    if (!reason.empty()) ReportMissingLogData(ctx, "$lang_messages.MSG_LOG_FILE_SKIPPED", {current.path, reason});
  }
  return false;
}

std::unique_ptr<LogFile> FileLogSource::OpenText(std::string& reason) {
  auto opened = OpenFile(current, reason);
  if (!opened) return nullptr;
  std::string kind;
  auto text = OpenLogText(ctx, std::move(opened), kind);
  if (text) return text;
  // Nobody needs to know it twice, nor when the file was read before it was packed.
  SeenData& seen = ctx.State<LogSourceState>().seenData;
  // Asked before FinishUnreadable gets the same state, so that the answer tells what was known
  // until now.
  const bool isKnown = mode == ReadMode::New && seen.WasFinished(fileState, current.modified);
  if (!fileState.empty()) seen.FinishUnreadable(fileState);
  if (!isKnown) {
    const std::string why = GetMessageText(ctx, "$lang_messages.MSG_ARCHIVE_NOT_SUPPORTED", {kind});
    ReportMissingLogData(ctx, "$lang_messages.MSG_LOG_FILE_SKIPPED", {current.path, why}, false);
  }
  return nullptr;
}

size_t FileLogSource::ReadRaw(char* buffer, size_t size) {
  size_t n = file->Read(buffer, size);
  if (n > 0) return n;
  // Asked only when no bytes are left, so that the text before the damage is passed on first.
  const std::string damage = file->TakeDamage();
  if (!damage.empty()) ReportMissingLogData(ctx, "$lang_messages.MSG_LOG_FILE_DAMAGED", {current.path, damage});
  return 0;
}

std::string FileLogSource::GetNameOfLog() const {
  const ReadLines& known = ctx.State<LogSourceState>().seenData.lines;
  const auto exists = [&](const std::string& path) {
    if (IsLocalFile() ? FileExists(path) : matched.contains(path)) return true;
    return mode != ReadMode::Sample && known.Has(path);  // a rotation may leave none until the next line comes
  };
  const std::string name = FindNameOfLog(current.path, exists), member = file->GetMemberName();
  if (member.empty()) return name;
  // An archive may have the logs of many servers, or a part of the log whose name it has.
  const size_t folder = current.path.rfind('/') + 1;
  const auto existsUnpacked = [&](const std::string& path) {
    return file->HasMember(path.substr(folder)) || exists(path);
  };
  // For a.log in /logs/web.zip this asks for the name of /logs/a.log. Where both names agree, the
  // archive holds a part of that log; else the name found for the member is appended behind a "/".
  const std::string unpacked = FindNameOfLog(current.path.substr(0, folder) + member, existsUnpacked);
  return unpacked == name ? name : name + "/" + unpacked.substr(folder);
}

bool FileLogSource::IsBeingWritten(bool endsInLine) const {
  constexpr int64_t day = 24 * 3600;
  const int64_t written = GetLatestTime();
  if (IsPacked() && !endsInLine) return false;  // else the archive may be replaced by one that has the rest
  // An unknown time counts as being written. The difference is taken without its sign, as the
  // clock of another machine may be ahead.
  return written == 0 || std::abs(time(nullptr) - written) < (endsInLine ? day : GetUsualPause());
}

int64_t FileLogSource::GetLatestTime() const {
  constexpr int64_t nanoseconds = 1'000'000'000;
  const int64_t timeOfText = file ? file->GetTimeOfText() : 0;
  return timeOfText > 0 ? timeOfText : GetModificationTime() / nanoseconds;
}

double FileLogSource::GetTotalSize() const {
  double size = 0;
  for (const ListedFile& listed : files) size += static_cast<double>(listed.size);
  return size;
}

double FileLogSource::GetPosition() const {
  return static_cast<double>(finishedBytes + (file ? file->GetPosition() : 0));
}
