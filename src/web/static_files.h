#pragma once

#include <ctime>
#include <map>
#include <string>
#include <string_view>

#include "base/growing_logs.h"
#include "web/http_message.h"
#include "web/shares.h"

class RunContext;

// The files of the directory WebServerRoot, which everybody may read: pictures, styles, scripts.
class StaticFiles {
 public:
  // The types by the endings of file names. Files with other endings are not served.
  using MimeTypes = std::map<std::string, std::string, std::less<>>;
  static MimeTypes ReadTypes(RunContext& ctx);

  StaticFiles(std::string directory, MimeTypes types) : directory(std::move(directory)), types(std::move(types)) {}

  // The file that the path of the target names, or a page that says that there is none. A client that has the file
  // already learns that it is up to date.
  HttpAnswer Answer(const HttpRequest& request);

 private:
  struct KnownFile {
    std::string identity;  // of the contents: when the file was changed, its size
    std::string tag;
    std::string gzipped;  // of texts
  };

  const KnownFile& Know(const std::string& path, int file, bool isText);

  const std::string directory;  // with a "/" at its end
  const MimeTypes types;
  std::map<std::string, KnownFile> known;  // files that were asked for before
};

// The requests for the picture that other sites put into their pages, to have their visits counted here. Each becomes
// one line of a log that can be analysed like any other.
class TagLog {
 public:
  explicit TagLog(std::string path, off_t largest = largestLog) : path(std::move(path)), largest(largest) {}

  static bool IsTag(std::string_view target) { return target.starts_with(prefix); }
  // A log that cannot be written is passed over, and so is who has had his share of the hour: else the lines of others
  // would be gone with the older part of the log.
  void Add(std::string_view target, std::string_view clientAddress);

 private:
  static constexpr std::string_view prefix = "/kv_taginfo.gif?";

  const std::string path;
  const off_t largest;
  bool hasBegun = false;  // in this process
  time_t hour = 0;
  Shares ofThisHour;
};
