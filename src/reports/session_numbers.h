#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "reports/element_answer.h"

struct Session;

// What is counted of sessions: numbers, or lists of them.
template <class Number, class LongNumber>
struct SessionCounts {
  Number sessions{};
  Number visitors{};
  Number pageViews{};
  Number pagesWithTime{};  // which have a next page
  LongNumber duration{};   // in seconds

  // Calls work(count, otherCount) for each of them.
  template <class Others, class Work>
  void ForEach(const Others& others, Work work) {
    work(sessions, others.sessions);
    work(visitors, others.visitors);
    work(pageViews, others.pageViews);
    work(pagesWithTime, others.pagesWithTime);
    work(duration, others.duration);
  }
};

// The numbers of some sessions, as the columns of reports show them.
struct SessionNumbers : SessionCounts<uint64_t, int64_t> {
  void AddSession(const Session& session);
  void AddUp(const SessionNumbers& others);
  ReportCell GetCell(SessionNumber number) const;
};

// The numbers of the sessions of each item: of each page, visitor or day. They are small and each kind lies close
// together, since whoever counts spends most of his time on finding them in memory.
class ItemNumbers {
 public:
  // Without times there are only sessions and page views.
  ItemNumbers(size_t itemCount, bool hasTimes);

  void AddSession(uint32_t item) { lists.sessions[item]++; }
  void AddSession(uint32_t item, const Session& session);
  void AddPageView(uint32_t item) { lists.pageViews[item]++; }
  void AddTime(uint32_t item, int64_t seconds) {
    lists.pagesWithTime[item]++;
    lists.duration[item] += seconds;
  }
  void SetVisitors(std::vector<uint32_t> ofItems) { lists.visitors = std::move(ofItems); }
  void AddUp(const ItemNumbers& others);

  bool HasSessions(uint32_t item) const { return lists.sessions[item] > 0; }
  SessionNumbers Get(uint32_t item) const;
  size_t GetMemory() const;

 private:
  SessionCounts<std::vector<uint32_t>, std::vector<int64_t>> lists;  // empty ones are those that nobody asks for
};
