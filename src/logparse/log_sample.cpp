/*
 * Reads the first lines of a log through its log sources and splits them, keeping the raw bytes as
 * well. It also builds the path under which data read by an earlier detection is found.
 */
#include "logparse/log_sample.h"

#include <algorithm>

#include "foundation/errors.h"
#include "foundation/installation.h"
#include "logsource/log_source.h"

namespace {

constexpr size_t blockSize = 64 << 10;
constexpr size_t mostData = 4 << 20;  // a file without line ends is no log

std::vector<std::string> SplitLines(std::string_view data, size_t lineCount) {
  std::vector<std::string> lines;
  // "\r\n", "\n" and "\r" each end a line, and blank lines are kept. With "a\r\nb", end moves from
  // 1 to 2, three bytes go and "b" remains. A last line without an end is clamped to the size of
  // the data.
  while (!data.empty() && lines.size() < lineCount) {
    size_t end = std::min(data.find_first_of("\r\n"), data.size());
    lines.emplace_back(data.substr(0, end));
    if (data.substr(end).starts_with("\r\n")) end++;
    data.remove_prefix(std::min(end + 1, data.size()));
  }
  return lines;
}

}  // namespace

LogSample ReadLogSample(RunContext& ctx, ConfigNode* sources, size_t lineCount) {
  auto source = CreateLogSourcesFromNode(ctx, sources, false);
  source->Open(ctx);
  LogSample sample;
  size_t lineEnds = 0;
  // Only '\n' is counted, so a log with lone '\r' is read up to its end or the limit.
  while (lineEnds < lineCount && sample.data.size() < mostData) {
    size_t known = sample.data.size();
    sample.data.resize(known + blockSize);
    size_t n = source->Read(ctx, sample.data.data() + known, blockSize);
    sample.data.resize(known + n);
    if (n == 0) break;
    if (known == 0) sample.pathname = source->GetTypeName();
    lineEnds += std::count(sample.data.begin() + known, sample.data.end(), '\n');
  }
  source->Close(ctx);
  if (sample.data.empty()) RaiseMessage(ctx, "$lang_messages.ERROR_NO_DATA_IN_LOG_SOURCE");
  sample.lines = SplitLines(sample.data, lineCount);
  return sample;
}

sstring GetAutodetectedDataPath(RunContext& ctx, const sstring& id) {
  // Ids come from the browser.
  auto isAllowed = [](unsigned char c) { return isalnum(c) || c == '_' || c == '-'; };
  // Neither '/' nor '.' passes, so the id stays a plain file name within AutodetectedData.
  if (id.empty() || !std::all_of(id.view().begin(), id.view().end(), isAllowed)) {
    RaiseText(ctx, "The detection id '" + id + "' may have only letters, digits, \"_\" and \"-\".");
  }
  return GetLogAnalysisInfoDirectory() + "TemporaryFiles/AutodetectedData/" + id + ".log";
}
