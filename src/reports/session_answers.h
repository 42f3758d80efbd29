#pragma once

#include <optional>

#include "engine/tables/row_order.h"
#include "reports/chosen_sessions.h"
#include "reports/element_answer.h"
#include "reports/table_answer.h"
#include "reports/time_axis.h"

class SQLDatabase;

// The numbers of some sessions, as the columns of reports show them.
struct SessionNumbers {
  void AddSession(const Session& session);
  ReportCell GetCell(SessionNumber number) const;

  uint64_t sessions = 0;
  uint64_t visitors = 0;
  uint64_t pageViews = 0;
  uint64_t pagesWithTime = 0;  // which have a next page
  int64_t duration = 0;        // in seconds
};

// What all reports on sessions have: the sessions that the filter chooses, and their numbers.
class SessionAnswer : public ElementAnswer {
 public:
  SessionAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element, const ReportScope& scope);

  void TakeTotals() override;
  std::vector<ReportCell> GetTotals() const override;
  // Beside the rows:
  //
  //   overview = { sessions = 120 visitors = 80 events = 6.2 duration = 252 }    the last two are those of a session
  //   graph = { ... }                      sessions over time, see TimeAxis
  //   hours = { 0 = 12 ... 23 = 4 }        sessions by the hour in which they began
  void WriteMore(ConfigNode* result) const override;

 protected:
  // Gets all chosen sessions.
  virtual void Add(const Session& session, rownum_t firstRow) = 0;

  RunContext& ctx;
  ReportFields& fields;
  const ReportElement& element;
  const ChosenSessions chosen;
  SessionNumbers all;

 private:
  ItemSet visitors;
  std::optional<TimeAxis> axis;
  std::vector<uint64_t> sessionsOfTimes;
  uint64_t sessionsOfHours[24] = {};
};

// A table of days, pages or visitors with the numbers of their sessions. A session belongs to the day on which it
// began; to its first, its last, or each of its pages; or to its visitor.
class SessionTableAnswer final : public SessionAnswer {
 public:
  SessionTableAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                     const ReportScope& scope);

  void TakeTotals() override;
  void GiveRows(const TakeRow& takeRow) override;
  uint64_t GetRowCount() const override { return shown.GetCount(); }

 private:
  enum Kind { Days, EntryPages, ExitPages, Pages, Visitors };

  void Add(const Session& session, rownum_t firstRow) override;
  void AddDay(const Session& session);
  void AddPages(const Session& session);
  void CountVisitorsOfDays();

  const Kind kind;
  const FieldItems& items;
  std::vector<SessionNumbers> numbers;                // by item
  std::vector<uint64_t> lastSession;                  // the number of the last one that was counted for the page
  std::vector<std::vector<uint32_t>> visitorsOfDays;  // for each session, by the item of its day
  int64_t day = -1;                                   // of the last session, and its item
  uint32_t dayItem = 0;
  FirstRows shown;  // whose rows are items
};
