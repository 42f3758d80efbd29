/*
 * Runs log files through the reading of a profile and keeps the entries that come out as plain
 * texts. A test gives its options to SetUpProfile, writes files ending in .log into directory and
 * calls Run, which hands a RecordingSink to ReadAllLogSources and returns one text for each entry.
 * What became of the lines is left in counts.
 */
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
    // The values stand in the order of the profile's database fields, whatever the order of the
    // columns in the log.
    for (size_t i = 0; i < entry.GetProfile().GetDatabaseFields().GetNumFields(); i++) {
      if (i > 0) text += ' ';
      text += entry.GetValueForDatabaseField(static_cast<int>(i));
    }
  }
  std::vector<std::string> entries;
};

class LogRunTest : public testing::Test, protected ItemTextsContext {
 protected:
  // Sets the source after the options, so a test that reads other files has to change
  // log.source.0.pathname with Set afterwards.
  void SetUpProfile(std::initializer_list<std::pair<std::string_view, std::string_view>> options) {
    SetUpTestProfile(ctx, options);
    Set("log.source.0.type", "local");
    Set("log.source.0.pathname", directory + "*.log");
  }
  // For lines such as "2024-03-01 10:00:00 host /page 1", where the 1 is a page view, with sessions.
  void SetUpProfileWithSessions() {
    installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");
    SetUpProfile({{"log.fields.date.index", "1"},
                  {"log.fields.time.index", "2"},
                  {"log.fields.host.index", "3"},
                  {"log.fields.page.type", "page"},
                  {"log.fields.page.index", "4"},
                  {"log.fields.page.hierarchy_dividers", "/"},
                  {"log.fields.views.index", "5"},
                  {"log.field_options.sessions_event_field", "views"},
                  {"log.field_options.sessions_visitor_id_field", "host"},
                  {"log.field_options.sessions_page_field", "page"},
                  {"statistics.miscellaneous.session_timeout", "1800"},
                  {"database.fields.date_time.suppress_bottom", "3"},
                  {"database.fields.host", ""},
                  {"database.fields.page.suppress_bottom", "9"},
                  {"database.fields.views.type", "int"},
                  {"database.fields.ssession_events.type", "int"},
                  {"database.fields.ssession_events.log_field", "views"}});
  }
  void Set(std::string_view path, std::string_view value) { SetNodeString(state.profile, path, value); }
  // An error takes the place of the entries: those recorded before it are dropped, its text is the
  // only element, and counts keeps its earlier values.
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
