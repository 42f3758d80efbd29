/*
 * Brings configuration from files into nodes and back. Reading turns a name into a path, refuses
 * directories, missing and empty files, and leaves the rest to ParseConfigText. Writing first
 * reads the old file, whose comments are to survive, makes the whole new text from the node, and
 * only then begins the replacement.
 */
#include "config/cfg_files.h"

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "config/cfg_comments.h"
#include "config/cfg_writer.h"
#include "config/config_state.h"
#include "config/hooks.h"
#include "config/installation.h"
#include "config/permissions.h"

namespace {

// "site" is tried as profiles/site, profiles/site.cfg, Bookmarks/site and Bookmarks/site.cfg, and
// the first that exists wins. A name found nowhere comes back unchanged, and the caller checks
// whether it exists.
sstring FindConfigFile(const sstring& name) {
  if (Contains(name, '/')) return name;
  for (const char* folder : {"profiles/", "Bookmarks/"}) {
    sstring path = GetLogAnalysisInfoDirectory() + folder + name;
    if (FileExists(path)) return path;
    if (FileExists(path + ".cfg")) return path + ".cfg";
  }
  return name;
}

std::string_view WithoutByteOrderMark(std::string_view text) {
  // Left in place, the three bytes would stand in front of the top name.
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return text;
}

}  // namespace

void ReadConfigFile(RunContext& ctx, ConfigNode* node, const sstring& name, CfgKind kind) {
  if (name.empty()) return;
  sstring path = FindConfigFile(name);
  if (IsDirectory(path)) throw Error("$lang_messages.ERROR_CONFIG_FILE_IS_DIRECTORY", {path});
  if (!FileExists(path)) {
    throw Error("$lang_messages.ERROR_CONFIG_FILE_DOES_NOT_EXIST", {name});
  }
  const std::string file = ReadWholeFile(path);
  const std::string_view text = WithoutByteOrderMark(file);
  // The parser accepts a text without words and leaves the node as it is, so an empty file has to
  // be noticed here.
  if (TrimLeadingWhitespace(text).empty()) throw Error("$lang_messages.ERROR_CONFIG_FILE_IS_EMPTY", {path});
  ParseConfigText(ctx, node, text, path, kind);
}

std::string GetTextForFile(RunContext& ctx, ConfigNode* node, const std::string& path) {
  const RunOptions& runOptions = node->GetContext().State<ConfigState>().runOptions;
  const std::string old = ReadFileIfExists(path).value_or("");
  const CfgComments comments(old);
  // The options only point to the comments, which must live until the text is made.
  CfgTextOptions options{.comments = &comments};
  if (!runOptions.IsEmpty()) options.runOptions = &runOptions;
  return ToConfigText(ctx, node, options);
}

void WriteConfigFile(RunContext& ctx, ConfigNode* node, const sstring& path) {
  if (path.ends_with(' ')) throw Error("$lang_messages.ERROR_CONFIG_NAME_ENDS_IN_SPACE");
  // This has to come before the replacement, as it reads the old file at the same path.
  const std::string text = GetTextForFile(ctx, node, path);
  FileReplacement file(path, PermissionsOption(node->GetContext(), "security.profile_permissions", 0644));
  file.Write(text);
  file.Finish();
}
