/*
 * Joins the enabled local entries of a "log.source" node into one source and reads their files one
 * after another. Open comes first, since it fixes the list of paths that Read walks through. Read
 * closes each file it has finished, and Close is for one that is still open when reading stops
 * early.
 */
#include "logsource/log_source.h"

#include <cstdio>
#include <vector>

#include "config/config_node.h"
#include "config/node_access.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "logsource/local_files.h"

namespace {

// Plain files of this machine.
class LocalFiles : public LogSource {
 public:
  explicit LocalFiles(std::vector<ConfigNode*> entries) : entries(std::move(entries)) {}

  void Open(RunContext& ctx) override {
    paths = ListFiles(ctx);
    current = 0;
    // Having no entries at all is no error. Entries that lead to no file are one, unless the
    // option allows it, and the message names only the first.
    if (paths.empty() && !entries.empty() && !GetOptionBool(ctx, "log.processing.allow_empty_log_source", false)) {
      RaiseMessage(ctx, "$lang_messages.ERROR_LOG_FILE_DOES_NOT_EXIST", {GetNodeString(ctx, entries[0], "pathname")});
    }
  }

  std::vector<sstring> ListFiles(RunContext& ctx) override {
    std::vector<sstring> files;
    for (ConfigNode* entry : entries) {
      for (sstring& path : FindLocalLogFiles(ctx, entry)) files.push_back(std::move(path));
    }
    return files;
  }

  size_t Read(RunContext& ctx, char* buffer, size_t size) override {
    atFileStart = false;
    while (current < paths.size()) {
      if (!file) {
        file = OpenFile(ctx, paths[current], "r");
        atFileStart = true;
      }
      // fread stops at the end of the file, so a block has data of one file only. An empty file is
      // closed and the loop goes on, which leaves atFileStart true for the next file that has
      // data.
      size_t n = std::fread(buffer, 1, size, file);
      if (n > 0) return n;
      // The test at the top of the loop relies on the pointer being null after this.
      CloseFile(ctx, file);
      current++;
    }
    return 0;
  }

  bool IsAtFileStart() const override { return atFileStart; }
  void Close(RunContext& ctx) override {
    if (file) CloseFile(ctx, file);
  }
  sstring GetReadingMessage(RunContext&) override { return "Reading log files"; }
  sstring GetTypeName() const override { return current < paths.size() ? paths[current] : sstring(); }
  double GetTotalSize(RunContext& ctx) override {
    double size = 0;
    for (const sstring& path : paths) size += static_cast<double>(GetFileSize(ctx, path));
    return size;
  }

 private:
  std::vector<ConfigNode*> entries;  // of "log.source"
  std::vector<sstring> paths;
  size_t current = 0;
  FILE* file = nullptr;
  bool atFileStart = false;
};

}  // namespace

std::unique_ptr<LogSource> CreateLogSourcesFromNode(RunContext& ctx, ConfigNode* node, bool) {
  std::vector<ConfigNode*> entries;
  for (ConfigNode* entry : node->Subnodes(ctx)) {
    ConfigNode* disabled = entry->FindSubnode(ctx, "disabled");
    // This comes before the type is checked, so a disabled entry of an unknown type raises
    // nothing.
    if (disabled && disabled->GetBoolValue(ctx)) continue;
    sstring type = GetNodeString(ctx, entry, "type");
    if (!(type == "local")) RaiseText(ctx, "Unknown log source type '" + type + "'");
    entries.push_back(entry);
  }
  return std::make_unique<LocalFiles>(std::move(entries));
}
