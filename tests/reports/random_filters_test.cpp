/*
 * Compares the search for entries with a second, simple judgement of the same filters. Sixty
 * random entries are written to a log and loaded into a database of each type under test, while
 * the same entries stay in memory. ConditionMaker then builds random conditions, each as a filter
 * text and as a function that decides about one entry in memory. The rows that FindEntries returns
 * for the text have to be those for which the function holds. Fixed seeds make every run use the
 * same entries and conditions.
 */
#include <fnmatch.h>

#include <ctime>
#include <fstream>
#include <functional>
#include <map>
#include <random>

#include "base/dates.h"
#include "database/derived_tables.h"
#include "database/server/server_tables.h"
#include "loading/database_loader.h"
#include "loading/log_run_fixture.h"
#include "reports/entry_search.h"
#include "support/database_types.h"

namespace {

struct Entry {
  int64_t time;
  std::string host, page;
  int views;
  double size;
  // Sessions count from 0; -1 marks an entry without page views, which belongs to none.
  int session = -1;
};

constexpr int64_t minute = 60, hour = 3600, day = 86'400;
constexpr int64_t sessionTimeout = 2 * hour;

// What a condition says, and whether it holds for an entry.
struct Condition {
  std::string text;
  std::function<bool(const Entry&)> holds;
};

class ConditionMaker {
 public:
  ConditionMaker(const std::vector<Entry>& entries, int64_t now) : entries(entries), now(now) {}

  // Half of the conditions above depth 0 are single ones; the others combine smaller ones with
  // "not", "or", a comma or "and", where the comma means "and". At depth 0 only kinds below 4 can
  // come up, which ends the recursion. The functions keep copies of their parts, because a and b
  // end with this call.
  Condition Make(int depth) {
    const int kind = Choose(depth > 0 ? 8 : 4);
    if (kind < 4) return MakeSingle();
    const Condition a = Make(depth - 1);
    if (kind == 4) return {"not (" + a.text + ")", [a](const Entry& entry) { return !a.holds(entry); }};
    const Condition b = Make(depth - 1);
    if (kind == 5) {
      return {"(" + a.text + " or " + b.text + ")", [a, b](auto& entry) { return a.holds(entry) || b.holds(entry); }};
    }
    return {"(" + a.text + (kind == 6 ? ", " : " and ") + b.text + ")",
            [a, b](auto& entry) { return a.holds(entry) && b.holds(entry); }};
  }

 private:
  int Choose(int count) { return static_cast<int>(random() % count); }
  template <size_t count>
  std::string OneOf(const char* const (&texts)[count]) {
    return texts[Choose(count)];
  }

  Condition MakeSingle() {
    switch (Choose(9)) {
      case 0:
        return Choose(2) ? Condition{"true", [](auto&) { return true; }}
                         : Condition{"false", [](auto&) { return false; }};
      case 1: {
        const std::string item = OneOf({"/", "/a/", "/a/b/", "/a/b/1", "/2", "/nowhere/"});
        return {"page within '" + item + "'", [item](auto& entry) {
                  // A name with a closing slash is a directory and takes in all below it; any
                  // other is one page.
                  return item.ends_with('/') ? entry.page.starts_with(item) : entry.page == item;
                }};
      }
      case 2: {
        const std::string pattern = OneOf({"*", "/a/*", "*/1", "/?", "/nowhere*"});
        return {"page matches '" + pattern + "'", [pattern](auto& entry) { return Matches(pattern, entry.page); }};
      }
      case 3: {
        const std::string host = OneOf({"h0", "h1", "h2", "nobody"});
        return {"host matches_regexp '^" + host + "$'", [host](auto& entry) { return entry.host == host; }};
      }
      case 4:
        // Sizes and their limits are multiples of 0.5, which a double holds exactly, so testing
        // them for equality is sound. The limits reach 4, while no size is above 3.5.
        return Choose(2) ? Compare("views", &Entry::views, Choose(3)) : Compare("size", &Entry::size, Choose(9) * 0.5);
      case 5:
        return MakeSession();
      default:
        return MakeTime();
    }
  }

  static bool Matches(const std::string& pattern, const std::string& text) {
    return fnmatch(pattern.c_str(), text.c_str(), 0) == 0;
  }

  template <class Number>
  Condition Compare(const std::string& field, Number Entry::*value, Number limit) {
    const std::string comparison = OneOf({"<", "<=", ">", ">="});
    return {field + " " + comparison + " " + std::to_string(limit), [=](const Entry& entry) {
              const Number number = entry.*value;
              // A second character can only be the equals sign; the first one gives the direction.
              return (comparison.size() == 2 && number == limit) ||
                     (comparison[0] == '<' ? number < limit : number > limit);
            }};
  }

  // Of the day or the minute of an entry, or of one second.
  Condition MakeTime() {
    // The second number cuts the formatted time to the precision of the period: 11 characters for
    // 29/Feb/2024, 17 with hour and minute, 20 with seconds.
    constexpr std::pair<int64_t, size_t> lengths[] = {{day, 11}, {minute, 17}, {1, 20}};  // also of their texts
    const auto [length, lengthOfText] = lengths[Choose(3)];
    const int64_t time = entries[Choose(static_cast<int>(entries.size()))].time;
    // The period from first to last includes both ends. For a day picked by an entry on 29
    // February 2024 it runs from 1709164800 to 1709251199. A comparison treats the text as this
    // whole period: < ends before first, <= reaches to last, > begins after last, >= begins at
    // first.
    const int64_t first = time - time % length, last = first + length - 1;
    const std::string text = std::string(FormatLogDateTime(first)).substr(0, lengthOfText);
    auto isDuring = [](int64_t begin, int64_t end) {
      return [=](const Entry& entry) { return entry.time >= begin && entry.time <= end; };
    };
    switch (Choose(8)) {
      case 0:
        return {"date_time within '" + text + "'", isDuring(first, last)};
      case 1: {
        const int days = Choose(5) + 1;
        // Today counts as one of the days and is taken to its end, so recentdays:1 is just today.
        return {"recentdays:" + std::to_string(days),
                isDuring(now - now % day - (days - 1) * day, now - now % day + day - 1)};
      }
      case 2:
        // The difference leads back to the exact second of the entry, whatever period was chosen
        // above.
        return {"date_time >= now() - " + std::to_string(now - time), isDuring(time, INT64_MAX)};
      case 3:
        return {"daterange:" + text + "-" + text, isDuring(first, last)};
      case 4:
        return {"date_time < '" + text + "'", isDuring(0, first - 1)};
      case 5:
        return {"date_time <= '" + text + "'", isDuring(0, last)};
      case 6:
        return {"date_time > '" + text + "'", isDuring(last + 1, INT64_MAX)};
      default:
        return {"date_time >= '" + text + "'", isDuring(first, INT64_MAX)};
    }
  }

  // What it says holds for all page views of the session.
  Condition MakeSession() {
    // Entries are in order of time and emplace keeps what is there, so each session is left with
    // its first entry. Those without a session share the key -1.
    std::map<int, const Entry*> firstOfSession;
    for (const Entry& entry : entries) firstOfSession.emplace(entry.session, &entry);
    // May be one longer than there are sessions because of the key -1, but is never too short for
    // their numbers.
    std::vector<bool> chosen(firstOfSession.size());
    std::string text;
    if (Choose(2)) {
      const std::string pattern = OneOf({"/a/*", "/2", "/nowhere"});
      text = "session contains '" + pattern + "'";
      for (const Entry& entry : entries) {
        if (entry.session != -1 && Matches(pattern, entry.page)) chosen[entry.session] = true;
      }
    } else {
      const int64_t dayOfBegin = entries[Choose(static_cast<int>(entries.size()))].time / day;
      text = "session start '" + std::string(FormatLogDateTime(dayOfBegin * day)).substr(0, 11) + "'";
      for (auto& [session, first] : firstOfSession) {
        // Only the first entry decides: a session that runs past midnight belongs to the day it
        // began.
        if (session != -1) chosen[session] = first->time / day == dayOfBegin;
      }
    }
    // An entry without a session never passes this, and so passes its opposite.
    return {text, [chosen](const Entry& entry) { return entry.session != -1 && chosen[entry.session]; }};
  }

  const std::vector<Entry>& entries;
  const int64_t now;
  std::mt19937 random{1};
};

class RandomFiltersTest : public LogRunTest, public testing::WithParamInterface<const char*> {
 protected:
  RandomFiltersTest() {
    SetUpProfileWithSessions();
    // A line of the log has date, time, host, page, views and size, which makes size the sixth
    // column.
    Set("log.fields.size.index", "6");
    Set("database.fields.size.type", "float");
    // The database has to split sessions by the same limit as MakeEntries, or the expected rows
    // would differ.
    Set("statistics.miscellaneous.session_timeout", std::to_string(sessionTimeout));
    for (const auto& [option, value] : GetServerOptions(GetParam())) Set("database.options.server." + option, value);
    MakeEntries();
    Load();
  }

  void MakeEntries() {
    std::mt19937 random{2};
    const char* const pages[] = {"/a/b/1", "/a/b/2", "/a/1", "/2", "/3"};
    int64_t time = 1'709'210'000;  // 29 February 2024, in the afternoon
    std::map<std::string, const Entry*> lastViews;
    int sessions = 0;
    // lastViews points into this vector, so it must not grow beyond what is reserved; the number
    // has to match the loop below.
    entries.reserve(60);
    for (int i = 0; i < 60; i++) {
      time += static_cast<int64_t>(random() % (3 * hour));
      Entry& entry = entries.emplace_back(Entry{.time = time,
                                                .host = "h" + std::to_string(random() % 3),
                                                .page = pages[random() % std::size(pages)],
                                                .views = random() % 4 > 0,
                                                .size = static_cast<double>(random() % 8) * 0.5});
      // About a quarter of the entries are no page views. They neither begin a session nor keep
      // one going.
      if (entry.views == 0) continue;
      const Entry*& last = lastViews[entry.host];
      // A gap of exactly two hours still continues the session of the host; one second more begins
      // a new one.
      entry.session = last && time - last->time <= sessionTimeout ? last->session : sessions++;
      last = &entry;
    }
  }

  void Load() {
    std::ofstream log(directory + "a.log");
    for (const Entry& entry : entries) {
      // Holds the 19 characters of a time such as 2024-02-29 12:33:20 and the closing zero.
      char text[20];
      const time_t seconds = entry.time;
      strftime(text, sizeof text, "%F %T", gmtime(&seconds));
      log << text << ' ' << entry.host << ' ' << entry.page << ' ' << entry.views << ' ' << entry.size << '\n';
    }
    // Closed first, so that all lines are in the file when it is read.
    log.close();
    DatabaseLoader loader(GetCurrentProfile(ctx), ReadMode::All);
    LogReading reading(GetCurrentProfile(ctx), ReadMode::All);
    bool goesOn = true;
    ReadIntoDatabase(GetCurrentProfile(ctx), loader, reading, goesOn);
    loader.Finish();
    UpdateDerivedTables(loader.GetDatabase());
    UpdateServerTables(loader.GetDatabase());
  }

  std::vector<Entry> entries;
};

INSTANTIATE_FOR_DATABASE_TYPES(RandomFiltersTest);

TEST_P(RandomFiltersTest, ChooseTheEntriesForWhichTheyHold) {
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
  const DerivedTablesInUse inUse(database, DerivedTablesInUse::AllRows);
  // Lies ten hours after the last entry, so today may be a day without entries.
  const int64_t now = entries.back().time + 10 * hour;
  ConditionMaker maker(entries, now);
  // Stops at the first condition that fails, as its text is enough to look into.
  for (int i = 0; i < 1000 && !HasFailure(); i++) {
    const Condition condition = maker.Make(4);
    std::vector<rownum_t> expected;
    // Rows are numbered from 0 in the order of the log, the order in which they were written and
    // loaded.
    for (size_t row = 0; row < entries.size(); row++) {
      if (condition.holds(entries[row])) expected.push_back(row);
    }
    EXPECT_EQ(FindEntries(database, {.filters = condition.text, .now = now}, {}).rows, expected) << condition.text;
  }
}

}  // namespace
