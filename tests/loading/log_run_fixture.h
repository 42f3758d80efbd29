#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "base/errors.h"
#include "config/database_fields.h"
#include "config/messages.h"
#include "config/profile.h"
#include "loading/entry_sink.h"
#include "loading/log_reading.h"
#include "logs/entries/log_entry.h"
#include "logs/item_texts.h"
#include "support/scratch_directory.h"
#include "support/test_profile.h"

// Keeps the values of the database fields, joined by blanks.
struct RecordingSink : EntrySink {
  void Add(LogEntry& entry) override {
    std::string& text = entries.emplace_back();
    for (size_t i = 0; i < entry.GetProfile().GetDatabaseFields().GetNumFields(); i++) {
      if (i > 0) text += ' ';
      text += entry.GetValueForDatabaseField(static_cast<int>(i));
    }
  }
  std::vector<std::string> entries;
};

class LogRunTest : public testing::Test, protected ItemTextsContext {
 protected:
  void SetUpProfile(std::initializer_list<std::pair<std::string_view, std::string_view>> options) {
    SetUpTestProfile(ctx, options);
    Set("log.source.0.type", "local");
    Set("log.source.0.pathname", directory + "*.log");
  }
  void Set(std::string_view path, std::string_view value) { SetNodeString(state.profile, path, value); }
  std::vector<std::string> Run(ReadMode mode = ReadMode::Once) {
    RecordingSink sink;
    try {
      counts = ReadAllLogSources(GetCurrentProfile(ctx), sink, mode);
    } catch (const Error& error) {
      return {GetErrorText(ctx, error)};
    }
    return sink.entries;
  }

  ScratchDirectory directory;
  LineCounts counts;
};
