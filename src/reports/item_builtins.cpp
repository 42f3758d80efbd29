// What scripts ask about the items of database fields.

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/display_format.h"
#include "config/log_fields.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "database/database.h"
#include "engine/items/item_nums.h"
#include "reports/filter_description.h"
#include "reports/report_query.h"
#include "reports/table_readers.h"
#include "script/interp/builtin.h"

namespace {

int FieldArgument(Call& call, size_t i = 0) {
  const std::string name(call.Text(i));
  Profile& profile = GetCurrentProfile(call.ctx);
  int field = profile.GetDatabaseFields().FindField(name);
  if (field == -1) throw Error("$lang_messages.ERROR_UNKNOWN_DATABASE_FIELD", {name, profile.GetName()});
  return field;
}

// "(not a spider)" for the item "(empty)" of the field spider, "1,204" for a number.
Value DisplayFieldValue(Call& call) {
  RunContext& ctx = call.ctx;
  Profile& profile = GetCurrentProfile(ctx);
  const DatabaseFieldDef& field = profile.GetDatabaseFields().GetField(FieldArgument(call));
  if (!field.HasItemNums()) {
    return FormatByDisplayType(ctx, call.Text(1), OptionText(field.GetNode(), "display_format_type"));
  }
  return ItemLabels(field, profile.GetLogFields().GetField(field.GetLogFieldNum())).GetShownLabel(call.Text(1));
}

// What the filter at a path of the tree asks of a field: "Page: /docs/". Without a field, what is about no single one.
Value DisplayStatisticsFilters(Call& call) {
  RunContext& ctx = call.ctx;
  Profile& profile = GetCurrentProfile(ctx);
  // As pages may have it from an address
  const std::string filter =
      ReplaceAll(ReplaceAll(GetNodeString(ctx.processState.root, call.Text(0)), "%20", " "), "%22", "\"");
  const FilterCondition condition = ParseStatisticsFilter(profile, filter, GetCurrentView(ctx).now);
  if (call.Text(1).empty()) return DescribeOtherFilters(profile, condition);
  return DescribeFieldFilter(profile, condition, FieldArgument(call, 1));
}

// Whether that can be done; "volatile.error_message" says why not.
Value Try(RunContext& ctx, const auto& work) {
  try {
    work();
    return true;
  } catch (const Error& error) {
    SetMessageParameter(ctx, "error_message", GetErrorText(ctx, error));
    return false;
  }
}

// The days that a text names, as numbers: volatile.days.first and volatile.days.end. It comes from an address, mostly.
Value FindDaysBuiltin(Call& call) {
  RunContext& ctx = call.ctx;
  const std::optional<TimeRange> days = FindDays(call.Text(0), GetCurrentView(ctx).now);
  if (!days) {
    SetNodeInt(ctx.processState.volatileNode, "status", 400);
    throw Error("$lang_messages.ERROR_UNKNOWN_PERIOD", {call.Text(0)});
  }
  // Calendars begin with 1970, as no log has older days.
  const auto getDay = [](int64_t time) { return static_cast<int>(std::max<int64_t>(time, 0) / 86'400); };
  ConfigNode* result = call.NodeToFill(1);
  SetNodeInt(result, "first", getDay(days->first));
  SetNodeInt(result, "end", getDay(days->last));
  return {};
}

// Whether the text can be a filter of the current profile.
Value CheckReportFilter(Call& call) {
  return Try(call.ctx,
             [&] { ParseStatisticsFilter(GetCurrentProfile(call.ctx), call.Text(0), GetCurrentView(call.ctx).now); });
}

// Whether the current database can answer a report.
Value CheckReportBuiltin(Call& call) {
  Profile& profile = GetCurrentDatabase(call.ctx).GetProfile();
  return Try(call.ctx, [&] { CheckReport(profile, call.Node(0)); });
}

// Also for a time that a filter of the field with date and time may name.
Value HasItem(Call& call) {
  const int field = FieldArgument(call);
  const DatabaseFieldSet& fields = GetCurrentProfile(call.ctx).GetDatabaseFields();
  if (!fields.GetField(field).HasItemNums()) return false;
  const bool isDate = field == fields.Numbers().dateTime;
  if (isDate && (FindTimeOfDay(call.Text(1)) || FindDays(call.Text(1), GetCurrentView(call.ctx).now))) return true;
  SQLDatabase& database = GetCurrentDatabase(call.ctx);
  bool isThere = false;
  WithWholeTables(database, [&] { isThere = ReportFields(database).GetItems(field).Find(call.Text(1)) != 0; });
  return isThere;
}

// The item that somebody means by a text, or "".
Value FindItem(Call& call) {
  const int field = FieldArgument(call);
  ReportFields fields(GetCurrentDatabase(call.ctx));
  uint32_t item = fields.FindTypedItem(field, call.Text(1));
  return item == 0 ? std::string() : fields.GetItems(field).GetText(item);
}

enum class LetterForm : uint8_t { Plain, Escaped, EscapedSmall };  // "é", "%C3%A9" or "%c3%a9"

std::string WriteLetters(std::string_view text, LetterForm form) {
  std::string written;
  for (const char& c : text) {
    const std::string_view byte(&c, 1);
    const bool isKept = form == LetterForm::Plain || static_cast<unsigned char>(c) < 0x80;
    const std::string escape = isKept ? std::string(byte) : EncodeForAddress(byte);
    written += form == LetterForm::EscapedSmall && !isKept ? ToLowerASCII(escape) : escape;
  }
  return written;
}

// A text that somebody has typed, with its letters as the items of the field have them. Logs have those of addresses
// escaped, pages show them as letters.
Value SpellLikeItems(Call& call) {
  const int field = FieldArgument(call);
  const std::string text(call.Text(1));
  auto isEscapable = [](char c) { return static_cast<unsigned char>(c) >= 0x80; };
  const auto begin = std::ranges::find_if(text, isEscapable);
  const std::string letters(begin, std::find_if_not(begin, text.end(), isEscapable));
  if (letters.empty()) return text;
  ReportFields fields(GetCurrentDatabase(call.ctx));
  const FieldItems& items = fields.GetItems(field);
  for (const LetterForm form : {LetterForm::Plain, LetterForm::Escaped, LetterForm::EscapedSmall}) {
    const std::string wanted = WriteLetters(letters, form);
    for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
      if (Contains(items.GetText(item), wanted)) return WriteLetters(text, form);
    }
  }
  return text;
}

// Without the root; -1 for a field that the database does not have.
Value CountItems(Call& call) {
  SQLDatabase& database = GetCurrentDatabase(call.ctx);
  const int field = database.GetFields().FindField(call.Text(0));
  return field == -1 ? -1 : static_cast<int64_t>(database.GetItems(field).GetNumItems()) - FieldItems::root;
}

Value HasSubitems(Call& call) {
  const int field = FieldArgument(call);
  const std::string item = UrlDecode(call.Text(1));
  ReportFields fields(GetCurrentDatabase(call.ctx));
  uint32_t number = fields.GetItems(field).Find(item);
  return number != 0 && fields.GetItems(field).HasSubitems(number) ? "true" : "false";
}

// --- Items by their numbers, of fields by theirs

int FieldNumberArgument(Call& call) {
  const int field = call.Int(0);
  const size_t fieldCount = GetCurrentDatabase(call.ctx).GetFields().GetNumFields();
  if (field < 0 || static_cast<size_t>(field) >= fieldCount) {
    throw PlainError("There is no database field " + std::to_string(field));
  }
  return field;
}

// 0 for an item that is not there.
Value GetItemNumber(Call& call) {
  const int field = FieldNumberArgument(call);
  return GetCurrentDatabase(call.ctx).GetItems(field).GetNumFromItem(call.Text(1), false);
}

Value GetItemText(Call& call) {
  const int field = FieldNumberArgument(call);
  ReportFields fields(GetCurrentDatabase(call.ctx));
  return fields.GetItems(field).GetText(static_cast<uint32_t>(call.Int(1)));
}

Value GetSuperitem(Call& call) {
  const int field = FieldNumberArgument(call);
  ReportFields fields(GetCurrentDatabase(call.ctx));
  const auto item = static_cast<uint32_t>(call.Int(1));
  if (item <= FieldItems::root || item > fields.GetItems(field).GetHighest()) {
    throw PlainError("No item stands above item " + std::to_string(item));
  }
  return fields.GetItems(field).GetAbove(item);
}

// --- Many items as nodes

// A node for each item, named by its number and holding it, below that of the item above it.
Value GetFieldHierarchy(Call& call) {
  RunContext& ctx = call.ctx;
  const int field = FieldArgument(call);
  ConfigNode* result = call.NodeToFill(1);
  result->DeleteAllSubnodes();
  ReportFields fields(GetCurrentDatabase(ctx));
  const FieldItems& items = fields.GetItems(field);
  std::vector<ConfigNode*> nodes(items.GetHighest() + 1, result);
  for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
    nodes[item] = AddSubnode(nodes[items.GetAbove(item)], std::to_string(item));
    Value(item).StoreIn(nodes[item]);
  }
  return {};
}

// The items that occur in the entries which a filter lets through.
Value GetUniques(Call& call) {
  RunContext& ctx = call.ctx;
  const int field = FieldArgument(call, 1);
  ConfigNode* result = call.Node(2);
  SQLDatabase& database = GetCurrentDatabase(ctx);
  OwnedNode element(NewNode(ctx, nullptr, "element"));
  SetNodeString(element.get(), "report_element_type", "table");
  SetNodeString(element.get(), "header." + std::string(call.Text(1)) + ".subitems_level", "-1");
  ReportView view = GetCurrentView(ctx);
  view.filters = call.Text(0);
  ReportQuery query(database, element.get(), view);
  query.GetElements()[0].answer->GiveRows([&](std::span<const ReportCell> cells) {
    std::string item = query.GetFields().GetItems(field).GetText(static_cast<uint32_t>(cells[0].integer));
    SetNodeString(result, EncodeAsLowercaseToken(item), item);
  });
  return {};
}

const BuiltinFamily itemBuiltins{
    {"display_field_value", DisplayFieldValue},
    {"display_statistics_filters", DisplayStatisticsFilters},
    {"check_report_filter", CheckReportFilter},
    {"find_days", FindDaysBuiltin},
    {"check_report", CheckReportBuiltin},
    {"has_item", HasItem},
    {"find_item", ReadTables<FindItem>},
    {"spell_like_items", ReadTables<SpellLikeItems>},
    {"num_items", CountItems},
    {"db_item_has_subitems", ReadTables<HasSubitems>},
    {"database_item_to_itemnum", GetItemNumber},
    {"database_itemnum_to_item", ReadTables<GetItemText>},
    {"database_get_superitem", ReadTables<GetSuperitem>},
    {"get_db_field_hierarchy", ReadTables<GetFieldHierarchy>},
    {"uniques", ReadTables<GetUniques>},
};

}  // namespace
