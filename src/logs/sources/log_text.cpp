/*
 * Turns the raw bytes of a source into text, converting the charset where needed. The first Read
 * after StartFile looks at the beginning of the file, drops NULs and a byte order mark there, and
 * chooses the converter for this file alone. Later reads either pass the bytes through or go
 * through Convert, which keeps its unread input as a view into `block`. StartFile must therefore
 * come before the first Read of each file.
 */
#include "logs/sources/log_text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/profile.h"
#include "logs/sources/log_source.h"

// What iconv_open returns when it fails, so one comparison covers both a failure and no converter
// at all.
static const iconv_t noConverter = reinterpret_cast<iconv_t>(-1);
constexpr size_t inputBlock = 64 << 10;

LogTextReader::LogTextReader(LogSource& source) : source(source), converter(noConverter) {
  const Profile* profile = source.profile;
  if (!profile || !profile->GetOptionBool("log.processing.convert_log_data_charset", false)) return;
  givenCharset = profile->GetOption("log.processing.convert_log_data_from_charset");
  wantedCharset = profile->GetOption("log.processing.convert_log_data_to_charset");
  OpenConverter(givenCharset, wantedCharset);
  if (converter != noConverter) return;
  throw PlainError("Error creating converter to convert log data from charset '" + givenCharset + "' to charset '" +
                   wantedCharset + "': " + SystemErrorText(errno));
}

LogTextReader::~LogTextReader() {
  CloseConverter();
}

void LogTextReader::OpenConverter(const std::string& from, const std::string& to) {
  CloseConverter();
  converter = iconv_open(to.c_str(), from.c_str());
  shortestCharacter = from.starts_with("UTF-16") ? 2 : 1;
}

void LogTextReader::CloseConverter() {
  if (converter != noConverter) iconv_close(converter);
  converter = noConverter;
}

void LogTextReader::StartFile() {
  atStart = true;
  leadingNuls = 0;
  input = {};
  needsInput = true;
}

// The first bytes of a file, without the mark that tells how its characters are stored.
size_t LogTextReader::ReadStart(char* buffer, size_t size) {
  struct Mark {
    std::string_view bytes;
    const char* charset;
  };
  constexpr Mark marks[] = {{"\xFF\xFE", "UTF-16LE"}, {"\xFE\xFF", "UTF-16BE"}, {"\xEF\xBB\xBF", nullptr}};
  constexpr size_t enough = 4;  // to know them, and the letters of UTF-16 without a mark
  size_t length = 0;
  while (length < enough) {
    size_t n = source.ReadRaw(buffer + length, size - length);
    if (n == 0) break;
    length += n;
    // In UTF-16 a NUL can be half of a character, so none may be dropped.
    if (givenCharset.starts_with("UTF-16")) continue;
    // What emptying a file leaves to a program that does not append.
    const size_t nuls = std::min(std::string_view(buffer, length).find_first_not_of('\0'), length);
    // The length is reduced before the move. If only NULs have come, it falls back to 0 and the
    // loop reads on over them.
    std::memmove(buffer, buffer + nuls, length -= nuls);
    leadingNuls += nuls;
  }
  atStart = false;
  const std::string_view data(buffer, length);
  const Mark* mark = std::ranges::find_if(marks, [&](const Mark& known) { return data.starts_with(known.bytes); });
  const bool isMarked = mark != std::end(marks);
  // The rest of a file that was cut has no mark.
  const bool isRestOfUTF16 =
      !isMarked && givenCharset.empty() && length >= enough && data[0] && !data[1] && data[2] && !data[3];
  // Without a mark or a given charset, the bytes 47 00 45 00 ("GE") are taken for UTF-16LE. A mark
  // for UTF-16 goes before the given charset.
  const char* charset = isMarked ? mark->charset : isRestOfUTF16 ? "UTF-16LE" : nullptr;
  CloseConverter();
  if (charset) {
    OpenConverter(charset, wantedCharset.empty() ? "UTF-8" : wantedCharset);
  } else if (!givenCharset.empty()) {
    OpenConverter(givenCharset, wantedCharset);
  }
  if (isMarked) std::memmove(buffer, buffer + mark->bytes.size(), length -= mark->bytes.size());
  return length;
}

size_t LogTextReader::Read(char* buffer, size_t size) {
  if (atStart) {
    const size_t length = ReadStart(buffer, size);
    if (converter == noConverter && length > 0) return length;
    // Convert writes into `buffer`, so its input must be moved elsewhere first.
    block.assign(buffer, length);
    input = block;
    needsInput = input.empty();
  }
  return converter == noConverter ? source.ReadRaw(buffer, size) : Convert(buffer, size);
}

// Reads on behind the input that is left. False at the end of the file.
bool LogTextReader::ReadInput() {
  // A copy, because `input` points into the block that is about to be filled anew.
  const std::string rest(input);
  block.resize(inputBlock);
  rest.copy(block.data(), rest.size());
  size_t n = source.ReadRaw(block.data() + rest.size(), block.size() - rest.size());
  input = std::string_view(block).substr(0, rest.size() + n);
  return n > 0;
}

// Goes on until some text comes out, since 0 would mean the end of the file. The buffer must have
// room for one converted character.
size_t LogTextReader::Convert(char* buffer, size_t size) {
  for (;;) {
    if (needsInput && !ReadInput()) return 0;  // a character that the end of the file cuts is left out
    char* in = const_cast<char*>(input.data());
    size_t inLeft = input.size();
    char* out = buffer;
    size_t outLeft = size;
    int error = iconv(converter, &in, &inLeft, &out, &outLeft) == static_cast<size_t>(-1) ? errno : 0;
    if (error == EILSEQ) {  // no such character: the rest may be fine
      const size_t left = std::min(shortestCharacter, inLeft);
      in += left;
      inLeft -= left;
    }
    input = {in, inLeft};
    // EINVAL means that the input ends within a character, whose remaining bytes must be read
    // behind it. When the buffer was full, the input that is left is converted first.
    needsInput = input.empty() || error == EINVAL;
    if (out != buffer) return static_cast<size_t>(out - buffer);
  }
}

bool LogTextReader::Skip(uint64_t bytes) {
  // Bytes can be skipped only where raw data and text are the same, and not before the beginning
  // has been looked at.
  return !atStart && converter == noConverter && source.SkipRaw(bytes);
}

// Works in place: what replaces a run of NULs is never longer than the run, so writing does not
// overtake reading. A run shorter than shortestHole turns "a", two NULs, "b" into "a@@b"; a longer
// one leaves a line break between them, unless a line begins there anyway. NULs at the very end
// stay.
size_t RemoveHoles(char* text, size_t size) {
  const std::string_view whole(text, size);
  size_t at = std::min(whole.find('\0'), size);
  char* to = text + at;
  while (at < size) {
    const size_t end = std::min(whole.find_first_not_of('\0', at), size);
    if (end == size) {
      to = std::fill_n(to, end - at, '\0');
    } else if (end - at < shortestHole) {
      to = std::fill_n(to, end - at, '@');
    } else if (to > text && to[-1] != '\n') {
      *to++ = '\n';
    }
    at = std::min(whole.find('\0', end), size);
    to = std::copy(text + end, text + at, to);
  }
  return static_cast<size_t>(to - text);
}
