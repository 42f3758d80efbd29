#include "database/sessions.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

namespace {

using testing::ElementsAre;

constexpr uint32_t logout = 9;
constexpr SessionRules rules = {.timeout = 1800, .longestDuration = 7200, .removeReloads = true, .logoutPage = logout};

PageView View(uint32_t visitor, uint32_t minute, uint32_t page, uint64_t loadOrder) {
  return {.owner = visitor,
          .visitor = visitor,
          .page = page,
          .time = minute * 60,
          .endTime = minute * 60,
          .loadOrder = loadOrder};
}

// Each session as "first load order: pages (minutes to the next)", a reload in brackets.
std::vector<std::string> Describe(std::vector<PageView> views, const SessionRules& rules) {
  std::vector<std::string> sessions;
  std::vector<Visit> visits;
  for (const FoundSession& session : FindSessions(views, rules)) {
    std::string text = std::to_string(views[session.first].loadOrder) + ":";
    FindVisits(views, session, rules, visits);
    for (size_t i = 0; i < session.count && !session.isTooLong; i++) {
      std::string page = std::to_string(views[session.first + i].page);
      if (visits[i].place == 0) {
        text += " [" + page + "]";
      } else {
        text += " " + page + (visits[i].isLast ? "." : "(" + std::to_string(visits[i].duration / 60) + ")");
      }
    }
    sessions.push_back(text + (session.isTooLong ? " too long" : ""));
  }
  return sessions;
}

TEST(Sessions, AreWhatAVisitorViewsWithoutALongPause) {
  // One visitor over midnight, reloading a page.
  std::vector<PageView> night = {View(1, 1430, 1, 1), View(1, 1438, 2, 2), View(1, 1445, 3, 3), View(1, 1450, 3, 4),
                                 View(1, 1480, 1, 5)};
  EXPECT_THAT(Describe(night, rules), ElementsAre("1: 1(8) 2(7) 3(35) [3] 1."));
  SessionRules keepsReloads = rules;
  keepsReloads.removeReloads = false;
  EXPECT_THAT(Describe(night, keepsReloads), ElementsAre("1: 1(8) 2(7) 3(5) 3(30) 1."));

  // A pause as long as the time-out goes on, a longer one does not. The end decides about the order.
  EXPECT_THAT(Describe({View(1, 0, 1, 1), View(1, 30, 2, 2), View(1, 61, 3, 3), View(2, 40, 1, 4)}, rules),
              ElementsAre("1: 1(30) 2.", "4: 1.", "3: 3."));
  SessionRules noTimeout = rules;
  noTimeout.timeout = 0;
  EXPECT_THAT(Describe({View(1, 0, 1, 1), View(1, 110, 2, 2)}, noTimeout), ElementsAre("1: 1(110) 2."));

  // Logging out ends the session. Pages of one second keep the order of the log.
  EXPECT_THAT(
      Describe({View(1, 0, 5, 1), View(1, 0, logout, 2), View(1, 0, 3, 3), View(1, 0, 5, 4), View(1, 0, 3, 5)}, rules),
      ElementsAre("1: 5(0) 9.", "3: 3(0) 5(0) 3."));

  // Two hours are allowed, also with a reload at the end.
  std::vector<PageView> longOne;
  for (uint32_t i = 0; i <= 5; i++) longOne.push_back(View(1, i * 24, 1 + i, i + 1));
  EXPECT_THAT(Describe(longOne, rules), ElementsAre("1: 1(24) 2(24) 3(24) 4(24) 5(24) 6."));
  longOne.push_back(View(1, 121, 6, 7));
  EXPECT_THAT(Describe(longOne, rules), ElementsAre("1: too long"));

  // Without pages nothing is a reload.
  EXPECT_THAT(Describe({View(1, 0, 0, 1), View(1, 5, 0, 2)}, rules), ElementsAre("1: 0(5) 0."));
}

}  // namespace
