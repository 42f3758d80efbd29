#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "foundation/errors.h"
#include "logsource/log_data_reader.h"
#include "support/scratch_directory.h"
#include "support/test_context.h"
#include "support/test_profile.h"

class LogSourceTest : public testing::Test, protected TestContext {
 protected:
  LogSourceTest() { SetUpTestProfile(ctx, {{"log.source.0.type", "local"}}); }

  void Set(const std::string& option, std::string_view value) { SetNodeString(ctx, state.profile, option, value); }
  // The name of a file or a pattern, in the test's directory.
  void SetPath(const std::string& name) { Set("log.source.0.pathname", directory + name); }

  // The text of each file that the sources deliver; an error message alone when it cannot be read.
  std::vector<std::string> Read(ReadMode mode = ReadMode::Once, size_t blockSize = 100'000) {
    std::vector<std::string> files;
    try {
      auto source = CreateLogSourcesFromNode(ctx, &GetCurrentProfile(ctx),
                                             state.profile->GetSubnodeByPath(ctx, "log.source"), mode);
      LogDataReader reader(ctx, *source);
      std::string block(blockSize, '\0');
      while (reader.NextFile()) {
        std::string& text = files.emplace_back();
        while (size_t n = reader.Read(block.data(), blockSize)) text.append(block, 0, n);
        size_t unfinished = reader.LeavesLastLine() ? text.size() - (text.rfind('\n') + 1) : 0;
        text.resize(text.size() - unfinished);
        reader.MarkProcessed(unfinished);
      }
    } catch (const Error& error) {
      return {error.message};
    }
    return files;
  }

  ScratchDirectory directory;
};
