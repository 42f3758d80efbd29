#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "reports/element_answer.h"

struct Session;

// The numbers of some sessions, as the columns of reports show them.
struct SessionNumbers {
  void AddSession(const Session& session);
  void AddUp(const SessionNumbers& others);
  ReportCell GetCell(SessionNumber number) const;

  uint64_t sessions = 0;
  uint64_t visitors = 0;
  uint64_t pageViews = 0;
  uint64_t pagesWithTime = 0;  // which have a next page
  int64_t duration = 0;        // in seconds
};

// The numbers of the sessions of each item: of each page, visitor or day. They are small and each kind lies close
// together, since whoever counts spends most of his time on finding them in memory.
class ItemNumbers {
 public:
  // Without times there are only sessions and page views.
  ItemNumbers(size_t itemCount, bool hasTimes);

  void AddSession(uint32_t item) { sessions[item]++; }
  void AddSession(uint32_t item, const Session& session);
  void AddPageView(uint32_t item) { pageViews[item]++; }
  void AddTime(uint32_t item, int64_t seconds) {
    pagesWithTime[item]++;
    duration[item] += seconds;
  }
  void SetVisitors(std::vector<uint32_t> ofItems) { visitors = std::move(ofItems); }
  void AddUp(const ItemNumbers& others);

  bool HasSessions(uint32_t item) const { return sessions[item] > 0; }
  SessionNumbers Get(uint32_t item) const;
  size_t GetMemory() const;

 private:
  std::vector<uint32_t> sessions, pageViews, pagesWithTime, visitors;
  std::vector<int64_t> duration;
};
