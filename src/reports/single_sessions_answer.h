#pragma once

#include "reports/session_answers.h"

// Single sessions, the newest first. Each row also has
//
//   begin = "05/Mar/2024 14:03:09"
//   pages = { 0 = { time = "05/Mar/2024 14:03:09" page = "/docs/" { label = "/docs/" } duration = 12 } ... }
//
// where the last page has no duration. A file has a row for each page.
class SingleSessionsAnswer final : public SessionAnswer {
 public:
  using SessionAnswer::SessionAnswer;

  void TakeTotals() override;
  void GiveRows(const TakeRow& takeRow) override;
  std::vector<ReportColumn> GetFileColumns() const override;
  void GiveFileRows(const TakeRow& takeRow) override;
  uint64_t GetRowCount() const override { return sessions.GetCount(); }
  void WriteMoreOfRow(ConfigNode* row) const override;

 private:
  struct alignas(cacheLine) PartOfThread {
    FirstRows sessions;
  };

  void Add(size_t thread, const Session& session, rownum_t firstRow) override;

  std::optional<ItemSet> foundVisitors;      // by a search
  FirstRows sessions{true, element.endRow};  // by the time of their begin; the rows are those of ChosenSessions
  std::vector<PartOfThread> parts{threads, {sessions}};
  Session shown;  // that was given last
};
