/*
 * Walks through pairs of option and value and rewrites in place those values that name an output,
 * so that each profile gets its own.
 */
#include "tasks/profile_outputs.h"

#include <filesystem>

#include "config/options.h"

static std::string WithProfile(const std::string& option, const std::filesystem::path& place, const sstring& profile) {
  if (option == "output_directory" || option == "generate_html_to_directory" || option == "directory") {
    return place / profile.c_str();
  }
  if (option == "output_file") {
    // Only the last extension moves behind the profile: logs.tar.gz becomes logs.tar-site.gz for
    // site.
    return place.parent_path() / (place.stem().string() + "-" + std::string(profile) + place.extension().string());
  }
  return place;
}

void SeparateOutputs(RunContext& ctx, std::span<sstring> words, const sstring& profile) {
  for (size_t i = 0; i + 1 < words.size(); i += 2) {
    if (!words[i + 1].empty()) words[i + 1] = WithProfile(GetOptionName(ctx, words[i]), words[i + 1].c_str(), profile);
  }
}
