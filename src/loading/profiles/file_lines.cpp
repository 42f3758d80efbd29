/*
 * Reads the files of a log source again, block by block, and hands their lines to a callback whose
 * answer may end the file or the whole reading.
 */
#include "loading/profiles/file_lines.h"

#include "config/config_node.h"
#include "loading/line_cutter.h"
#include "logs/entries/log_options.h"
#include "logs/sources/log_data_reader.h"

namespace {

AfterLine ReadFile(LogDataReader& reader, const LogFormatOptions& format,
                   const std::function<AfterLine(std::string_view line)>& use) {
  constexpr size_t blockSize = 256 << 10;
  LineCutter cutter(format);
  std::string text;
  // After the last block comes one more pass with n at 0, which tells the cutter that nothing
  // follows the text still left.
  for (size_t n = 1; n > 0;) {
    const size_t rest = text.size();
    text.resize(rest + blockSize);
    n = reader.Read(text.data() + rest, blockSize);
    text.resize(RemoveHoles(text.data(), rest + n));
    char* at = text.data();
    std::string_view line;
    while (cutter.Next(at, text.data() + text.size(), n == 0, line)) {
      if (const AfterLine next = use(line); next != AfterLine::GoOn) return next;
    }
    // An unfinished line moves to the front, and the next block is appended to it. As the buffer
    // changes, `use` must copy what it wants to keep of a line.
    text.erase(0, static_cast<size_t>(at - text.data()));
  }
  return AfterLine::NextFile;
}

}  // namespace

void ReadFilesAgain(ConfigNode* answers, const LogFormatOptions& format,
                    const std::function<AfterLine(const std::string& pathname, std::string_view line)>& use) {
  auto source = CreateLogSourcesFromNode(nullptr, answers->FindSubnode("log_source"), ReadMode::Sample);
  LogDataReader reader(*source);
  while (reader.NextFile()) {
    if (source->GetFileSize() == 0) continue;
    const std::string pathname = source->GetTypeName();
    const auto useLine = [&](std::string_view line) { return use(pathname, line); };
    if (ReadFile(reader, format, useLine) == AfterLine::Enough) return;
  }
}
