/*
 * Turns a reference to a file below WebServerRoot into the address that a page or a mail can use.
 * The reference first gets its language folder, then must pass the checks, and only after that do
 * the volatile options decide the form: "cid:" for a mail, the plain path for a report folder, or
 * an address at the server.
 */
#include "reports/mail/file_references.h"

#include <sys/stat.h>

#include "base/digests.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/split_string.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"

namespace {

bool LeavesFolder(std::string_view path) {
  if (path.starts_with('/')) return true;
  for (const std::string& part : SplitString(path, "/")) {
    if (part == "..") return true;
  }
  return false;
}

// Seconds since 1970; 0 when there is no such file.
int64_t GetModificationTime(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_mtime : 0;
}

}  // namespace

std::string GetFileRefURL(RunContext& ctx, std::string_view reference) {
  constexpr std::string_view documentationPictures = "picts/docs/";
  std::string file(reference);
  if (reference.starts_with(documentationPictures)) {
    // With the default language, "picts/docs/a.gif" becomes "picts/docs/english/a.gif".
    file.insert(documentationPictures.size(), std::string(GetOption(ctx, "miscellaneous.language", "english")) + "/");
  }
  const std::string source = GetLogAnalysisInfoDirectory() + "WebServerRoot/" + file;
  // This looks at the path with the language in it, so a ".." from that option is refused as well.
  if (LeavesFolder(file) || !FileExists(source)) {
    throw Error("$lang_messages.ERROR_UNKNOWN_FILEREF_FILE", {reference});
  }
  const bool isForMail = OptionBool(ctx.processState.volatileNode, "generate_mime_files", false);
  const std::string address = isForMail ? "cid:" + ComputeMD5HexOfString(file) : file;
  const std::string directory(OptionText(ctx.processState.volatileNode, "report_directory"));
  if (directory.empty()) {
    if (isForMail) return address;
    const std::string prefix = GetOption(ctx, "server.static_url_prefix", "");
    if (prefix.empty() && processSwitches.cgiMode) return std::string(cgiFileMark) + file;
    // Browsers keep a file as long as its address stays the same.
    return prefix + file + "?" + std::to_string(GetModificationTime(source));
  }
  const std::string copy = directory + "/" + file;
  // A missing copy has the time 0 and counts as older. A copy as new as its source stays, which
  // spares the work when many pages refer to one picture.
  if (GetModificationTime(copy) < GetModificationTime(source)) {
    CreateParentDirectoriesIn(directory, file);
    CopyFile(source, copy);
  }
  return address;
}
