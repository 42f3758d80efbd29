#pragma once

#include <string>
#include <string_view>
#include <vector>

class ConfigNode;
class Profile;

// What a column of a report on sessions counts.
enum class SessionNumber { None, Sessions, Visitors, PageViews, PagesASession, TimeASession, TimeAPage };

// A column of a report: the items of a database field, or a number that is added up.
struct ReportColumn {
  std::string name;         // of the field; "page_2" for its second column
  std::string label;        // the heading
  std::string valueLabel;   // the heading above single values: "Delay" for "Average delay"
  std::string displayType;  // see FormatByDisplayType
  int field = -1;           // -1 for a number of sessions, and for one that is 0 everywhere
  SessionNumber sessionNumber = SessionNumber::None;
  bool isItem = false;
  bool isTime = false;   // items are days, weekdays or hours
  int levels = 1;        // below the item that the report is about, of an item column; everyStoredItem: all of them
  int denominator = -1;  // the field whose sum divides that of an average
  bool isSum = false;    // of a number: its total is the sum of the rows
  bool isPartOfTotal = false;  // rows have shares of the total

  static constexpr int everyStoredItem = -1;

  bool IsCounted() const { return field != -1 || sessionNumber != SessionNumber::None; }
};

// The columns of an element of a report. Raises when its type, or one of the fields that it names, does not fit the
// database. `numberName` is the number of an element that names none itself.
std::vector<ReportColumn> MakeReportColumns(Profile& profile, ConfigNode* element, std::string_view numberName);
ReportColumn MakeReportColumn(Profile& profile, std::string_view fieldName);
// All numbers that the database adds up, but those of sessions.
std::vector<ReportColumn> MakeNumberColumns(Profile& profile);

// The field that counts what the log is about: page views, or entries, or the first number. Empty without one.
std::string GetMainNumber(Profile& profile);
