/*
 * Works out fields such as file type, browser, place or day of the week from the page, agent,
 * referrer, host or date of the same entry. The table standardFields pairs the number of each
 * field with a function; FindFieldComputation searches it, and the function found takes the entry
 * and the number asked for. The functions find their sources through the numbers in the entry's
 * layout and store what they make in the entry. Where one analysis gives several fields,
 * StoreResult keeps those that already have a value, except the one asked for.
 */
#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <chrono>
#include <string>

#include "logs/entries/line_layout.h"
#include "logs/entries/log_entry.h"
#include "logs/recognition/country_names.h"
#include "logs/recognition/geoip.h"
#include "logs/recognition/item_descriptions.h"
#include "logs/recognition/search_engines.h"
#include "logs/recognition/spiders.h"
#include "logs/recognition/user_agent.h"

// The standard fields that the program works out from others. Each function stores the field it was asked
// for; those that come out of one analysis are stored together.

namespace {

// Stores one of several results. What the log or a script has given to another field than the one asked for stays.
void StoreResult(LogEntry& entry, int asked, int field, std::string_view value) {
  // The field asked for is written in any case. So a request for the browser also fills an empty
  // operating system, but does not replace one that a script has set.
  if (field == asked || !entry.HasValue(field)) entry.StoreField(field, value);
}

// The type of a requested file: the letters and digits behind the last dot of its path, in capitals. At most six,
// and at least one letter among them.
std::string_view FileTypeOfPage(std::string_view page, std::array<char, 6>& type) {
  // "/a/logo.png?x=1" gives "PNG": the query is cut off first, so a dot within it does not count.
  std::string_view path = page.substr(0, page.find('?'));
  size_t scheme = path.find("://");
  // A URL with nothing behind its host has no path, and the end of the host name must not pass for
  // a file type.
  if (scheme != std::string_view::npos && path.find('/', scheme + 3) == std::string_view::npos) return {};
  size_t length = 0;
  bool hasLetter = false;
  // Reads backwards from the end. Length counts the characters accepted so far, so at the dot it
  // is the length of the type.
  while (length < path.size()) {
    char c = path[path.size() - 1 - length];
    if (c == '.') {
      // "/report.2024" has no type, as digits alone look more like a number than an ending.
      if (!hasLetter) return {};
      for (size_t i = 0; i < length; i++) type[i] = static_cast<char>(std::toupper(path[path.size() - length + i]));
      // The result points into the caller's array, which must live until the field is stored.
      return {type.data(), length};
    }
    // A slash or another sign before any dot ends the search without a type, and so does a seventh
    // character, which would not fit into the array.
    if (!std::isalnum(static_cast<unsigned char>(c)) || ++length > type.size()) return {};
    hasLetter = hasLetter || std::isalpha(static_cast<unsigned char>(c));
  }
  return {};
}

void ComputePageQuery(LogEntry& entry, int field) {
  std::string_view page = entry.GetFieldValue(entry.Layout().numbers.page);
  size_t mark = page.find('?');
  // "/find?q=a?b" gives "q=a?b", as only the first mark divides. A page without one gets an empty
  // query.
  entry.StoreField(field, mark == page.npos ? std::string_view() : page.substr(mark + 1));
}

void ComputeFileType(LogEntry& entry, int field) {
  const std::string_view page = entry.GetFieldValue(entry.Layout().numbers.page);
  std::array<char, 6> type;
  // By a picture browsers report the size of the screen.
  const bool isPicture = page == GetItemDescriptions(entry.GetContext()).screenInfo;
  // The array may stay unset, since only the characters that FileTypeOfPage has written are read.
  entry.StoreField(field, isPicture ? "GIF" : FileTypeOfPage(page, type));
}

void ComputeWorm(LogEntry& entry, int field) {
  const char* worm = DetectWorm(entry.GetContext(), entry.GetFieldValue(entry.Layout().numbers.page));
  // DetectWorm answers with a null pointer when it finds none; the field then gets the configured
  // description instead of staying empty.
  entry.StoreField(field, worm ? worm : std::string_view(GetItemDescriptions(entry.GetContext()).noWorm));
}

// "width=1280&height=1024&depth=24", in this order. Each part is cut to five characters.
void ComputeScreenFields(LogEntry& entry, int field) {
  std::string_view query = entry.GetScreenQuery();
  std::string_view width = "(-)", height = "(-)", depth = "(-)";
  // Each search starts where the one before ended, and a miss carries on: npos as the starting
  // place finds nothing, so testing the last place covers all three.
  size_t widthAt = query.find("width=");
  size_t heightAt = query.find("&height=", widthAt);
  size_t depthAt = query.find("&depth=", heightAt);
  // In the example above the places are 0, 10 and 22, which gives "1280", "1024" and "24". An
  // empty width would put the height at 6 and fails the test; all three parts then stay "(-)".
  if (depthAt != std::string_view::npos && heightAt > widthAt + 6) {
    width = query.substr(widthAt + 6, std::min<size_t>(heightAt - widthAt - 6, 5));
    height = query.substr(heightAt + 8, std::min<size_t>(depthAt - heightAt - 8, 5));
    depth = query.substr(depthAt + 7, 5);
    const auto& descriptions = GetItemDescriptions(entry.GetContext()).screenDepth;
    // Only a depth written exactly as the number is replaced by its description; "024" stays as it
    // is.
    for (size_t bits = 1; bits < descriptions.size(); bits++) {
      if (depth == std::to_string(bits) && !descriptions[bits].empty()) depth = descriptions[bits];
    }
  }
  std::string dimensions;
  dimensions.append(width).append(" x ").append(height);
  // Both fields are stored from one reading of the query, whichever was asked for.
  StoreResult(entry, field, entry.Layout().numbers.screenDimensions, dimensions);
  StoreResult(entry, field, entry.Layout().numbers.screenDepth, depth);
}

void ComputeAgentFields(LogEntry& entry, int field) {
  const LogFieldNumbers& numbers = entry.Layout().numbers;
  std::string_view text = entry.GetFieldValue(numbers.agent);
  // The sign for an empty field must not be parsed as if it were the name of a browser.
  const UserAgent& agent = ParseUserAgent(entry.GetContext(), text == emptyFieldValue ? "" : text);
  StoreResult(entry, field, numbers.webBrowser, agent.webBrowser);
  StoreResult(entry, field, numbers.operatingSystem,
              entry.Layout().systemsHaveLevels ? agent.systemWithLevels : agent.operatingSystem);
  // For an agent that is no spider an empty text is stored.
  StoreResult(entry, field, numbers.spider, agent.isSpider ? std::string_view(agent.spider) : std::string_view());
}

void ComputeSearchFields(LogEntry& entry, int field) {
  const LogFieldNumbers& numbers = entry.Layout().numbers;
  // Phrase and engine come from the same referrer, so one analysis serves both fields.
  Search search = ExtractSearchPhrase(entry.GetContext(), entry.GetFieldValue(numbers.url));
  StoreResult(entry, field, numbers.searchPhrase, NormalizeSearchPhrase(search.phrase));
  StoreResult(entry, field, numbers.searchEngine, search.engine);
}

void ComputeReferrerDescription(LogEntry& entry, int field) {
  const std::string description = DescribeURLItem(entry.GetContext(), entry.GetFieldValue(entry.Layout().numbers.url));
  entry.StoreField(field, description.empty() ? "Unknown" : description);
}

void ComputeDomainDescription(LogEntry& entry, int field) {
  const std::string description =
      CountryNameForCode(entry.GetContext(), entry.GetFieldValue(entry.Layout().numbers.host), true, true);
  entry.StoreField(field, description.empty() ? "unknown" : description);
}

// The visitor's address, also where a look-up has put a name in its place.
std::string_view AddressOfVisitor(LogEntry& entry) {
  // Locations are looked up by address, and once a name stands in the host field, only
  // resolvedAddress still has it.
  if (!entry.resolvedAddress.empty()) return entry.resolvedAddress;
  return entry.GetFieldValue(entry.Layout().numbers.host);
}

void ComputeLocationFields(LogEntry& entry, int field) {
  const LogFieldNumbers& numbers = entry.Layout().numbers;
  // One look-up fills country, region, city and location, so asking for one of them saves the
  // look-ups for the others.
  const GeoLocation& place =
      LookUpLocation(entry.GetContext(), AddressOfVisitor(entry), entry.Layout().looksUpLocations);
  StoreResult(entry, field, numbers.country, place.country);
  StoreResult(entry, field, numbers.region, place.region);
  StoreResult(entry, field, numbers.city, place.city);
  StoreResult(entry, field, numbers.location, place.location);
}

// The kind is a template argument, so that each use has the plain signature the table needs.
template <GeoName kind>
void ComputeGeoName(LogEntry& entry, int field) {
  bool isWanted = entry.Layout().looksUpLocations;
  entry.StoreField(field, LookUpGeoName(entry.GetContext(), kind, AddressOfVisitor(entry), isWanted));
}

// 0 to 23
void ComputeHourOfDay(LogEntry& entry, int field) {
  std::string_view dateTime = entry.GetFieldValue(entry.Layout().numbers.dateTime);
  // Too short to hold an hour at places 12 and 13, which follow a date of eleven characters and a
  // blank. The field is then left unset.
  if (dateTime.size() < 14) return;
  std::string_view hour = dateTime.substr(12, 2);
  // "07" becomes "7" and "00" becomes "0"; only one zero is taken, so the hour is never empty.
  if (hour[0] == '0') hour.remove_prefix(1);
  entry.StoreField(field, hour);
}

// day_of_week: 1 (Sunday) to 7. day_of_year: from 0. week_of_year: the first seven days are week 0.
void ComputeCalendarField(LogEntry& entry, int field) {
  using namespace std::chrono;
  // Without a valid date there is no day to count from, and the field is left unset.
  if (entry.IsDateTimeCorrupt()) return;
  const LogFieldNumbers& numbers = entry.Layout().numbers;
  // Rounds down to midnight, also for seconds before 1970, where a plain division would round
  // towards the later day.
  sys_days day = floor<days>(sys_seconds(seconds(entry.GetDateTimeSeconds())));
  unsigned value;
  if (field == numbers.dayOfWeek) {
    // c_encoding counts from Sunday as 0, so Sunday becomes 1 and Saturday 7.
    value = weekday(day).c_encoding() + 1;
  } else {
    // The days since January 1 of the same year: February 1 gives 31, and as a week 31 / 7 = 4.
    // The highest values are 365 and 52.
    value = static_cast<unsigned>((day - sys_days(year_month_day(day).year() / 1 / 1)).count());
    if (field == numbers.weekOfYear) value /= 7;
  }
  char digits[8];
  char* end = std::to_chars(digits, digits + sizeof digits, value).ptr;
  entry.StoreField(field, {digits, end});
}

struct StandardField {
  int LogFieldNumbers::*number;
  FieldComputation compute;
};
// A function that makes several fields stands here once for each of them, so that asking for any
// one leads to it.
constexpr StandardField standardFields[] = {
    {&LogFieldNumbers::pageQuery, ComputePageQuery},
    {&LogFieldNumbers::fileType, ComputeFileType},
    {&LogFieldNumbers::worm, ComputeWorm},
    {&LogFieldNumbers::screenDepth, ComputeScreenFields},
    {&LogFieldNumbers::screenDimensions, ComputeScreenFields},
    {&LogFieldNumbers::webBrowser, ComputeAgentFields},
    {&LogFieldNumbers::operatingSystem, ComputeAgentFields},
    {&LogFieldNumbers::spider, ComputeAgentFields},
    {&LogFieldNumbers::domainDescription, ComputeDomainDescription},
    {&LogFieldNumbers::location, ComputeLocationFields},
    {&LogFieldNumbers::country, ComputeLocationFields},
    {&LogFieldNumbers::region, ComputeLocationFields},
    {&LogFieldNumbers::city, ComputeLocationFields},
    {&LogFieldNumbers::organization, ComputeGeoName<GeoName::Organization>},
    {&LogFieldNumbers::isp, ComputeGeoName<GeoName::Isp>},
    {&LogFieldNumbers::domain, ComputeGeoName<GeoName::Domain>},
    {&LogFieldNumbers::referrerDescription, ComputeReferrerDescription},
    {&LogFieldNumbers::searchPhrase, ComputeSearchFields},
    {&LogFieldNumbers::searchEngine, ComputeSearchFields},
    {&LogFieldNumbers::dayOfWeek, ComputeCalendarField},
    {&LogFieldNumbers::hourOfDay, ComputeHourOfDay},
    {&LogFieldNumbers::dayOfYear, ComputeCalendarField},
    {&LogFieldNumbers::weekOfYear, ComputeCalendarField},
};

}  // namespace

bool FollowsFromSource(const LogFieldNumbers& numbers, int field) {
  // A field that is not in the table gives a null pointer and so false.
  FieldComputation compute = FindFieldComputation(numbers, field);
  return compute && compute != ComputeScreenFields;  // of which a part may stand in another field
}

FieldComputation FindFieldComputation(const LogFieldNumbers& numbers, int field) {
  for (const StandardField& standard : standardFields) {
    // Compares the number this layout gives to each standard field, so the same field may have
    // different numbers in different logs.
    if (numbers.*standard.number == field) return standard.compute;
  }
  return nullptr;
}
