/*
 * Reads the first lines of a few files of a log, so that its format can be found out.
 * ReadLogSample goes through the files of the sources, lets ReadBeginning fetch enough bytes of
 * each and SplitLines cut them into lines, and gathers both lines and bytes in a LogSample.
 * CountsOn decides which lines are free of charge against the wanted number.
 * GetAutodetectedDataPath stands apart and turns a detection id into a path.
 */
#include "logs/formats/log_sample.h"

#include <algorithm>

#include "base/errors.h"
#include "base/sstring.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "logs/sources/dated_log_reader.h"

namespace {

constexpr size_t mostFiles = 5;
constexpr size_t blockSize = 64 << 10;
constexpr size_t mostData = 1 << 20;
constexpr size_t mostRead = 32 << 20;     // a file without line ends is no log
constexpr size_t longestLine = 64 << 10;  // of longer ones the beginning is enough

// Of what another program is writing, the lines that there are.
bool HasPaused(LogSource& source, const std::string& data) {
  constexpr int silence = 1000;
  // Data that is empty or stops within a line is not a pause, so the first read takes place in any
  // case and half a line is not taken for a whole one.
  return data.ends_with('\n') && source.IsStream() && source.IsSilent(silence);
}

std::string ReadBeginning(DatedLogReader& reader, LogSource& source, size_t lineCount) {
  std::string data;
  size_t lineEnds = 0, read = 0;
  size_t n = 1;
  while (n > 0 && lineEnds < lineCount && data.size() < mostData && read < mostRead && !HasPaused(source, data)) {
    size_t known = data.size();
    data.resize(known + blockSize);
    n = reader.Read(data.data() + known, blockSize);
    // Counts the bytes before they are shortened below. A file without line ends keeps at most 64
    // KB, so `mostData` would not stop it, but this does at 32 MB.
    read += n;
    data.resize(RemoveHoles(data.data(), known + n));
    // Keeps 64 KB behind the last line end. With no line end yet, npos + 1 is 0 and the limit
    // counts from the start.
    data.resize(std::min(data.size(), data.find_last_of("\r\n") + 1 + longestLine));
    lineEnds = std::count(data.begin(), data.end(), '\n');
  }
  data.resize(data.find_last_not_of('\0') + 1);
  return data;
}

std::vector<std::string> SplitLines(std::string_view data, size_t lineCount) {
  std::vector<std::string> lines;
  while (!data.empty()) {
    size_t end = std::min(data.find_first_of("\r\n"), data.size());
    const std::string_view line = data.substr(0, end);
    // Compared with the line just before, so a whole chain costs one: with a `lineCount` of 2,
    // "worker 29", "worker 30", "ready" are all kept.
    if (lines.empty() || !CountsOn(lines.back(), line)) {
      if (lineCount == 0) break;
      lineCount--;
    }
    lines.emplace_back(line);
    if (data.substr(end).starts_with("\r\n")) end++;
    data.remove_prefix(std::min(end + 1, data.size()));
  }
  return lines;
}

}  // namespace

bool CountsOn(std::string_view lineBefore, std::string_view line) {
  const auto takeNumber = [](std::string_view& text) {
    uint64_t number = 0;
    for (; !text.empty() && IsDigit(text[0]); text.remove_prefix(1)) number = number * 10 + (text[0] - '0');
    return number;
  };
  bool rises = false;
  bool isBehindBlank = false;  // parts of dates and times rise by themselves
  while (!lineBefore.empty() && !line.empty()) {
    if (IsDigit(lineBefore[0]) && IsDigit(line[0])) {
      const uint64_t before = takeNumber(lineBefore);
      // The number must be taken from `line` even if an earlier one has risen, so the call stands
      // in front of the "||". 29 and 30 behind a blank count as a rise; other differences between
      // numbers are let pass without one.
      rises = (takeNumber(line) == before + 1 && isBehindBlank) || rises;
      continue;
    }
    if (lineBefore[0] != line[0]) return false;
    isBehindBlank = line[0] == ' ';
    lineBefore.remove_prefix(1);
    line.remove_prefix(1);
  }
  return rises && lineBefore.empty() && line.empty();
}

LogSample ReadLogSample(ConfigNode* sources, size_t lineCount) {
  RunContext& ctx = sources->GetContext();
  auto source = CreateLogSourcesFromNode(nullptr, sources, ReadMode::Sample);
  DatedLogReader reader(*source);
  LogSample sample;
  bool hasFile = false;  // empty or not
  while (sample.files.size() < mostFiles && reader.NextFile()) {
    hasFile = true;
    std::string data = ReadBeginning(reader, *source, lineCount);
    if (data.empty()) continue;
    // The source may report less than was read, so the size is at least that of the data.
    uint64_t size = std::max<uint64_t>(source->GetFileSize(), data.size());
    sample.files.push_back({source->GetTypeName(), size, SplitLines(data, lineCount), reader.GetLatestTime()});
    if (!sample.data.empty() && sample.data.back() != '\n') sample.data += '\n';  // the last line of the file before
    sample.data += data;
  }
  if (sample.files.empty()) {
    CheckMissingLogSources(ctx);
    // A log whose files are all empty gives an empty sample; the error is for sources without a
    // file.
    if (!hasFile) throw MakeNoDataError(*source);
  }
  return sample;
}

std::string GetAutodetectedDataPath(const std::string& id) {
  // Ids come from the browser.
  auto isAllowed = [](unsigned char c) { return isalnum(c) || c == '_' || c == '-'; };
  if (id.empty() || !std::all_of(id.begin(), id.end(), isAllowed)) {
    throw PlainError("The detection id '" + id + "' may have only letters, digits, \"_\" and \"-\".");
  }
  return GetLogAnalysisInfoDirectory() + "TemporaryFiles/AutodetectedData/" + id + ".log";
}
