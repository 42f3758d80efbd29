/*
 * Answers requests for totals by reading as few tables as it can. AnswerRequests() has
 * ChooseGroup() pick the smallest table of totals that fits each request, or the main table, and
 * gathers the requests by table. A QueriedTable then opens its table, turns each request into
 * totals with a condition on rows, and adds up all of them in one pass. The results are left in
 * the requests themselves, to be read after Read() is done.
 */
#include "reports/totals_request.h"

#include <algorithm>
#include <map>

#include "base/errors.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/xref_groups.h"
#include "engine/tables/table_scan.h"
#include "reports/queried_entries.h"

using Kind = FilterCondition::Kind;

namespace {

// Marks the fields that the filter compares. Returns whether tables of totals can answer it: they know neither single
// entries nor what one of them adds to a sum.
bool MarkFields(const FilterCondition& condition, std::vector<bool>& fields) {
  if (condition.kind == Kind::HasItem) fields[condition.field] = true;
  bool needsEntries = condition.kind == Kind::IsRow || condition.kind == Kind::During ||
                      (condition.field >= 0 && condition.kind != Kind::HasItem);
  // Stops at the first part that needs entries, so the marks may be incomplete when this returns
  // false; ChooseGroup() then does not use them.
  return !needsEntries &&
         std::ranges::all_of(condition.parts, [&](const FilterCondition& part) { return MarkFields(part, fields); });
}

// One table of the database with the requests that it answers.
class QueriedTable {
 public:
  // Without a group the main table.
  QueriedTable(SQLDatabase& database, ReportFields& fields, const XrefGroup* group,
               const std::vector<TotalsRequest*>& requests)
      : database(database), fields(fields), group(group) {
    if (group) {
      source.table = OpenLocalFileTable(database.GetFiles(), GetXrefTableName(*group), true);
      source.columns = FindColumns(*source.table, fields.fields);
      source.entryCount = source.columns.loadOrder;
    } else {
      source = OpenEntries(database, DescribeNeeds(requests));
    }
    for (TotalsRequest* request : requests) Add(*request);
  }

  void Read() { AddUpRows(*source.table, source.ranges, parts); }

 private:
  static EntriesQuery DescribeNeeds(const std::vector<TotalsRequest*>& requests) {
    EntriesQuery query{.mayAddUp = true};
    for (const TotalsRequest* request : requests) {
      // Compared by pointer: requests that share one filter object add it once, while equal
      // filters in separate objects are both listed.
      if (std::ranges::find(query.filters, request->filter.get()) == query.filters.end()) {
        query.filters.push_back(request->filter.get());
      }
      for (const TotalsRequest::Key& key : request->keys) query.fields.push_back(key.field);
      query.fields.insert(query.fields.end(), request->numbers.begin(), request->numbers.end());
    }
    return query;
  }

  void Add(TotalsRequest& request) {
    std::vector<TotalKey> keys;
    for (const TotalsRequest::Key& key : request.keys) {
      // True where the table also has rows for items below those of the report. Their numbers are
      // already within the rows of the items above, so they must not be added again.
      const bool hasOthers =
          HasLevels() && fields.GetItems(key.field).HasLevels() && !NeedsStoredItems(request, key.field);
      keys.push_back(
          {GetColumn(key.field), hasOthers ? std::make_shared<RowMap>(GetRowItemsAlone(*key.rows)) : key.rows});
    }
    std::vector<TotalledNumber> numbers;
    for (int field : request.numbers) numbers.push_back(MakeNumber(field));
    // The request owns the totals and parts only points to them, so the requests must stay alive
    // until Read() has finished.
    request.totals = std::make_unique<Totals>(std::move(keys), std::move(numbers), source.entryCount);

    // The requests of a page mostly have the same filter, and the main table needs nothing else.
    if (!HasLevels()) {
      // parts.size() is the place that the part pushed below will get. Requests with a known
      // filter join its part, so the condition is checked once per row for all of them.
      auto [part, isNew] = partOfFilter.try_emplace(request.filter.get(), parts.size());
      if (!isNew) {
        parts[part->second].totals.push_back(request.totals.get());
        return;
      }
    }
    // conditions owns what parts points to. The pointer is null when no condition is needed, and
    // then the part takes every row.
    conditions.push_back(MakeCondition(request));
    parts.push_back({conditions.back().get(), {request.totals.get()}});
  }

  const TableColumn& GetColumn(int field) const {
    // A field of sessions may rightly have no column here and gets a message of its own; any other
    // missing column means that the table is damaged.
    if (const TableColumn* column = source.columns.ofField[field]) return *column;
    if (!fields.fields.IsSessionField(field)) source.table->RaiseDamaged();
    throw Error("$lang_messages.ERROR_FIELD_NOT_IN_LOG_ENTRIES", {fields.fields.GetField(field).GetName()});
  }

  TotalledNumber MakeNumber(int field) {
    const TableColumn& column = GetColumn(field);
    TotalledNumber number{.column = column};
    switch (fields.fields.GetField(field).GetAggregation()) {
      case Aggregation::IntMax:
      case Aggregation::Max:
        number.method = TotalledNumber::Highest;
        break;
      case Aggregation::IntMin:
      case Aggregation::Min:
        number.method = TotalledNumber::Lowest;
        break;
      case Aggregation::Unique:
        number.method = TotalledNumber::Distinct;
        number.highestValue = database.GetItems(field).GetNumItems();
        // Items that the labels treat as no value are passed on by number, so they can be left out
        // of the count of distinct ones.
        for (const char* item : {"(empty)", "-"}) {
          if (!fields.GetLabels(field).IsNoValue(item)) continue;
          number.noValues.push_back(database.GetItems(field).GetNumFromItem(item, false));
        }
        // Cells of such a column refer to sets of numbers, so the count also needs the lists in
        // which these are kept.
        if (column.type == tct_set) {
          number.sets = {source.table, &source.table->GetSetColumnIntegerLists(source.GetNumber(column))};
        }
        break;
      default:
        break;
    }
    return number;
  }

  // A table of totals may have rows for all combinations of items and levels. Only some are to be counted, so that each
  // entry counts once: for a key that the request does not use, the root; for one that the filter looks at, or
  // that stands in two columns, the stored items, as in the main table; else the very items that are rows of the
  // report.
  bool HasLevels() const { return group && group->aggregated; }
  static bool MentionsField(const FilterCondition& condition, int field) {
    return condition.field == field || std::ranges::any_of(condition.parts, [&](const FilterCondition& part) {
             return MentionsField(part, field);
           });
  }
  static bool NeedsStoredItems(const TotalsRequest& request, int field) {
    return MentionsField(*request.filter, field) ||
           std::ranges::count(request.keys, field, &TotalsRequest::Key::field) > 1;
  }
  // Keeps the row of an item only where the item itself is the row. If items 4 and 5 lie below
  // item 2, all three may map to row 1; here only 2 still does, and 4 and 5 get 0. The joined item
  // keeps its row as well, though itemOfRow need not list it.
  static RowMap GetRowItemsAlone(const RowMap& rows) {
    RowMap alone{.rowOfItem = std::vector<uint32_t>(rows.rowOfItem.size()), .itemOfRow = rows.itemOfRow};
    for (uint32_t item : rows.itemOfRow) alone.rowOfItem[item] = rows.rowOfItem[item];
    if (rows.joinedItem != 0) alone.rowOfItem[rows.joinedItem] = rows.rowOfItem[rows.joinedItem];
    return alone;
  }

  RowConditionPtr MakeCondition(const TotalsRequest& request) {
    std::vector<RowConditionPtr> all;
    for (int field : HasLevels() ? group->fields : std::vector<int>()) {
      // Fields with an aggregation are numbers to add up, not items with levels, so they do not
      // decide which rows count.
      if (fields.fields.GetField(field).GetAggregation() != Aggregation::None) continue;
      const FieldItems& items = fields.GetItems(field);
      bool isKey = std::ranges::find(request.keys, field, &TotalsRequest::Key::field) != request.keys.end();
      if (NeedsStoredItems(request, field)) {
        // Only stored items count here, as the filter or the second key must see them as single
        // entries have them; rows of higher levels would count the same entries again.
        all.push_back(HasItemOf(GetColumn(field), items.GetStoredItems()));
      } else if (!isKey) {
        ItemSet root(FieldItems::root);
        root.Add(FieldItems::root);
        all.push_back(HasItemOf(GetColumn(field), std::move(root)));
      }
    }
    // Without a condition from the filter nothing is added; if the list stays empty, null stands
    // for taking all rows.
    if (RowConditionPtr filter = source.MakeCondition(*request.filter)) all.push_back(std::move(filter));
    return all.empty() ? nullptr : MeetsAll(std::move(all));
  }

  SQLDatabase& database;
  ReportFields& fields;
  const XrefGroup* group;
  QueriedEntries source;
  std::vector<FilteredTotals> parts;
  std::vector<RowConditionPtr> conditions;
  // Used only for tables without levels. In the others the condition also depends on the keys of a
  // request, so an equal filter is not enough to share a part.
  std::map<const FilterCondition*, size_t> partOfFilter;
};

const XrefGroup* ChooseGroup(const XrefGroupsBySize& groups, size_t numFields, const TotalsRequest& request) {
  std::vector<bool> fields(numFields);
  // Null stands for the main table, which is needed when the filter looks at single entries.
  if (!MarkFields(*request.filter, fields)) return nullptr;
  for (const TotalsRequest::Key& key : request.keys) fields[key.field] = true;
  for (int number : request.numbers) fields[number] = true;
  return FindSmallestXrefGroup(groups, fields, request.countsEntries);
}

}  // namespace

void AnswerRequests(SQLDatabase& database, ReportFields& fields, const std::vector<TotalsRequest*>& requests) {
  const XrefGroupsBySize groups = ListXrefGroups(database);
  // Requests with the same group, or with null for the main table, come together here, so each
  // table is opened and read once.
  std::map<const XrefGroup*, std::vector<TotalsRequest*>> requestsOfTable;
  for (TotalsRequest* request : requests) {
    requestsOfTable[ChooseGroup(groups, fields.fields.GetNumFields(), *request)].push_back(request);
  }
  for (auto& [group, requestsHere] : requestsOfTable) {
    // The object lasts for this statement only, so what it holds for one table is released before
    // the next is opened.
    QueriedTable(database, fields, group, requestsHere).Read();
  }
}
