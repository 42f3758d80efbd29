/*
 * Answers requests for the files of one directory, and logs visits reported by a picture's
 * address. StaticFiles::Answer decodes the path, finds the type by the ending, checks the path and
 * opens the file; size, date and contents then come from the open descriptor, so they belong to
 * one file even if the path is replaced meanwhile. Know keeps the digest and the compressed text
 * for each path until the file changes. TagLog works apart from this, with a share for each
 * network and hour.
 */
#include "web/static_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/digests.h"
#include "base/errors.h"
#include "base/growing_logs.h"
#include "base/terminal_text.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "web/client_address.h"
#include "web/compression.h"

namespace {

constexpr int cacheSeconds = 4 * 3600;
constexpr int longCacheSeconds = 365 * 24 * 3600;  // for addresses that name the version of the file
constexpr off_t largestDigested = 8 << 20;         // reading more would hold up the other clients

// What reports leave in the directory is for the users who may see the reports.
constexpr std::array<std::string_view, 2> privateFolders = {"/graphs/", "/csv_export/"};

// Expects the decoded path. A zero byte would end the name for open() although the type was read
// from behind it, "//graphs/" would not start with a private folder, and "/." covers hidden files
// and ".." alike.
bool IsSafePath(std::string_view path) {
  const auto isPrivate = [&](std::string_view folder) { return path.starts_with(folder); };
  return path.starts_with('/') && path.find('\0') == path.npos && path.find("//") == path.npos &&
         path.find("/.") == path.npos && std::ranges::none_of(privateFolders, isPrivate);
}

bool MayBeCached(std::string_view type) {
  return type.starts_with("image/") || type == "text/css" || type.ends_with("javascript");
}

bool IsText(std::string_view type) {
  return type.starts_with("text/") || type.ends_with("javascript");
}

std::string DescribeType(std::string_view type) {
  const bool isText = IsText(type);
  return "Content-Type: " + std::string(type) + (isText && type != "text/csv" ? "; charset=UTF-8\r\n" : "\r\n") +
         "X-Content-Type-Options: nosniff\r\n";
}

std::string DescribeCaching(std::string_view type, bool namesVersion) {
  // With 0 seconds, as for text/html, a browser has to ask again, and may then learn that its copy
  // is up to date.
  const int seconds = !MayBeCached(type) ? 0 : namesVersion ? longCacheSeconds : cacheSeconds;
  return "Expires: " + FormatHttpDate(time(nullptr) + seconds) +
         "\r\nCache-Control: max-age=" + std::to_string(seconds) + "\r\n";
}

// Whether a list such as `W/"1f3a", "77b0"` names the tag. A proxy that compresses files marks their tags as weak.
bool HasTag(std::string_view list, const std::string& tag) {
  // The quotes are part of the search: without them 77b0 would be found within "77b0-gzip".
  return list == "*" || Contains(list, "\"" + tag + "\"");
}

// Whether what the client has is what the file holds now. When it says both, a tag and a date, both must fit.
bool IsUpToDate(const HttpRequest& request, const std::string& tag, time_t changed) {
  const std::string_view knownTags = request.Header("if-none-match");
  tm utc = {};
  const std::string since(request.Header("if-modified-since"));
  const bool hasDate = strptime(since.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &utc) != nullptr;
  // A request with neither header must leave here, since the next line would take it for up to
  // date.
  if (knownTags.empty() && !hasDate) return false;
  return (knownTags.empty() || HasTag(knownTags, tag)) && (!hasDate || timegm(&utc) >= changed);
}

HttpAnswer MakeNotFoundPage(std::string_view target) {
  std::string shown;
  for (const char c : target) {
    // The path comes from the client and must not bring markup of its own into the page.
    shown += c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '"' ? "&quot;" : std::string(1, c);
  }
  return MakePlainPage(404, "Not Found", "This server has no " + shown + ". <a href=\"/\">To the profiles</a>");
}

std::string ReadAll(int file, size_t size) {
  std::string bytes(size, '\0');
  const ssize_t n = pread(file, bytes.data(), size, 0);
  bytes.resize(static_cast<size_t>(std::max<ssize_t>(n, 0)));
  return bytes;
}

}  // namespace

StaticFiles::MimeTypes StaticFiles::ReadTypes(RunContext& ctx) {
  MimeTypes types;
  // Without this group the map stays empty, and Answer serves no file at all.
  if (ConfigNode* group = FindOption(ctx, "miscellaneous.mime_types")) {
    for (ConfigNode* type : group->Subnodes()) types[type->GetName()] = type->GetText();
  }
  return types;
}

const StaticFiles::KnownFile& StaticFiles::Know(const std::string& path, int file, bool isText) {
  struct stat info = {};
  fstat(file, &info);
  std::string identity = std::to_string(info.st_ino) + " " + std::to_string(info.st_size) + " " +
                         std::to_string(info.st_mtim.tv_sec) + "." + std::to_string(info.st_mtim.tv_nsec);
  KnownFile& found = known[path];
  // A new entry has an empty identity, so it is filled here too. Above 8 MiB the identity stands
  // in for the contents: the tag then follows inode, size and time, and nothing is compressed.
  if (found.identity != identity) {
    const std::string contents = info.st_size > largestDigested ? identity : ReadAll(file, info.st_size);
    found = {.identity = identity, .tag = ComputeMD5HexOfString(contents)};
    if (isText && contents != identity) found.gzipped = Gzip(contents);
  }
  return found;
}

HttpAnswer StaticFiles::Answer(const HttpRequest& request) {
  const std::string path = UrlDecode(request.Path());
  // Without a dot rfind gives npos, and npos + 1 is 0, so "/readme" is looked up as a whole, which
  // is no ending.
  const auto type = types.find(std::string_view(path).substr(path.rfind('.') + 1));
  HttpAnswer answer;
  if (type != types.end() && IsSafePath(path)) {
    // O_NONBLOCK keeps the opening of a named pipe from waiting for a writer; S_ISREG below then
    // turns the pipe away.
    answer.file = Descriptor(open((directory + path.substr(1)).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  }
  struct stat info = {};
  // A refused type or path has left the descriptor unopened, so fstat fails and the answer is the
  // same as for a missing file.
  if (fstat(answer.file.Get(), &info) != 0 || !S_ISREG(info.st_mode)) return MakeNotFoundPage(path);
  if (TagLog::IsTag(request.target)) {  // who has the picture would not ask for it, and his next view be lost
    answer.headers = DescribeType(type->second) + "Cache-Control: no-store\r\n";
    return answer;
  }
  const KnownFile& contents = Know(path, answer.file.Get(), IsText(type->second));
  const bool isGzipped = !contents.gzipped.empty() && AcceptsGzip(request);
  // The compressed form consists of other bytes, so it needs a tag of its own.
  const std::string tag = contents.tag + (isGzipped ? "-gzip" : "");
  answer.headers = DescribeType(type->second) + DescribeCaching(type->second, !request.Query().empty()) + "ETag: \"" +
                   tag + "\"\r\nLast-Modified: " + FormatHttpDate(info.st_mtime) + "\r\n";
  if (isGzipped) {
    answer.headers += gzipHeaders;
    answer.file.Close();
    answer.body = contents.gzipped;
  }
  if (IsUpToDate(request, tag, info.st_mtime)) answer.status = 304;
  return answer;
}

// --- The tag log

void TagLog::Add(std::string_view target, std::string_view clientAddress) {
  if (!std::exchange(hasBegun, true)) {
    AppendLogLine(path, "| KVTS | Version: Korvane " + GetVersionString() + "\n", largest);
  }
  const time_t now = time(nullptr);
  // The hour starts as 0, so the first call sets up the shares too.
  if (now / 3600 != hour) {
    hour = now / 3600;
    ofThisHour = Shares(largest);
  }
  tm local;
  localtime_r(&now, &local);
  char when[60];
  strftime(when, sizeof when, "|date=%Y-%m-%d|time=%H:%M:%S", &local);
  const std::string address(clientAddress);
  // Needs a target for which IsTag holds: substr throws when the target is shorter than the
  // prefix.
  const std::string line = std::string("| KVTS: ") + when + "|client_ip_from_server=" + address + "|" +
                           TerminalText(TerminalText::WithinLine).Show(UnescapeQuotes(target.substr(prefix.size()))) +
                           "\n";
  uint64_t before = 0;
  if (ofThisHour.Change(GetNetwork(address), before, line.size())) AppendLogLine(path, line, largest);
}
