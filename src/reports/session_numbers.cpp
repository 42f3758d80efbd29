/*
 * Sums up what sessions have in common for reports, either in one SessionNumbers or in lists with
 * a place for each item. Both add a session by the same rules, since the lists take their numbers
 * from a SessionNumbers of that one session. Sums of several threads or parts are joined with
 * AddUp, and GetCell makes the averages last, from the joined sums.
 */
#include "reports/session_numbers.h"

#include <algorithm>
#include <functional>

#include "reports/chosen_sessions.h"

namespace {

ReportCell Divide(double number, uint64_t divider) {
  return divider == 0 ? ReportCell() : ReportCell::OfFloat(number / static_cast<double>(divider));
}

}  // namespace

// The session must have a page: with none, the subtraction below would wrap around. Visitors stay
// untouched, as one session can't tell whether its visitor was counted before.
void SessionNumbers::AddSession(const Session& session) {
  sessions++;
  pageViews += session.pages.size();
  // The last page has no next one to end its time, so a session of 3 pages adds 3 page views but 2
  // pages with time.
  pagesWithTime += session.pages.size() - 1;
  duration += session.GetDuration();
}

void SessionNumbers::AddUp(const SessionNumbers& others) {
  ForEach(others, [](auto& sum, auto number) { sum += number; });
}

ReportCell SessionNumbers::GetCell(SessionNumber number) const {
  switch (number) {
    case SessionNumber::Sessions:
      return ReportCell::OfInt(static_cast<int64_t>(sessions));
    case SessionNumber::Visitors:
      return ReportCell::OfInt(static_cast<int64_t>(visitors));
    case SessionNumber::PageViews:
      return ReportCell::OfInt(static_cast<int64_t>(pageViews));
    case SessionNumber::PagesASession:
      return Divide(static_cast<double>(pageViews), sessions);
    case SessionNumber::TimeASession:
      return Divide(static_cast<double>(duration), sessions);
    case SessionNumber::TimeAPage:
      // Where all sessions have a single page the divider is 0, and the cell stays empty rather
      // than 0.
      return Divide(static_cast<double>(duration), pagesWithTime);
    case SessionNumber::None:
      break;
  }
  return {};
}

// The list of visitors stays empty until SetVisitors. Without times the two last lists do as well,
// so AddTime must not be called then.
ItemNumbers::ItemNumbers(size_t itemCount, bool hasTimes) {
  lists.sessions.resize(itemCount);
  lists.pageViews.resize(itemCount);
  if (!hasTimes) return;
  lists.pagesWithTime.resize(itemCount);
  lists.duration.resize(itemCount);
}

void ItemNumbers::AddSession(uint32_t item, const Session& session) {
  SessionNumbers numbers;
  numbers.AddSession(session);
  lists.ForEach(numbers, [item](auto& list, auto number) {
    if (!list.empty()) list[item] += number;
  });
}

void ItemNumbers::AddUp(const ItemNumbers& others) {
  lists.ForEach(others.lists, [](auto& sums, const auto& numbers) {
    // This stops at the end of the shorter list, so one that is empty on either side changes
    // nothing.
    std::ranges::transform(sums, numbers, sums.begin(), std::plus());
  });
}

SessionNumbers ItemNumbers::Get(uint32_t item) const {
  SessionNumbers numbers;
  numbers.ForEach(lists, [item](auto& number, const auto& list) { number = list.empty() ? 0 : list[item]; });
  return numbers;
}

size_t ItemNumbers::GetMemory() const {
  size_t bytes = 0;
  // The SessionNumbers is there just to walk through the lists; its own counts are ignored.
  SessionNumbers().ForEach(lists, [&](auto, const auto& list) { bytes += list.size() * sizeof list[0]; });
  return bytes;
}
