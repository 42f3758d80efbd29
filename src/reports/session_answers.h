#pragma once

#include <optional>

#include "base/threads.h"
#include "engine/tables/distinct_values.h"
#include "engine/tables/row_order.h"
#include "reports/chosen_sessions.h"
#include "reports/element_answer.h"
#include "reports/session_numbers.h"
#include "reports/table_answer.h"
#include "reports/time_axis.h"

class SQLDatabase;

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
  // Gets all chosen sessions, from several threads at once, each with a number below `threads`.
  virtual void Add(size_t thread, const Session& session, rownum_t firstRow) = 0;

  RunContext& ctx;
  ReportFields& fields;
  const ReportElement& element;
  const ChosenSessions chosen;
  size_t threads = GetThreadCount();  // that count

 private:
  SessionNumbers all;
  std::optional<TimeAxis> axis;
  std::vector<uint64_t> sessionsOfTimes;
  std::vector<uint64_t> sessionsOfHours;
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
  struct alignas(cacheLine) PartOfThread {
    ItemNumbers numbers;
    DistinctValues::Part visitors;
    std::vector<uint32_t> pages;  // of one session
  };

  void Add(size_t thread, const Session& session, rownum_t firstRow) override;
  void AddToDay(const Session& session, PartOfThread& part);
  void AddToPages(const Session& session, PartOfThread& part);

  const Kind kind;
  const FieldItems& items;
  ItemNumbers numbers;
  std::vector<PartOfThread> parts;
  std::optional<TimeAxis> days;
  std::vector<uint32_t> itemsOfDays;
  DistinctValues visitorsOfDays;
  FirstRows shown;  // whose rows are items
};
