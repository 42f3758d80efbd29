#pragma once

#include <cstdint>
#include <vector>

// A session is what a visitor looks at without a long pause.
struct SessionRules {
  int64_t timeout = 0;          // a longer pause, in seconds, begins a new session; 0: no pause does
  int64_t longestDuration = 0;  // a longer session is left out; 0: none is
  bool removeReloads = false;
  uint32_t logoutPage = 0;  // ends its session; 0: there is none
};

struct PageView {
  uint32_t owner = 0;  // the page views of one owner make up sessions: the visitor, or the session id of the log
  uint32_t visitor = 0;
  uint32_t page = 0;     // 0 where pages are not known: then there are no reloads
  uint32_t time = 0;     // seconds since 1970
  uint32_t endTime = 0;  // later than `time` only when this stands for a whole session that was too long
  uint64_t loadOrder = 0;
};

// Page views that follow one another in the vector that was split.
struct FoundSession {
  uint64_t first = 0, count = 0;
  uint32_t begin = 0, end = 0;  // times of the first and the last page view
  uint32_t lastPage = 0;
  bool isTooLong = false;
};

// Puts the page views in the order of owner, time and load order, and finds the sessions. These are in the order of
// their ends; those that end in the same second, in the load order of their first page views.
std::vector<FoundSession> FindSessions(std::vector<PageView>& views, const SessionRules& rules);

// What a page view is in its session.
struct Visit {
  uint32_t place = 0;  // from 1; 0 for a reload, which is no visit of its own
  uint32_t duration = 0;
  bool isLast = false;
};
// One for each page view of the session.
void FindVisits(const std::vector<PageView>& views, const FoundSession& session, const SessionRules& rules,
                std::vector<Visit>& visits);
