#include "reports/session_numbers.h"

#include <algorithm>
#include <functional>

#include "reports/chosen_sessions.h"

namespace {

ReportCell Divide(double number, uint64_t divider) {
  return divider == 0 ? ReportCell() : ReportCell::OfFloat(number / static_cast<double>(divider));
}

template <class Number>
void AddAll(std::vector<Number>& sums, const std::vector<Number>& numbers) {
  std::ranges::transform(sums, numbers, sums.begin(), std::plus());
}

}  // namespace

void SessionNumbers::AddSession(const Session& session) {
  sessions++;
  pageViews += session.pages.size();
  pagesWithTime += session.pages.size() - 1;
  duration += session.GetDuration();
}

void SessionNumbers::AddUp(const SessionNumbers& others) {
  sessions += others.sessions;
  visitors += others.visitors;
  pageViews += others.pageViews;
  pagesWithTime += others.pagesWithTime;
  duration += others.duration;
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
      return Divide(static_cast<double>(duration), pagesWithTime);
    case SessionNumber::None:
      break;
  }
  return {};
}

ItemNumbers::ItemNumbers(size_t itemCount, bool hasTimes)
    : sessions(itemCount),
      pageViews(itemCount),
      pagesWithTime(hasTimes ? itemCount : 0),
      duration(pagesWithTime.size()) {}

void ItemNumbers::AddSession(uint32_t item, const Session& session) {
  const auto pages = static_cast<uint32_t>(session.pages.size());
  sessions[item]++;
  pageViews[item] += pages;
  pagesWithTime[item] += pages - 1;
  duration[item] += session.GetDuration();
}

void ItemNumbers::AddUp(const ItemNumbers& others) {
  AddAll(sessions, others.sessions);
  AddAll(pageViews, others.pageViews);
  AddAll(pagesWithTime, others.pagesWithTime);
  AddAll(duration, others.duration);
}

SessionNumbers ItemNumbers::Get(uint32_t item) const {
  const auto get = [item](const auto& numbers) { return numbers.empty() ? 0 : numbers[item]; };
  return {.sessions = sessions[item],
          .visitors = get(visitors),
          .pageViews = pageViews[item],
          .pagesWithTime = get(pagesWithTime),
          .duration = get(duration)};
}

size_t ItemNumbers::GetMemory() const {
  return sizeof(uint32_t) * (sessions.size() + pageViews.size() + pagesWithTime.size()) +
         sizeof(int64_t) * duration.size();
}
