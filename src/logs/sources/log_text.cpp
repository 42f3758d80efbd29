#include "logs/sources/log_text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/profile.h"
#include "logs/sources/log_source.h"

static const iconv_t noConverter = reinterpret_cast<iconv_t>(-1);
constexpr size_t inputBlock = 64 << 10;

LogTextReader::LogTextReader(RunContext& ctx, LogSource& source) : source(source), converter(noConverter) {
  const Profile* profile = source.profile;
  if (!profile || !profile->GetOptionBool(ctx, "log.processing.convert_log_data_charset", false)) return;
  const std::string from(profile->GetOption(ctx, "log.processing.convert_log_data_from_charset"));
  const std::string to(profile->GetOption(ctx, "log.processing.convert_log_data_to_charset"));
  converter = iconv_open(to.c_str(), from.c_str());
  if (converter != noConverter) return;
  RaiseText(ctx, "Error creating converter to convert log data from charset '" + from + "' to charset '" + to +
                     "': " + SystemErrorText(errno));
}

LogTextReader::~LogTextReader() {
  if (converter != noConverter) iconv_close(converter);
}

void LogTextReader::StartFile() {
  atStart = true;
  isUTF16 = highByteIsNext = false;
  input = {};
  needsInput = true;
  if (converter != noConverter) iconv(converter, nullptr, nullptr, nullptr, nullptr);
}

// The first bytes of a file, without the mark that tells how its characters are stored.
size_t LogTextReader::ReadStart(RunContext& ctx, char* buffer, size_t size) {
  constexpr std::string_view utf8Mark = "\xEF\xBB\xBF", utf16Mark = "\xFF\xFE";
  size_t length = 0;
  while (length < utf8Mark.size()) {
    size_t n = source.ReadRaw(ctx, buffer + length, size - length);
    if (n == 0) break;
    length += n;
  }
  std::string_view data(buffer, length);
  isUTF16 = data.starts_with(utf16Mark);
  size_t mark = isUTF16 ? utf16Mark.size() : data.starts_with(utf8Mark) ? utf8Mark.size() : 0;
  std::memmove(buffer, buffer + mark, length - mark);
  atStart = false;
  return length - mark;
}

// Of each character the low byte remains: log data is in ASCII but for a few names.
size_t LogTextReader::NarrowUTF16(char* buffer, size_t size) {
  size_t length = 0;
  for (size_t i = highByteIsNext; i < size; i += 2) buffer[length++] = buffer[i];
  highByteIsNext = (size + highByteIsNext) % 2 != 0;
  return length;
}

size_t LogTextReader::ReadClean(RunContext& ctx, char* buffer, size_t size) {
  size_t length = 0;
  while (length == 0) {
    if (atStart) length = ReadStart(ctx, buffer, size);
    if (length == 0) length = source.ReadRaw(ctx, buffer, size);
    if (length == 0) return 0;
    if (isUTF16) length = NarrowUTF16(buffer, length);
  }
  char* end = buffer + length;
  for (char* at = buffer; (at = static_cast<char*>(std::memchr(at, '\0', end - at))); at++) *at = '@';
  return length;
}

// Reads on behind the input that is left. False at the end of the file.
bool LogTextReader::ReadInput(RunContext& ctx) {
  block.resize(inputBlock);
  std::copy(input.begin(), input.end(), block.begin());
  size_t n = ReadClean(ctx, block.data() + input.size(), block.size() - input.size());
  input = std::string_view(block).substr(0, input.size() + n);
  return n > 0;
}

size_t LogTextReader::Read(RunContext& ctx, char* buffer, size_t size) {
  if (converter == noConverter) return ReadClean(ctx, buffer, size);
  for (;;) {
    if (needsInput && !ReadInput(ctx)) return 0;  // a character that the end of the file cuts is left out
    char* in = const_cast<char*>(input.data());
    size_t inLeft = input.size();
    char* out = buffer;
    size_t outLeft = size;
    int error = iconv(converter, &in, &inLeft, &out, &outLeft) == static_cast<size_t>(-1) ? errno : 0;
    if (error == EILSEQ) {  // no such character: the rest may be fine
      in++;
      inLeft--;
    }
    input = {in, inLeft};
    needsInput = input.empty() || error == EINVAL;
    if (out != buffer) return static_cast<size_t>(out - buffer);
  }
}

bool LogTextReader::Skip(uint64_t bytes) {
  return converter == noConverter && source.SkipRaw(isUTF16 ? 2 * bytes : bytes);
}
