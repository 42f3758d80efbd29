/*
 * Turns the nodes under "database.fields" into field definitions and works out which field number
 * plays which part in reports and sessions. Loading the set brings the definitions in line with
 * the nodes, loads each one from its options, indexes the names and then looks for the parts. That
 * order matters, as the index and the parts are read from names and log field names that loading a
 * definition sets. Log fields come from the same profile and decide levels, case sensitivity and
 * most parts.
 */
#include "config/database_fields.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "base/errors.h"
#include "config/follow_nodes.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/sql_names.h"

namespace {

// Compares without regard to case, so "INT" gives Int. A node without the option is a string
// field; a text outside the table stops the load with an error.
DatabaseFieldType ReadType(ConfigNode* node) {
  struct TypeName {
    const char* name;
    DatabaseFieldType type;
  };
  constexpr TypeName names[] = {{"string", DatabaseFieldType::String},
                                {"int", DatabaseFieldType::Int},
                                {"float", DatabaseFieldType::Float},
                                {"unique", DatabaseFieldType::Unique}};
  std::string_view text = OptionText(node, "type", "string");
  for (const TypeName& known : names) {
    if (EqualsIgnoreCase(known.name, text)) return known.type;
  }
  throw Error("$lang_messages.ERROR_UNKNOWN_DATABASE_FIELD_TYPE", {text});
}

// How the values of a field are combined. Texts that say nothing known mean "none".
Aggregation ReadAggregation(ConfigNode* node, std::string_view name, DatabaseFieldType type) {
  bool isInt = type == DatabaseFieldType::Int;
  // A field that says nothing gets its aggregation from its type: int and float are summed, unique
  // counts distinct values, string has none.
  const char* usual = isInt || type == DatabaseFieldType::Float ? "sum"
                      : type == DatabaseFieldType::Unique       ? "unique"
                                                                : "none";
  // "aggregation_operator" wins over "aggregation_method", which wins over the usual one. Unlike
  // the type, these texts must match in case: "Sum" ends as None.
  std::string_view text = OptionText(node, "aggregation_operator", OptionText(node, "aggregation_method", usual));
  if (text == "count") return Aggregation::Count;
  if (text == "unique") return Aggregation::Unique;
  // An average is stored as its sum. An int field with either text gets IntSum, a float field Sum.
  if (text == "sum" || text == "average") return isInt ? Aggregation::IntSum : Aggregation::Sum;
  if (text == "max" || text == "maximum") {
    // The name decides before the type does, so this column gets SessionEnd even when it is an
    // int.
    if (name == "ssession_end") return Aggregation::SessionEnd;
    return isInt ? Aggregation::IntMax : Aggregation::Max;
  }
  if (text == "min" || text == "minimum") {
    if (name == "ssession_begin") return Aggregation::SessionBegin;
    return isInt ? Aggregation::IntMin : Aggregation::Min;
  }
  return Aggregation::None;
}

// Other sizes, also the 0 that stands for a missing option, give plain "int". The results are
// literals, so a definition can keep the bare pointer.
const char* IntegerTypeName(int bits) {
  switch (bits) {
    case 8:
      return "int8";
    case 16:
      return "int16";
    case 32:
      return "int32";
    case 64:
      return "int64";
    default:
      return "int";
  }
}

// The fields of the table of sessions.
struct SessionColumn {
  std::string_view name;
  // A pointer to a member, so that one loop can set, and another compare, whichever number belongs
  // to the name.
  int DatabaseFieldNumbers::*number;
};
constexpr SessionColumn sessionColumns[] = {
    {"ssession_duration", &DatabaseFieldNumbers::ssessionDuration},
    {"ssession_id", &DatabaseFieldNumbers::ssessionId},
    {"ssession_users", &DatabaseFieldNumbers::ssessionUsers},
    {"ssession_date_time", &DatabaseFieldNumbers::ssessionDateTime},
    {"ssession_begin", &DatabaseFieldNumbers::ssessionBegin},
    {"ssession_end", &DatabaseFieldNumbers::ssessionEnd},
    {"ssession_page", &DatabaseFieldNumbers::ssessionPage},
    {"ssession_user", &DatabaseFieldNumbers::ssessionUser},
    {"ssession_events", &DatabaseFieldNumbers::ssessionEvents},
    {"ssessions", &DatabaseFieldNumbers::ssessions},
    {"ssession_entrances", &DatabaseFieldNumbers::ssessionEntrances},
    {"ssession_exits", &DatabaseFieldNumbers::ssessionExits},
};

// All others have the role of the log field that they show.
struct Role {
  int LogFieldNumbers::*logField;
  int DatabaseFieldNumbers::*number;
  bool uniqueToo;  // also a field that counts distinct values
};
constexpr Role roles[] = {
    {&LogFieldNumbers::page, &DatabaseFieldNumbers::page, true},
    {&LogFieldNumbers::dateTime, &DatabaseFieldNumbers::dateTime, true},
    {&LogFieldNumbers::host, &DatabaseFieldNumbers::host, false},
    {&LogFieldNumbers::dayOfWeek, &DatabaseFieldNumbers::dayOfWeek, true},
    {&LogFieldNumbers::weekOfYear, &DatabaseFieldNumbers::weekOfYear, true},
    {&LogFieldNumbers::hourOfDay, &DatabaseFieldNumbers::hourOfDay, true},
    {&LogFieldNumbers::sessionPage, &DatabaseFieldNumbers::sessionPage, false},
    {&LogFieldNumbers::sessionVisitorId, &DatabaseFieldNumbers::sessionVisitorId, false},
    {&LogFieldNumbers::sessionId, &DatabaseFieldNumbers::sessionId, true},
    {&LogFieldNumbers::sessionEvent, &DatabaseFieldNumbers::sessionEvent, true},
};

}  // namespace

// Can run again on the same definition: every member that depends on the node is set anew.
void DatabaseFieldDef::Load(Profile& itsProfile) {
  profile = &itsProfile;
  name = node->GetName();
  // Emptied so that the next request builds the column name from the name just read.
  sqlColumnName = "";
  type = ReadType(node);
  aggregation = ReadAggregation(node, name, type);
  logFieldName = OptionText(node, "log_field", name.c_str());
  // Other types ignore the option even when their node has it.
  onlyWith = type == DatabaseFieldType::Unique ? OptionText(node, "only_with") : "";

  suppressTop = OptionInt(node, "suppress_top", 0);
  suppressBottom = OptionInt(node, "suppress_bottom", 2);
  alwaysIncludeBottomLevelItems =
      OptionBool(node, "always_include_bottom_level_items", OptionBool(node, "always_include_leaves", false));
  const LogFieldSet& logFields = profile->GetLogFields();
  int logField = logFields.FindField(logFieldName);
  // Without its log field in the profile, the field has empty levels and is not case sensitive.
  levels = logField != -1 ? ItemLevels(*this, logFields.GetField(logField)) : ItemLevels();
  caseSensitive = logField != -1 && logFields.GetField(logField).IsCaseSensitive();

  fieldLength = OptionInt(node, "field_length", 65535);
  integerTypeName = IntegerTypeName(OptionInt(node, "integer_bits", 0));
  ConfigNode* colorNode = node->FindSubnode("color");
  color = colorNode ? GetNodeColor(colorNode) : Color();
  entriesField = OptionBool(node, "entries_field", false);
  countsValues = OptionBool(node, "counts_values", false);
  decimalComma = OptionBool(node, "decimal_comma", false);
}

int DatabaseFieldDef::GetLogFieldNum() const {
  return ::GetLogFieldNum(*profile, logFieldName);
}

const sstring& DatabaseFieldDef::GetSQLColumnName() const {
  // Built on the first request and kept until the next Load, although the method is const; hence
  // the mutable member.
  if (sqlColumnName.empty()) sqlColumnName = MakeSqlColumnName(profile->GetContext(), name, GetSQLServerType(*profile));
  return sqlColumnName;
}

void DatabaseFieldSet::Load(Profile& profile) {
  ConfigNode* node = profile.GetNode()->GetSubnodeByPath("database.fields");
  // Thrown before anything is changed, so the set keeps what it had.
  if (!node) throw PlainError("Can't find node database.fields");
  // The keys are views into the names of the definitions, which the loads below replace. They are
  // entered again only after all fields are loaded.
  numberOfName.clear();
  FollowNodes(node, fields, retired);
  for (auto& field : fields) field->Load(profile);
  // With two fields of one name, emplace keeps the first number.
  for (size_t i = 0; i < fields.size(); i++) numberOfName.emplace(fields[i]->GetName(), static_cast<int>(i));
  FindNumbers(profile.GetLogFields());
}

int DatabaseFieldSet::FindField(std::string_view name) const {
  auto found = numberOfName.find(name);
  return found == numberOfName.end() ? -1 : found->second;
}

void DatabaseFieldSet::FindNumbers(const LogFieldSet& logFields) {
  // Back to -1 throughout, so that a part whose field is gone does not keep an old number.
  numbers = {};
  const LogFieldNumbers& logNumbers = logFields.Numbers();
  for (int i = 0; i < static_cast<int>(fields.size()); i++) {
    const DatabaseFieldDef& field = *fields[i];
    if (field.IsEntriesField()) numbers.entries = i;
    const auto column = std::ranges::find(sessionColumns, std::string_view(field.GetName()), &SessionColumn::name);
    if (column != std::end(sessionColumns)) {
      numbers.*column->number = i;
      continue;  // it names the log field of its source, which has the role
    }
    int logField = logFields.FindField(field.GetLogFieldName());
    if (logField == -1) continue;
    // Does not stop at the first match, since one log field can have several roles, such as page
    // and sessionPage. When several database fields fit one role, the last takes it.
    for (const Role& role : roles) {
      if (logNumbers.*role.logField != logField) continue;
      // A unique field fed by the host log field leaves the host number alone, while a string
      // field fed by it takes it.
      if (role.uniqueToo || field.GetType() != DatabaseFieldType::Unique) numbers.*role.number = i;
    }
  }
  // Needs the finished loop: the first three numbers come from roles, the last from a session
  // column's name.
  sessionsPossible = numbers.dateTime != -1 && numbers.sessionVisitorId != -1 && numbers.sessionEvent != -1 &&
                     numbers.ssessionEvents != -1;
}

bool DatabaseFieldSet::IsSessionField(int n) const {
  const auto isField = [&](const SessionColumn& column) { return numbers.*column.number == n; };
  // Columns that the profile lacks have the number -1, so without the first test -1 would pass as
  // a session field.
  return n != -1 && std::ranges::any_of(sessionColumns, isField);
}

const DatabaseFieldSet& GetDatabaseFieldSet(RunContext& ctx) {
  return GetCurrentProfile(ctx).GetDatabaseFields();
}
