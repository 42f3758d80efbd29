#include "app/command_line.h"

#include <glob.h>

#include <algorithm>
#include <filesystem>

#include "app/action_names.h"
#include "base/errors.h"
#include "config/options.h"
#include "script/interp/evaluate.h"

namespace {

// Words arrive as they were typed. Only in those that a person wrote "{=...=}" gives way to its value, unless the word
// names a file: the shell puts names of files in the place of a pattern, and a name can be anything.
std::string ExpandWord(RunContext& ctx, const std::string& word, const ProcessArguments& arguments) {
  if (!arguments.startedByUser || !Contains(word, "{=") || !Contains(word, "=}")) return word;
  std::error_code ignored;
  if (std::filesystem::exists(std::filesystem::path(arguments.startingDirectory) / word, ignored)) return word;
  return ExpandText(ctx, ReplaceAll(word, "$", "\\$"));
}

// Without the first word, which is the program.
std::vector<std::string> ExpandCommandLine(RunContext& ctx, const ProcessArguments& arguments) {
  std::vector<std::string> expanded;
  for (size_t i = 1; i < arguments.words.size(); i++)
    expanded.push_back(ExpandWord(ctx, arguments.words[i], arguments));
  return expanded;
}

// A word too many is mostly one of several files that the shell has put in the place of a pattern.
void CheckOptionNames(const std::vector<std::string>& words) {
  for (size_t i = 0; i < words.size() && words.size() > 1; i += 2) {
    if (!words[i].starts_with('-')) throw Error("$lang_messages.ERROR_VALUE_WITHOUT_OPTION", {words[i]});
  }
}

// Whether the shell would find files of this name or pattern.
bool FindsFiles(const std::string& pattern) {
  glob_t found{};
  const bool isFound = glob(pattern.c_str(), 0, nullptr, &found) == 0;
  globfree(&found);
  return isFound;
}

// Whether the value of the option is a path of this machine.
bool IsPath(const std::string& option, const std::string& value, const std::string& directory) {
  constexpr std::string_view names[] = {"output_directory",   "output_file",        "generate_html_to_directory",
                                        "directory",          "database_directory", "merge_database_directory",
                                        "load_data_directory"};
  if (value.empty() || value.starts_with('/')) return false;
  // Log files may lie on another machine. Those of this name in the folder of the program are not meant.
  return std::ranges::find(names, option) != std::end(names) ||
         (option == "pathname" && (FindsFiles(directory + "/" + value) || FindsFiles(value)));
}

// The program itself works in its own folder.
void CompletePaths(RunContext& ctx, std::vector<std::string>& words, const std::string& directory) {
  for (size_t i = 0; i + 1 < words.size(); i += 2) {
    std::string& value = words[i + 1];
    if (IsPath(GetOptionName(ctx, words[i]), value, directory)) {
      value = (std::filesystem::path(directory) / value).lexically_normal().string();
    }
  }
}

}  // namespace

std::vector<std::string> ReadCommandLine(RunContext& ctx, const ProcessArguments& arguments) {
  std::vector<std::string> words = ExpandCommandLine(ctx, arguments);
  if (!arguments.startedByUser) return words;
  CheckActionName(ctx, words);  // first: its parameters are options, too
  CheckOptionNames(words);
  CompletePaths(ctx, words, arguments.startingDirectory);
  return words;
}
