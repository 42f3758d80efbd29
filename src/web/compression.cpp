#include "web/compression.h"

#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>

#include "base/errors.h"
#include "base/split_string.h"

const char* const gzipHeaders = "Content-Encoding: gzip\r\nVary: Accept-Encoding\r\n";

std::string Gzip(std::string_view text) {
  constexpr int level = 5;                    // higher ones take twice the time for a hundredth of the length
  constexpr int gzipFormat = MAX_WBITS + 16;  // with its header and checksum
  z_stream stream = {};
  if (deflateInit2(&stream, level, Z_DEFLATED, gzipFormat, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY) != Z_OK) {
    throw std::bad_alloc();
  }
  std::string bytes(deflateBound(&stream, text.size()), '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
  stream.avail_in = static_cast<uInt>(text.size());
  stream.next_out = reinterpret_cast<Bytef*>(bytes.data());
  stream.avail_out = static_cast<uInt>(bytes.size());
  deflate(&stream, Z_FINISH);
  bytes.resize(stream.total_out);
  deflateEnd(&stream);
  return bytes;
}

bool AcceptsGzip(const HttpRequest& request) {
  std::string accepted(request.Header("accept-encoding"));
  std::erase(accepted, ' ');
  return std::ranges::any_of(SplitString(accepted, ","), [](const std::string& form) {
    return form == "gzip" || (form.starts_with("gzip;q=") && strtod(form.c_str() + 7, nullptr) > 0);
  });
}

// Tables for spreadsheets are files. Larger ones are sent as they are, in pieces.
static void TakeTextOfFile(HttpAnswer& answer) {
  constexpr off_t longest = 16 << 20;
  struct stat info = {};
  if (fstat(answer.file.Get(), &info) != 0 || info.st_size > longest) return;
  std::string text(static_cast<size_t>(info.st_size), '\0');
  if (pread(answer.file.Get(), text.data(), text.size(), 0) != info.st_size) return;
  answer.body = std::move(text);
  answer.file.Close();
}

void CompressPage(const HttpRequest& request, HttpAnswer& answer) {
  constexpr size_t shortest = 1'000;  // one packet of the network holds it as it is
  constexpr size_t longest = 1 << 30;
  const bool isText = answer.headers.find("Content-Type: text/") != std::string::npos;
  if (!isText || !AcceptsGzip(request)) return;
  TakeTextOfFile(answer);
  if (answer.body.size() < shortest || answer.body.size() > longest) return;
  try {
    answer.body = Gzip(answer.body);
  } catch (const std::bad_alloc&) {  // then it goes out as it is
    return;
  }
  answer.headers += gzipHeaders;
}
