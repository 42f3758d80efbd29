#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

class RunContext;

constexpr const char* releaseListName = "checksums.cfg";  // in LogAnalysisInfo

// The files that come with a version of the program, as checksums.cfg in LogAnalysisInfo lists them. An update server
// has the same list with version and programs, and signed.
//
//   checksums = {
//     version = "8.1.2"
//     programs = {
//       x86_64_linux = "6f1ed002..."     SHA-256
//     }
//     files = {
//       1 = { pathname = "templates/index.cfv" checksum = "0a4d55a8..." }
//     }
//   }
struct ReleaseList {
  std::string version;
  std::map<std::string, std::string> programs;  // checksums by platforms
  std::map<std::string, std::string> files;     // checksums by paths in LogAnalysisInfo
};

// Raises when a path leads out of LogAnalysisInfo. What belongs to the people who use an installation is left out,
// whatever the list says.
ReleaseList ReadReleaseList(RunContext& ctx, std::string_view text, const std::string& sourceName);

// The installed files as they came, before somebody changed them. Nothing when their list is missing.
std::optional<ReleaseList> ReadInstalledList(RunContext& ctx);

// Whether a version such as "8.10" comes after "8.9.1".
bool IsLaterVersion(std::string_view version, std::string_view other);
