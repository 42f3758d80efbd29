/*
 * Turns a filter tree into conditions on item numbers and then into conditions that run on table
 * columns. ResolveFilter works from the leaves upwards: names, patterns and times become sets of
 * items, and Combine and Negate simplify each level from parts that are already simple.
 * CompileFilter expects that result and maps each kind to a row condition. Session conditions are
 * the exception, as their rows come from the caller's function.
 */
#include "reports/resolved_filter.h"

#include <algorithm>
#include <limits>

#include "base/dates.h"
#include "base/errors.h"
#include "base/regexp.h"
#include "config/database_fields.h"
#include "reports/report_fields.h"

using Kind = FilterCondition::Kind;

namespace {

FilterCondition HasItem(int field, ItemSet items) {
  // Nothing instead of an empty set lets Combine and Negate simplify around it.
  if (items.IsEmpty()) return {.kind = Kind::Nothing};
  return {.kind = Kind::HasItem, .field = field, .items = std::move(items)};
}

// --- From texts to items

// "05/Mar/2024" for "05/Mar/2024 __:__:__". Pages have the months of the reader's language, filters always English
// ones.
std::string_view CutBlanks(std::string_view date) {
  // Blanks at the front go first, then all from the next blank on, then separators left at the
  // end: "__/Mar/2024 __:__:__" becomes "Mar/2024", and "05/Mar/2024 14:__:__" becomes
  // "05/Mar/2024 14". A text of blanks alone becomes empty.
  date.remove_prefix(std::min(date.find_first_not_of("_/"), date.size()));
  date = date.substr(0, date.find('_'));
  return date.substr(0, date.find_last_not_of(" :") + 1);
}

// The stored items that have a name which passes; see ItemLabels::HasName. With `hasRemark` that may be the whole label
// of a row, such as "/docs/ (default page)", which few mean who look for "page".
template <class Passes>
FilterCondition FindItems(ReportFields& fields, int field, bool hasRemark, Passes passes) {
  const FieldItems& items = fields.GetItems(field);
  const ItemLabels& labels = fields.GetLabels(field);
  const bool isDate = field == fields.fields.Numbers().dateTime;
  ItemSet found(items.GetHighest());
  for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
    if (items.HasSubitems(item)) continue;
    const std::string text = items.GetText(item);
    const bool isFound = isDate ? passes(CutBlanks(text)) : labels.HasName(text, passes);
    if (isFound || (hasRemark && !isDate && passes(fields.GetShownLabel(field, item)))) found.Add(item);
  }
  return HasItem(field, std::move(found));
}

// Everything lies within an empty text, which a script may have by mistake.
void RequireText(const FilterCondition& condition, ReportFields& fields) {
  if (condition.names != ItemNames::Existing || !condition.text.empty()) return;
  throw Error("$lang_messages.ERROR_UNKNOWN_ITEM", {"", fields.fields.GetField(condition.field).GetName()});
}

// Tries the stored name first and then, unless the filter has stored names, the one that people
// type. The result 0 means that there is no such item. For Existing that raises, except with
// dates, since a day without entries is no mistake.
uint32_t FindNamedItem(const FilterCondition& condition, ReportFields& fields) {
  RequireText(condition, fields);
  uint32_t item = fields.GetItems(condition.field).Find(condition.text);
  if (item != 0 || condition.names == ItemNames::Stored) return item;
  item = fields.FindTypedItem(condition.field, condition.text);
  const bool isDate = condition.field == fields.fields.Numbers().dateTime;
  if (item == 0 && condition.names == ItemNames::Existing && !isDate) {
    throw Error("$lang_messages.ERROR_UNKNOWN_ITEM",
                {condition.text, fields.fields.GetField(condition.field).GetName()});
  }
  return item;
}

FilterCondition ResolvePattern(const FilterCondition& condition, ReportFields& fields) {
  RequireText(condition, fields);
  bool isWildcard = condition.kind == Kind::Matches;
  Regexp expression = CompileRegexp(isWildcard ? WildcardToRegexp(condition.text, true) : condition.text,
                                    !fields.fields.GetField(condition.field).IsCaseSensitive());
  // A bare "(" opens a group in a regular expression, so there only an escaped one shows that the
  // remark in parentheses is meant.
  const bool hasRemark = Contains(condition.text, isWildcard ? "(" : "\\(");
  return FindItems(fields, condition.field, hasRemark, [&](std::string_view text) {
    // A wildcard has to cover the whole name, while a regular expression may match a part of it.
    return isWildcard ? expression.MatchesWhole(text) : expression.Matches(text);
  });
}

// Days are what tables of totals know. A time within a day needs the time of each entry.
FilterCondition ResolveTime(const FilterCondition& condition, ReportFields& fields) {
  const FieldItems& items = fields.GetItems(condition.field);
  ItemSet found(items.GetHighest());
  for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
    if (items.HasSubitems(item)) continue;
    std::string text = items.GetText(item);
    int64_t first = ParseDateTimeToEpoch(text);
    int64_t last = first + GetDateBucketSeconds(text) - 1;
    // Both ends belong to an item: a day that begins at 86400 ends at 172799. Items that do not
    // touch the range are left out, and so are those whose text gives no time above 0.
    if (first <= 0 || first > condition.time.last || last < condition.time.first) continue;
    // An item that lies only partly in the range cannot decide, as when the range begins at noon
    // on a day stored as one item. The condition then stays During, and CompileFilter tests the
    // time of each entry.
    if (first < condition.time.first || last > condition.time.last) return condition;
    found.Add(item);
  }
  return HasItem(condition.field, std::move(found));
}

// --- From many conditions to few

// Several conditions on the items of one field are one.
void MergeParts(std::vector<FilterCondition>& parts, bool all) {
  for (size_t i = 0; i < parts.size(); i++) {
    if (parts[i].kind != Kind::HasItem) continue;
    for (size_t j = i + 1; j < parts.size();) {
      if (parts[j].kind != Kind::HasItem || parts[j].field != parts[i].field) {
        j++;
        continue;
      }
      // The first set takes in the later ones: {3, 5} and {5, 7} become {5} under All and {3, 5,
      // 7} under Any. After the erase the next part stands at j, so j stays.
      all ? parts[i].items->Intersect(*parts[j].items) : parts[i].items->Unite(*parts[j].items);
      parts.erase(parts.begin() + j);
    }
  }
}

FilterCondition Combine(std::vector<FilterCondition> parts, Kind kind) {
  bool all = kind == Kind::All;
  Kind decides = all ? Kind::Nothing : Kind::Everything;
  Kind saysNothing = all ? Kind::Everything : Kind::Nothing;
  // One Nothing settles All, and one Everything settles Any; the opposite kind has no effect and
  // is dropped. With no parts left, All passes everything and Any passes nothing.
  if (std::ranges::find(parts, decides, &FilterCondition::kind) != parts.end()) return {.kind = decides};
  std::erase_if(parts, [&](const FilterCondition& part) { return part.kind == saysNothing; });
  // "a and (b and c)" has three parts.
  std::vector<FilterCondition> flat;
  // One level is enough, since the parts have been simplified in the same way before.
  for (FilterCondition& part : parts) {
    if (part.kind != kind) {
      flat.push_back(std::move(part));
    } else {
      std::ranges::move(part.parts, std::back_inserter(flat));
    }
  }
  MergeParts(flat, all);
  if (flat.empty()) return {.kind = saysNothing};
  if (flat.size() == 1) return std::move(flat[0]);
  return {.kind = kind, .parts = std::move(flat)};
}

FilterCondition Negate(FilterCondition condition) {
  if (condition.kind == Kind::Everything) return {.kind = Kind::Nothing};
  if (condition.kind == Kind::Nothing) return {};
  if (condition.kind == Kind::Not) return std::move(condition.parts[0]);
  if (condition.kind == Kind::HasItem) {
    // Inverting the set keeps this a HasItem, which MergeParts can still join with others.
    condition.items->Invert();
    return condition;
  }
  FilterCondition negated{.kind = Kind::Not};
  negated.parts.push_back(std::move(condition));
  return negated;
}

}  // namespace

FilterCondition ResolveFilter(const FilterCondition& condition, ReportFields& fields,
                              const SessionRowFinder& findSessionRows) {
  std::vector<FilterCondition> parts;
  for (const FilterCondition& part : condition.parts) {
    parts.push_back(ResolveFilter(part, fields, findSessionRows));
  }
  switch (condition.kind) {
    case Kind::All:
    case Kind::Any:
      return Combine(std::move(parts), condition.kind);
    case Kind::Not:
      return Negate(std::move(parts[0]));
    case Kind::Within: {
      const uint32_t item = FindNamedItem(condition, fields);
      if (item == FieldItems::root) return {};
      const FieldItems& items = fields.GetItems(condition.field);
      ItemSet within = items.GetItemsWithin(item);
      const uint32_t second = fields.FindSecondEmptyItem(condition.field);
      // Where a field has two items for an empty value, a question for either finds both. The text
      // "-" is taken literally and finds only what lies within its own item.
      if (second != 0 && condition.text != "-" && (item == second || item == items.Find("(empty)"))) {
        within.Add(second);
        within.Add(items.Find("(empty)"));
      }
      return HasItem(condition.field, std::move(within));
    }
    case Kind::Matches:
    case Kind::MatchesRegexp:
      return ResolvePattern(condition, fields);
    case Kind::During:
      return ResolveTime(condition, fields);
    case Kind::SessionContains:
    case Kind::SessionStart:
      return {.kind = Kind::IsRow, .rows = findSessionRows(condition)};
    default:
      return condition;
  }
}

// Expects the result of ResolveFilter, where Everything stands alone; inside another condition it
// would become a null part.
RowConditionPtr CompileFilter(const FilterCondition& condition, const FilteredColumns& columns) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  const TableColumn* column = condition.field >= 0 ? columns.ofField[condition.field] : nullptr;
  std::vector<RowConditionPtr> parts;
  for (const FilterCondition& part : condition.parts) parts.push_back(CompileFilter(part, columns));
  switch (condition.kind) {
    case Kind::Everything:
      return nullptr;
    case Kind::All:
      return MeetsAll(std::move(parts));
    case Kind::Any:
      return MeetsAny(std::move(parts));
    case Kind::Not:
      return MeetsNot(std::move(parts[0]));
    case Kind::HasItem:
      return HasItemOf(*column, *condition.items);
    case Kind::IsRow:
      return IsEntryOf(*columns.loadOrder, condition.rows);
    case Kind::During:
      return IsBetween(*columns.time, static_cast<double>(condition.time.first),
                       static_cast<double>(condition.time.last));
    case Kind::Above:
      // IsBetween includes both ends, so Above moves on to the next double: above 10 begins at
      // 10.000000000000002.
      return IsBetween(*column, std::nextafter(condition.number, infinity), infinity);
    case Kind::AtLeast:
      return IsBetween(*column, condition.number, infinity);
    case Kind::Below:
      return IsBetween(*column, -infinity, std::nextafter(condition.number, -infinity));
    case Kind::AtMost:
      return IsBetween(*column, -infinity, condition.number);
    default:
      // Nothing ends here, as does a kind that ResolveFilter would have replaced.
      return MeetsNothing();
  }
}
