/*
 * Fetches a release from the update server and checks it on arrival. Open loads the list of a
 * version, verifies its signature and sets `folder` and `list`; DownloadFile and DownloadProgram
 * depend on both, so Open must come first. The signature vouches for the list, and the checksums
 * in the list vouch for the files. GetCurrentVersion works without Open, and its answer carries no
 * signature.
 */
#include "app/update/update_source.h"

#include "base/digests.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/signatures.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/http_download.h"

UpdateSource::UpdateSource(RunContext& ctx) : ctx(ctx), key(GetOption(ctx, "miscellaneous.update_key", "")) {
  const std::string address = GetOption(ctx, "miscellaneous.update_server", "");
  if (address.empty() || key.empty()) throw Error("$lang_messages.ERROR_NO_UPDATE_SERVER");
  // Set before parsing; an address that ends up with another scheme is refused below.
  server.scheme = "https";
  if (!ParseLogSourceURL(address, server) || server.scheme != "https") {
    throw Error("$lang_messages.ERROR_UPDATE_SERVER", {address});
  }
  while (server.pathname.ends_with('/')) server.pathname.pop_back();
}

// Paths passed here begin with a slash, which is why the constructor strips those at the end of
// the pathname.
std::string UpdateSource::GetAddress(const std::string& path) const {
  return server.GetServerName() + server.pathname + path;
}

void UpdateSource::RaiseDamaged(const std::string& path) {
  throw Error("$lang_messages.ERROR_UPDATE_DAMAGED_FILE", {GetAddress(path)});
}

bool UpdateSource::Download(const std::string& path, const std::string& localPath) {
  ServerAddress file = server;
  file.pathname += path;
  return DownloadFileByHTTP(ctx, file, localPath);
}

// "" when there is no such file.
std::string UpdateSource::GetText(const std::string& path) {
  // Every text goes through this one file, so it is read before the next request.
  const std::string localPath = GetLogAnalysisInfoDirectory() + "update/answer";
  return Download(path, localPath) ? ReadWholeFile(localPath) : "";
}

std::string UpdateSource::GetCurrentVersion() {
  const std::string path = "/production-version";
  const std::string version(TrimTrailingWhitespace(GetText(path)));
  if (version.empty()) RaiseDamaged(path);
  return version;
}

const ReleaseList& UpdateSource::Open(const std::string& version) {
  // Just digits and dots may enter a request: "8.1.2" leads to the folder "8_1_2", while "8.1/x"
  // is not asked for.
  const bool isVersion = !version.empty() && version.find_first_not_of("0123456789.") == version.npos;
  folder = "/download/korvane/" + ReplaceAll(version, ".", "_");
  const std::string path = folder + "/LogAnalysisInfo/checksums.cfg";
  if (isVersion) listText = GetText(path);
  if (listText.empty()) throw Error("$lang_messages.ERROR_UPDATE_UNKNOWN_VERSION", {version});
  // The signature covers the exact text, and nothing is parsed before it has been verified.
  if (!IsSignedWithKey(listText, GetText(path + ".sig"), key)) {
    throw Error("$lang_messages.ERROR_UPDATE_SIGNATURE", {GetAddress(path)});
  }
  list = ReadReleaseList(ctx, listText, path);
  // The signed list of an older version may have been put in the place of this one.
  if (list.version != version) throw Error("$lang_messages.ERROR_UPDATE_OTHER_VERSION", {version, list.version});
  return list;
}

// Checks what was stored, not what was sent. A failed download leaves the digest of no bytes,
// which does not match that of a file with contents.
void UpdateSource::DownloadSigned(const std::string& path, const std::string& localPath, const std::string& checksum) {
  Sha256 digest;
  if (Download(path, localPath)) digest.Add(ReadWholeFile(localPath));
  if (digest.Finish() != checksum) RaiseDamaged(path);
}

void UpdateSource::DownloadFile(const std::string& path, const std::string& localPath) {
  // The path must come from the opened list; at() throws for one that is not there.
  DownloadSigned(folder + "/LogAnalysisInfo/" + path, localPath, list.files.at(path));
}

void UpdateSource::DownloadProgram(const std::string& localPath) {
  const std::string wanted = GetNodeString(ctx.processState.commandLine, "update_arch");
  const std::string platform = wanted.empty() ? DetectPlatformArchitecture() : wanted;
  // The list has to name the platform, since its entry holds the checksum to compare with.
  const auto program = list.programs.find(platform);
  if (program == list.programs.end()) {
    throw Error("$lang_messages.ERROR_UPDATE_PLATFORM", {list.version, platform});
  }
  DownloadSigned(folder + "/korvane_" + platform, localPath, program->second);
}
