#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "base/errors.h"
#include "config/messages.h"
#include "config/profile.h"
#include "logs/sources/log_data_reader.h"
#include "logs/sources/seen_data.h"
#include "support/error_of.h"
#include "support/scratch_directory.h"
#include "support/test_context.h"
#include "support/test_profile.h"

class LogSourceTest : public testing::Test, protected TestContext {
 protected:
  LogSourceTest() { SetUpTestProfile(ctx, {{"log.source.0.type", "local"}}); }

  void Set(const std::string& option, std::string_view value) { SetNodeString(state.profile, option, value); }
  // The name of a file or a pattern, in the test's directory.
  void SetPath(const std::string& name) { Set("log.source.0.pathname", directory + name); }

  std::unique_ptr<LogSource> CreateSources(ReadMode mode) {
    ConfigNode* sources = state.profile->GetSubnodeByPath("log.source");
    return CreateLogSourcesFromNode(&GetCurrentProfile(ctx), sources, mode);
  }
  // The text of each file that the sources deliver; an error message alone when it cannot be read.
  std::vector<std::string> Read(ReadMode mode = ReadMode::Once, size_t blockSize = 100'000) {
    try {
      auto source = CreateSources(mode);
      LogDataReader reader(*source);
      return Read(reader, blockSize);
    } catch (const Error& error) {
      return {GetErrorText(ctx, error)};
    }
  }
  static std::vector<std::string> Read(LogDataReader& reader, size_t blockSize = 100'000) {
    std::vector<std::string> files;
    std::string block(blockSize, '\0');
    while (reader.NextFile()) {
      std::string& text = files.emplace_back();
      while (size_t n = reader.Read(block.data(), blockSize)) text.append(block, 0, n);
      size_t unfinished = reader.LeavesLastLine() ? text.size() - (text.rfind('\n') + 1) : 0;
      text.resize(text.size() - unfinished);
      reader.MarkProcessed(unfinished);
    }
    return files;
  }

  // What a run finds that builds or updates the database, without the files that have nothing new.
  std::vector<std::string> Run(ReadMode mode) {
    GetCurrentProfile(ctx).GetDatabaseInfo().Refresh();  // another process: only what was saved counts
    auto files = Read(mode);
    std::erase(files, "");
    return files;
  }
  std::vector<std::string> Build() {
    auto files = Run(ReadMode::All);
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    return files;
  }
  std::vector<std::string> Update() {
    auto files = Run(ReadMode::New);
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    return files;
  }

  // What the last run says that it could not read.
  std::string FindMissingData() {
    return ErrorOf([&] { CheckMissingLogSources(ctx); });
  }

  void Append(const std::string& name, const std::string& text) {
    std::ofstream(directory + name, std::ios::app) << text;
  }
  static std::string MakeLines(const std::string& name, size_t count) {
    std::string lines;
    for (size_t i = 0; i < count; i++) lines += name + " " + std::to_string(i) + "\n";
    return lines;
  }

  ScratchDirectory directory;
};
