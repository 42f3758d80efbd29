// Built-ins with which pages and report files get their numbers.

#include <ctime>

#include "config/display_format.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database.h"
#include "database/queries/csv_table.h"
#include "database/queries/report_query.h"
#include "fields/log_fields.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/standard_output.h"
#include "script/interp/builtin.h"

namespace {

// What the page, or else the command line, wants to see.
ReportView GetCurrentView(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  ReportView view{.now = time(nullptr)};
  std::string_view commandLineFilters = OptionText(ctx, state.commandLine, "filters");
  // The filters of the command line are handed over as the default, for a page that has none of
  // its own.
  view.filters = OptionText(ctx, state.volatileNode, "filters", commandLineFilters);
  if (ConfigNode* inside = state.volatileNode->FindSubnode(ctx, "breakdown")) {
    // Each subnode of "breakdown" names a field, and its text is what the view is narrowed to in
    // that field.
    for (ConfigNode* field : inside->Subnodes(ctx)) view.inside[field->GetName()] = field->GetText(ctx);
  }
  return view;
}

Value QueryDbForReport(Call& call) {
  ConfigNode* query = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  // What an earlier call left in the node must not mix with the new result.
  result->DeleteAllSubnodes(call.ctx);
  ReportQuery(call.ctx, GetCurrentDatabase(call.ctx), query, GetCurrentView(call.ctx)).WriteTo(result);
  return {};
}

// An element of a report that a built-in asks for itself.
ScopedNode NewElement(RunContext& ctx, const char* type) {
  // The element has no parent in the configuration; the ScopedNode holds it for as long as the
  // caller needs it.
  ConfigNode* element = NewNode(ctx, nullptr, "element");
  AddSubnode(ctx, element, "report_element_type", type);
  return ScopedNode(ctx, element);
}

Value QueryOneDbItem(Call& call) {
  ReportView view = GetCurrentView(call.ctx);
  // A filter in the first argument replaces the filters of the view and is not combined with them;
  // the breakdown of the page stays in force.
  if (!call.Text(0).empty()) view.filters = call.Text(0);
  ConfigNode* result = call.NodeToFill(1);
  result->DeleteAllSubnodes(call.ctx);
  // The temporary element lives until the end of this whole statement, so the pointer from get()
  // is still valid while WriteTo runs. Split into several statements, the element would need a
  // variable, as in QueryDbCalendar.
  ReportQuery(call.ctx, GetCurrentDatabase(call.ctx), NewElement(call.ctx, "overview").get(), view).WriteTo(result);
  return {};
}

// The days of which there are log entries: 0 = "05/Mar/2024 __:__:__" ...
Value QueryDbCalendar(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* result = call.NodeToFill(0);
  result->DeleteAllSubnodes(ctx);
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const DatabaseFieldSet& fields = database.GetFields(ctx);
  // -1 stands for a database without a date field, and must be caught before it is used as a field
  // number below.
  if (fields.Numbers().dateTime == -1) RaiseMessage(ctx, "$lang_messages.ERROR_NO_DATETIME_FIELD_FOR_CALENDAR");
  const std::string dateTime = fields.GetField(fields.Numbers().dateTime).GetName();
  ScopedNode element = NewElement(ctx, "table");
  // The date field is the one column that this table asks for, so the callback below finds its
  // item in cells[0].
  SetNodeString(ctx, element.get(), "header." + dateTime + ".subitems_level", "3");
  SetNodeString(ctx, element.get(), "sort_by", dateTime);
  // The view is empty: filters and breakdown of the current page do not narrow the calendar.
  ReportQuery query(ctx, database, element.get(), {});
  const FieldItems& days = query.GetFields().GetItems(fields.Numbers().dateTime);
  query.GetElements()[0].answer->GiveRows([&](std::span<const ReportCell> cells) {
    // The count of subnodes so far is the name of the next one. As the result was emptied above,
    // the names run 0, 1, 2 in the order of the rows. The cell holds the number of an item, which
    // `days` turns into text.
    AddSubnode(ctx, result, std::to_string(result->GetSubnodeCount(ctx)), days.GetText(cells[0].integer));
  });
  return {};
}

// Writes all tables of a report, or one of its elements, into a file, or to the standard output when the path is empty.
Value WriteCsvTable(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* node = call.Node(0);
  const std::string path(call.Text(1));
  const CsvFormat format{.disarmsFormulas = call.Bool(2)};
  // The query is built before the file is opened, because "w" empties an existing file: when an
  // error ends the call here, the old contents are still there.
  ReportQuery query(ctx, GetCurrentDatabase(ctx), node, GetCurrentView(ctx));
  ScopedFile file(ctx, path.empty() ? nullptr : OpenFile(ctx, path, "w"));
  auto write = [&](std::string_view text) {
    if (file) {
      WriteBytes(ctx, file, text.data(), text.size());
    } else {
      fwrite(text.data(), 1, text.size(), stdout);
      // Flushed after each piece, so that the table keeps its place among other output.
      FlushStandardOutput(ctx);
    }
  };
  for (const ReportQuery::Element& element : query.GetElements()) {
    // A line end separates the tables: three of them get two. The addresses can be compared
    // because the loop takes references to the elements, not copies.
    if (&element != &query.GetElements().front()) write("\n");
    // The function of the same name with four parameters, not this built-in.
    WriteCsvTable(query.GetFields(), *element.answer, format, write);
  }
  if (file) file.Close();
  return {};
}

// --- Items

int FieldArgument(Call& call) {
  const std::string name(call.Text(0));
  Profile& profile = GetCurrentProfile(call.ctx);
  int field = profile.GetDatabaseFields(call.ctx).FindField(name);
  // The callers use the number without a check of their own, so -1 must not leave this function.
  if (field == -1) RaiseMessage(call.ctx, "$lang_messages.ERROR_UNKNOWN_DATABASE_FIELD", {name, profile.GetName()});
  return field;
}

// "(not a spider)" for the item "(empty)" of the field spider, "1,204" for a number.
Value DisplayFieldValue(Call& call) {
  RunContext& ctx = call.ctx;
  Profile& profile = GetCurrentProfile(ctx);
  const DatabaseFieldDef& field = profile.GetDatabaseFields(ctx).GetField(FieldArgument(call));
  // A field without item numbers has no items that could carry labels, so its value is formatted
  // by the display type in its node. The others get their label with the help of the log field
  // from which they come.
  if (!field.HasItemNums()) {
    return FormatByDisplayType(ctx, call.Text(1), OptionText(ctx, field.GetNode(), "display_format_type"));
  }
  return ItemLabels(ctx, field, profile.GetLogFields(ctx).GetField(field.GetLogFieldNum(ctx))).GetLabel(call.Text(1));
}

Value FindItem(Call& call) {
  const int field = FieldArgument(call);
  ReportFields fields(call.ctx, GetCurrentDatabase(call.ctx));
  uint32_t item = fields.FindTypedItem(field, call.Text(1));
  // Item 0 means that nothing matches the typed text; the page then gets an empty text instead of
  // an error.
  return item == 0 ? std::string() : fields.GetItems(field).GetText(item);
}

// Without the root.
Value CountItems(Call& call) {
  const int field = FieldArgument(call);
  return static_cast<int64_t>(GetCurrentDatabase(call.ctx).GetItems(call.ctx, field).GetNumItems()) - FieldItems::root;
}

// display_field_value alone goes without Reach::Outside: it works with the profile, while each of
// the others asks for the current database.
const BuiltinFamily family{
    {"display_field_value", DisplayFieldValue},
    {"find_item", FindItem, Reach::Outside},
    {"num_items", CountItems, Reach::Outside},
    {"query_db_calendar", QueryDbCalendar, Reach::Outside},
    {"query_one_db_item", QueryOneDbItem, Reach::Outside},
    {"write_csv_table", WriteCsvTable, Reach::Outside},
    {"query_db_for_report", QueryDbForReport, Reach::Outside},
};

}  // namespace
