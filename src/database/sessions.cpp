/*
 * Splits page views into sessions, then describes the views of a single session. FindSessions
 * sorts the vector in place and cuts it into runs; FindVisits walks one run for places and
 * durations. A FoundSession holds a position and a count instead of the views, so the vector must
 * stay in the order that FindSessions gave it for as long as the sessions are in use.
 */
#include "database/sessions.h"

#include <algorithm>

#include "engine/tables/sort_entries.h"

namespace {

// By owner, time and load order. Most logs give them in the order of time.
void SortViews(std::vector<PageView>& views) {
  std::vector<PageView> room;
  const auto sortBy = [&](auto key) {
    if (!std::ranges::is_sorted(views, {}, key)) SortByKey(views, room, key);
  };
  // The least important key goes first: each later sort has to leave equal keys in the order they
  // had, so this relies on SortByKey being stable.
  sortBy(&PageView::loadOrder);
  sortBy(&PageView::time);
  sortBy(&PageView::owner);
}

FoundSession BeginSession(const std::vector<PageView>& views, uint64_t first) {
  const PageView& view = views[first];
  return {.first = first, .count = 1, .begin = view.time, .end = view.endTime, .lastPage = view.page};
}

bool Continues(const FoundSession& session, const PageView& view, const SessionRules& rules) {
  // This comes before the logout and timeout rules, so neither splits such a span. It also keeps
  // the unsigned subtraction below from wrapping.
  if (view.time < session.end) return true;  // within the time of a session that was too long
  if (rules.logoutPage != 0 && session.lastPage == rules.logoutPage) return false;
  // With a timeout of 1800 and an end at 1000, a view at 2800 still belongs to the session and one
  // at 2801 begins the next.
  return rules.timeout == 0 || view.time - session.end <= rules.timeout;
}

}  // namespace

std::vector<FoundSession> FindSessions(std::vector<PageView>& views, const SessionRules& rules) {
  SortViews(views);
  std::vector<FoundSession> sessions;
  for (uint64_t i = 0; i < views.size(); i++) {
    const PageView& view = views[i];
    if (i == 0 || view.owner != views[i - 1].owner || !Continues(sessions.back(), view, rules)) {
      sessions.push_back(BeginSession(views, i));
      continue;
    }
    FoundSession& session = sessions.back();
    session.count++;
    // A view inside a longer span is counted, but leaves end and last page alone. With equal ends
    // the later view gives the last page.
    if (view.endTime < session.end) continue;
    session.end = view.endTime;
    session.lastPage = view.page;
  }
  // The length is known only after the last view has joined. Sessions that are too long are marked
  // here and stay in the result.
  for (FoundSession& session : sessions)
    session.isTooLong = rules.longestDuration != 0 && session.end - session.begin > rules.longestDuration;

  std::ranges::sort(sessions, [&](const FoundSession& a, const FoundSession& b) {
    return a.end != b.end ? a.end < b.end : views[a.first].loadOrder < views[b.first].loadOrder;
  });
  return sessions;
}

void FindVisits(const std::vector<PageView>& views, const FoundSession& session, const SessionRules& rules,
                std::vector<Visit>& visits) {
  // The session needs at least one view, as visits[last] is written even after an empty loop.
  visits.assign(session.count, {});
  uint32_t place = 0;
  uint64_t last = 0;  // page view that is no reload
  for (uint64_t i = 0; i < session.count; i++) {
    const PageView& view = views[session.first + i];
    // Compares with the view directly before, even if that was a reload itself, so A, A, A is one
    // visit. The test of i keeps it from looking into the session before.
    bool isReload = i != 0 && rules.removeReloads && view.page != 0 && view.page == (&view)[-1].page;
    if (isReload) continue;
    // Time spent on reloads goes to the visit they repeat: A at 0, A at 10 and B at 30 give A 30
    // seconds. The last visit keeps 0.
    if (i != 0) visits[last].duration = view.time - views[session.first + last].time;
    visits[i].place = ++place;
    last = i;
  }
  visits[last].isLast = true;
}
