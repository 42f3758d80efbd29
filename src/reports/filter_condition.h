#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tables/item_set.h"
#include "reports/report_view.h"

class Profile;

// Seconds since 1970, both ends included.
struct TimeRange {
  int64_t first = INT64_MIN;
  int64_t last = INT64_MAX;

  // Makes it long enough for the other one, too.
  void Include(const TimeRange& other) { *this = {std::min(first, other.first), std::max(last, other.last)}; }
};
inline constexpr TimeRange noTime{INT64_MAX, INT64_MIN};

// A condition on log entries, by which reports are filtered: what its text says, apart from any data.
struct FilterCondition {
  enum class Kind {
    Everything,
    Nothing,
    All,  // of the parts
    Any,  // of the parts
    Not,  // the only part
    Within,
    Matches,        // a pattern with "*" and "?", against the whole text as reports show it
    MatchesRegexp,  // somewhere in that text
    During,         // `time`, of the field with date and time
    Above,          // `number`
    AtLeast,
    Below,
    AtMost,
    SessionContains,  // a page that matches the pattern `text`
    SessionStart,     // began at `time`
    // What the others become when the filter meets the data; see resolved_filter.h.
    HasItem,  // one of `items`
    IsRow,    // of the main table: one of `rows`
  };

  Kind kind = Kind::Everything;
  int field = -1;                       // of the database
  std::string text;                     // the item, pattern or expression
  ItemNames names = ItemNames::Stored;  // how it names the item
  TimeRange time;                       // also of a filter that has met the data: nothing outside of it passes
  double number = 0;
  std::vector<FilterCondition> parts;
  std::optional<ItemSet> items;
  std::shared_ptr<const std::vector<bool>> rows;
};

// "05/Mar/2024 14:30:07", "05/Mar/2024 14:30" or two dates or times with "-" between them: a time that no single item
// of the field with date and time stands for. Nothing for any other text.
std::optional<TimeRange> FindTimeOfDay(std::string_view text);

// The days that a text names, by the clock here at the time `now`; nothing when it names none:
//   today yesterday month lastmonth         as they say
//   last7 last30                            whole days, up to yesterday
//   2026 2026-05 2026-05-31 2026-05~2026-07
std::optional<TimeRange> FindDays(std::string_view text, int64_t now);

// Reads a filter, such as (page within "/docs/") and not (host matches "*.org"), or
// recentdays:7,singlefilter:page:/docs/. An empty text is no restriction. Raises when any of it makes no sense. `now`
// is the time for "yesterday" and now().
FilterCondition ParseStatisticsFilter(Profile& profile, std::string_view text, int64_t now,
                                      ItemNames names = ItemNames::Stored);

// The filter of a view together with others.
FilterCondition MakeFilter(Profile& profile, const ReportView& view, const std::vector<std::string>& otherFilters);
