#include "logs/sources/line_memory.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "config/profile.h"
#include "logs/entries/log_options.h"
#include "logs/formats/header_line.h"
#include "logs/sources/file_text.h"
#include "logs/sources/log_comparison.h"
#include "logs/sources/log_source.h"
#include "logs/sources/seen_data.h"
#include "tasks/safe_points.h"

void LineMemory::StartFile() {
  digests.reset();
  knownLines.reset();
  isNewOutput = false;
  noted = newAhead = endOfKnownLines = 0;
  seen.hasLines = (source.mode == ReadMode::All || source.mode == ReadMode::New) &&
                  source.GetMemory() == LogSource::Memory::Beginning;
  if (seen.hasLines) digests = std::make_shared<LineDigests>(seen.lines.GetDigests());
  StartLog();
}

void LineMemory::StartLog() {
  if (!digests) return;
  if (IsOutput()) {
    seen.lines.StartOutput(GetNameOfLog(), seen.readAt);
  } else {
    seen.lines.StartLog(GetNameOfLog(), seen.readAt);
  }
}

bool LineMemory::IsOutput() const {
  return source.GetFileSize() == 0 && !source.IsLocalFile();
}

bool LineMemory::IsTable() const {
  return source.profile && source.profile->Prepared<LogOptions>().format.isTable;
}

// What has no name is known by its beginning: others may say nearly the same.
std::string LineMemory::GetNameOfLog() const {
  constexpr size_t enough = 1024;
  const std::string name = source.GetNameOfLog();
  return name.empty() ? text.GetBeginning().substr(0, enough) : name;
}

static void NoteEach(std::string_view lines, LineDigests& digests, SeenData& seen, bool isNewOutput) {
  const auto note = [&](std::string_view line, size_t) {
    if (line.starts_with('#') && IsW3cHeader(line)) AddHeader(seen.headers, line);
    const std::optional<uint64_t> digest = digests.Read(line);
    if (!digest) return;
    seen.lines.Add(*digest);
    if (isNewOutput) seen.sample.Add(*digest);
  };
  const size_t rest = ForEachLine(lines, note);
  if (rest > 0) note(lines.substr(lines.size() - rest), 0);
}

void LineMemory::NoteLines(std::string block, size_t start) {
  if (noted == 0 && IsOutput()) StartLog();
  const size_t size = block.size() - start;
  seen.waitingText += size;
  // Whoever reads the log may leave it before this is done.
  auto note = [&seen = seen, digests = digests, isNewOutput = isNewOutput, block = std::move(block), start] {
    NoteEach(std::string_view(block).substr(start), *digests, seen, isNewOutput);
  };
  constexpr size_t worthAThread = 128 << 10;  // logs may be many and short
  if (size >= worthAThread) return seen.noting->Do(std::move(note));
  seen.noting->Finish();
  note();
}

void LineMemory::GoOnBehind(const SeenDataRecord& record) {
  seen.GoOnWith(record);
  if (digests && !seen.movedFrom.empty()) seen.lines.StartLog(seen.movedFrom, seen.readAt);
  if (digests && !record.hasLines && text.GetPosition() >= record.GetEnd()) {
    NoteLinesBefore(text.GetPosition());
  } else if (digests) {  // a header may tell the date, and the next line may go with the one before
    for (std::string_view known :
         {std::string_view(text.GetBeginning()), std::string_view(seen.headers), text.GetRecent()})
      ForEachLine(known, [&](std::string_view line, size_t) { digests->Read(line); });
  }
}

void LineMemory::MarkKnown() {
  noted = text.GetPosition();
  MarkProcessed(0);
}

// Earlier versions did not note the lines that they had read.
void LineMemory::NoteLinesBefore(uint64_t end) {
  if (!source.IsLocalFile()) return;
  text.Restart();
  std::string block;
  while (text.GetPosition() < end) {
    StopIfCancelled();
    const std::string_view next = text.Take(end - text.GetPosition());
    if (next.empty()) break;
    block += next;
    const size_t lines = text.GetPosition() < end ? block.rfind('\n') + 1 : block.size();
    NoteLines(block.substr(0, lines), 0);
    block.erase(0, lines);
    if (source.profile) StoreReadLines(*source.profile, false);
  }
  seen.noting->Finish();
  seen.hasLines = seen.isWorthSaving = true;
}

// A log that begins with new lines is a new one, but for tables: their first rows may have been changed. Else it was
// cut, edited, or come from a backup: then lines that were read are left out, each for itself.
LineMemory::Found LineMemory::LookForKnownLines(const std::string& log, int64_t since, bool isCertain) {
  if (!digests || IsOutput() || !seen.lines.Has(log)) return Found::Nothing;
  FirstLines first(*digests, source.mode == ReadMode::New ? SIZE_MAX : FirstLines::fewest);
  text.LookAhead([&](std::string_view shown) { return first.Add(shown); });
  if (first.Get().empty()) return Found::Nothing;
  const ReadLines::Known known = seen.lines.Find(log, since, &first.Get());
  const bool beginsWithKnownLines = isCertain || first.BeginWith(known.lines);
  const bool hasKnownRows = IsTable() && first.HaveAnyOf(known.lines);
  bool countsTwice = first.AreAmong(known.lines);
  // Of a log that is too long the first lines are not looked for.
  constexpr uint64_t shortestOfTooLong = ReadLines::mostLinesOfLog * 32;
  if (beginsWithKnownLines || hasKnownRows || (!known.areAll && source.GetFileSize() > shortestOfTooLong)) {
    auto all = std::make_shared<ReadLines::Known>(seen.lines.Find(log, since, nullptr));
    LogComparison comparison(*digests, all->lines);
    const bool isWhole = text.LookAhead([&](std::string_view shown) { return comparison.Add(shown); });
    const bool isMadeOfKnownLines = comparison.IsMadeOfKnownLines() || isCertain;
    if ((isMadeOfKnownLines && beginsWithKnownLines) || (hasKnownRows && comparison.HasKnownRows())) {
      const uint64_t end = isWhole ? comparison.GetEndOfKnown() : UINT64_MAX;
      knownLines.emplace(all, end == UINT64_MAX ? end : text.GetPosition() + end);
      seen.lines.StartLog(log, seen.readAt);
      seen.isWorthSaving = seen.hasChangedLog = true;
      return Found::Lines;
    }
    countsTwice |= isMadeOfKnownLines;
  }
  return countsTwice ? Found::Some : Found::Nothing;
}

bool LineMemory::HasOnlyKnownLines(const std::string& log, int64_t since) {
  if (!digests) return false;
  const DigestCounts known = seen.lines.Find(log, since, nullptr).lines;
  LogComparison comparison(*digests, known);
  const bool isWhole = text.LookAhead([&](std::string_view shown) { return comparison.Add(shown); });
  return isWhole && comparison.HasOnlyKnownLines();
}

bool LineMemory::LeaveOutKnownOutput() {
  if (!digests || !IsOutput()) return false;
  const std::string name = GetNameOfLog();
  const std::string& beginning = text.GetBeginning();
  const bool areNoted = seen.lines.Has(name);
  const std::optional<bool> haveYears = HaveYears(beginning);
  const std::vector<const SeenDataRecord*> records = seen.FindRecords(beginning);
  isNewOutput = records.empty() && !areNoted;
  if (!haveYears || isNewOutput) return false;
  const uint64_t endBefore = records.empty() ? 0 : records.front()->GetEnd();
  const std::optional<std::vector<uint64_t>> wanted = FindLinesOfShortOutput(endBefore);
  const std::shared_ptr<ReadLines::Known> known = seen.lines.FindOutput(name, *haveYears, wanted ? &*wanted : nullptr);
  if (!known->areAll && !records.empty()) {
    FirstLines first(*digests, FirstLines::fewest);
    first.Add(beginning);
    if (!first.BeginWith(known->lines)) {  // they are older: the output has gained lines at its end alone
      seen.lines.RenewLastOutput();
      return false;
    }
  }
  knownLines.emplace(known, areNoted ? UINT64_MAX : endBefore, areNoted, endBefore);
  if (records.empty()) return true;
  seen.GoOnWith(*records.front());
  seen.hasLines = true;
  return true;
}

// None where it is so long that nobody can look at all of it before it is read. Then much more has to be in memory.
std::optional<std::vector<uint64_t>> LineMemory::FindLinesOfShortOutput(uint64_t endBefore) {
  LineDigests ahead = *digests;
  std::vector<uint64_t> lines;
  uint64_t start = 0;
  const auto read = [&](LineDigests& reader, std::string_view line) {
    if (const std::optional<uint64_t> digest = reader.Read(line)) lines.push_back(*digest);
  };
  const auto add = [&](std::string_view line, size_t) {
    if (start < endBefore && endBefore < start + line.size()) {  // WasLineCut asks for its beginning
      LineDigests before = ahead;
      read(before, line.substr(0, endBefore - start));
    }
    read(ahead, line);
    start += line.size() + 1;
  };
  std::string lastLine;
  bool areLines = true;
  const bool isWhole = text.LookAhead([&](std::string_view shown) {
    const size_t rest = ForEachLine(shown, add);
    areLines = areLines && (rest > 0 || shown.ends_with('\n'));
    lastLine = shown.substr(shown.size() - rest);
    return rest;
  });
  if (!isWhole || !areLines) return {};
  add(lastLine, 0);
  return lines;
}

// A command that was changed is another log, and so is the standard input where it begins with other lines than before,
// as that of "zcat -f access.log*" after a rotation.
void LineMemory::EndFile() {
  seen.noting->Finish();
  const std::vector<uint64_t> lines = std::exchange(seen.sample, {}).Get();
  constexpr size_t share = 4;
  if (source.mode == ReadMode::New && !lines.empty() && seen.lines.CountInOtherLogs(lines) * share > lines.size())
    ReportLogChange(source.ctx, "$lang_messages.MSG_LOG_COUNTS_TWICE", {source.GetTypeName()});
}

void LineMemory::SkipKnownLines(uint64_t end) {
  while (knownLines && newAhead == 0 && text.GetPosition() < end) {
    const std::string_view line = text.GetPosition() < knownLines->end ? text.FindLine() : std::string_view();
    if (line.empty()) return EndKnownLines();
    if (WasLineRead(line)) {
      text.Take(line.size());
      knownLines->endOfLast = text.GetPosition();
    } else {
      newAhead = line.size();
    }
  }
}

// Each row of a table that was changed is a new line: some people write all of theirs anew each night.
void LineMemory::ReportChangedRows() {
  const bool hasNew = knownLines->hasNew || knownLines->end < UINT64_MAX;
  if (source.mode == ReadMode::New && IsTable() && hasNew &&
      seen.lines.HasLostLines(knownLines->known->lines, knownLines->hasNewInFront))
    ReportLogChange(source.ctx, "$lang_messages.MSG_LOG_COUNTS_TWICE", {source.GetTypeName()});
}

void LineMemory::EndKnownLines() {
  ReportChangedRows();
  endOfKnownLines = IsOutput() ? 0 : knownLines->endOfLast;
  noted = text.GetPosition();
  knownLines.reset();
  if (!IsOutput()) return;
  seen.lines.EndOutput(source.IsComplete());
  MarkProcessed(0);
}

bool LineMemory::IsAtEndOfKnown() const {
  return endOfKnownLines == text.GetPosition();
}

bool LineMemory::WasLineRead(std::string_view line) {
  const bool isWhole =
      line.ends_with('\n') || (IsOutput() && !text.LeavesLastLine(seen.hasGrown));  // else it comes again
  if (line.ends_with('\n')) line.remove_suffix(1);
  const bool wasCut = IsOutput() && WasLineCut(line);
  const std::optional<uint64_t> digest = digests->Read(line);
  // Headers tell about the lines behind them.
  if (!digest) return !line.starts_with('#') && (wasCut || knownLines->endBefore > 0);
  const bool wasRead = knownLines->areNoted && knownLines->known->lines.Take(*digest);
  if (wasRead) knownLines->hasNewInFront = knownLines->hasNew;
  if (!wasRead) knownLines->hasNew = true;
  if (!wasRead && isWhole) {
    seen.lines.Add(*digest);
    seen.waitingText += line.size();
  }
  return wasRead || wasCut || !knownLines->areNoted;
}

// An earlier run may have found half of it at the end of the output. Without its time, that was no entry.
bool LineMemory::WasLineCut(std::string_view line) {
  const uint64_t end = knownLines->endBefore, start = text.GetPosition();
  if (end <= start || end >= start + line.size()) return false;
  LineDigests before = *digests;
  const std::optional<uint64_t> digest = before.Read(line.substr(0, end - start));
  if (!digest || !before.GetTime() || !knownLines->known->lines.Take(*digest)) return false;
  ReportLogChange(source.ctx, "$lang_messages.MSG_LOG_LINE_WAS_CUT", {source.GetTypeName()});
  return true;
}

size_t LineMemory::Read(char* buffer, size_t size) {
  const uint64_t end = text.GetPosition() + size;
  size_t n = 0;
  while (newAhead > 0 && text.GetPosition() < end) {
    const std::string_view next = text.Take(std::min(newAhead, end - text.GetPosition()));
    n += next.copy(buffer + n, next.size());
    newAhead -= next.size();
    if (source.IsStream() && !text.HasLine()) break;  // the next line may take long
    SkipKnownLines(end);
  }
  return n;
}

void LineMemory::MarkProcessed(uint64_t unused) {
  if (knownLines && !IsOutput()) return;
  const std::string_view recent = text.GetRecent();
  if (unused > recent.size()) return;  // only a large hole is so long, and nothing new stands before it
  // Behind lines that were read others may follow: a file that ends with them is compared again when it has grown.
  const uint64_t end = text.GetPosition() - unused;
  if (end <= endOfKnownLines) return;
  const std::string_view used = recent.substr(0, recent.size() - unused);
  if (source.GetMemory() != LogSource::Memory::LastRow) seen.beginning = text.GetBeginning();
  seen.end = KnownEnd(end, used);
  std::string block = text.TakeRecent(unused + std::max(seen.end.length, KnownEnd::leastLength));
  block.resize(block.size() - unused);
  if (digests && !knownLines && end > noted) {
    const size_t start = block.size() - std::min<uint64_t>(block.size(), end - noted);
    NoteLines(std::move(block), start);
  }
  noted = std::max(noted, end);
}
