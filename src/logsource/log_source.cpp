#include "logsource/log_source.h"

#include <glob.h>

#include <cstdio>
#include <vector>

#include "config/config_node.h"
#include "config/node_access.h"
#include "foundation/errors.h"
#include "foundation/files.h"

namespace {

// Plain files of this machine, by path or wildcard pattern.
class LocalFiles : public LogSource {
 public:
  explicit LocalFiles(std::vector<sstring> patterns) : patterns(std::move(patterns)) {}

  void Open(RunContext& ctx) override {
    paths.clear();
    current = 0;
    for (const sstring& pattern : patterns) {
      glob_t found;
      if (glob(pattern.c_str(), 0, nullptr, &found) != 0) {
        RaiseMessage(ctx, "$lang_messages.ERROR_LOG_FILE_DOES_NOT_EXIST", {pattern});
      }
      for (size_t i = 0; i < found.gl_pathc; i++) paths.push_back(found.gl_pathv[i]);
      globfree(&found);
    }
  }

  size_t Read(RunContext& ctx, char* buffer, size_t size) override {
    atFileStart = false;
    while (current < paths.size()) {
      if (!file) {
        file = OpenFile(ctx, paths[current], "r");
        atFileStart = true;
      }
      size_t n = std::fread(buffer, 1, size, file);
      if (n > 0) return n;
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
  std::vector<sstring> patterns;
  std::vector<sstring> paths;
  size_t current = 0;
  FILE* file = nullptr;
  bool atFileStart = false;
};

}  // namespace

std::unique_ptr<LogSource> CreateLogSourcesFromNode(RunContext& ctx, ConfigNode* node, bool) {
  std::vector<sstring> patterns;
  for (ConfigNode* entry : node->Subnodes(ctx)) {
    ConfigNode* disabled = entry->FindSubnode(ctx, "disabled");
    if (disabled && disabled->GetBoolValue(ctx)) continue;
    sstring type = GetNodeString(ctx, entry, "type");
    if (!(type == "local")) RaiseText(ctx, "Unknown log source type '" + type + "'");
    patterns.push_back(GetNodeString(ctx, entry, "pathname"));
  }
  return std::make_unique<LocalFiles>(std::move(patterns));
}
