#pragma once

#include <string>

#include "database/sessions.h"

class DatabaseFiles;

// In the directory of the database: says how far the sessions go.
inline constexpr const char* sessionMarkName = "session_table_info.cfg";

// The columns of the main table that sessions are made from, and the rules.
struct SessionSource {
  std::string event;  // 1 in the rows that are page views
  std::string dateTime = "date_time";
  std::string visitor;
  std::string page;       // may be empty
  std::string sessionId;  // where the log gives session ids; may be empty
  SessionRules rules;
  size_t mostInMemory = 4 << 20;  // page views; more are sorted on disk

  // What the sessions depend on, as a text.
  std::string Describe() const;
};

// The table `sessions` has a row for each page view of a session:
//
//   loadorder                           of its row in the main table
//   ssession_id                         the number of the session's first row, from 1, or the id that the log gives
//   ssession_sequence_id                its place in the session, from 1
//   ssession_date_time
//   ssession_events                     1
//   ssession_page, ssession_user        items
//   ssession_users                      the user again
//   ssession_duration                   seconds until the next page of the session
//   ssession_entrances, ssession_exits  1 for the first and the last page
//   ssession_begin, ssession_end        of the session
//
// A reload counts nowhere: its place, event, duration, entrance and exit are 0. Of a session that was too long there is
// one row, with begin, end, user and last page; all else is 0, but for an id from the log, which is negative then. The
// rows of a session stand together. The sessions are in the order of their ends, so an update needs to make anew only
// the last ones.
void UpdateSessionTable(DatabaseFiles& files, const SessionSource& source);
// The rows of the main table, from the first one on, that the next update will not read.
uint64_t CountCoveredRows(DatabaseFiles& files, const SessionSource& source);
