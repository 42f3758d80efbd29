/*
 * Turns the description of one log column into nodes of a profile: a log field and, on request,
 * the database fields that go with it. AddLogField settles name, label and type, takes the column
 * away from whichever field had it, writes the node and then hands on the settled type, so a
 * second page that became "flat" gets none of the fields derived from a page. Nodes are looked up
 * before they are created, so a repeated call overwrites a field in place. The map of columns is
 * the only state kept between calls, and its entries are checked against the profile before use.
 */
#include "logs/formats/format_fields.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "base/digests.h"
#include "base/split_string.h"
#include "config/config_node.h"
#include "config/derived_log_fields.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"

namespace {

constexpr const char* labelPrefix = "$lang_stats.field_labels.";
constexpr const char* omittedColumns = "log.format.omit_database_fields";

bool IsOneOf(std::string_view text, std::initializer_list<std::string_view> names) {
  return std::find(names.begin(), names.end(), text) != names.end();
}

// The owner itself does not count, or writing the same "page" field a second time would find its
// own type taken and make it "flat".
bool IsTypeTaken(ConfigNode* fields, ConfigNode* owner, std::string_view type) {
  if (!IsOneOf(type, {"host", "page"})) return false;
  for (ConfigNode* field : fields->Subnodes()) {
    if (field != owner && OptionText(field, "type") == type) return true;
  }
  return false;
}

}  // namespace

FormatFields::FormatFields(ConfigNode* profile, DatabaseFields databaseFields)
    : ctx(profile->GetContext()), profile(profile), addsDatabaseFields(databaseFields == DatabaseFields::Add) {}

// Two fields cannot be fed by one column: the older one loses it. There may be thousands.
void FormatFields::TakeColumn(ConfigNode* fields, ConfigNode* owner, const LogFieldLayout& layout) {
  const auto getColumn = [&](ConfigNode* field) {
    return std::pair(OptionInt(field, "index", 0), OptionInt(field, "subindex", 0));
  };
  // Any number of fields may stand at 0, since no column feeds them, so there is nothing to take.
  if (layout.index == 0) return;
  // Filled once from what the profile has, so that each further column costs a lookup instead of a
  // walk through all fields. The owner is already in the profile here, with the column it had
  // before, if any.
  if (fieldsOfColumns.empty()) {
    for (ConfigNode* field : fields->Subnodes()) fieldsOfColumns.emplace(getColumn(field), field->GetName());
  }
  const std::pair column(layout.index, layout.subindex);
  const auto [first, end] = fieldsOfColumns.equal_range(column);
  for (auto known = first; known != end; ++known) {
    // An entry only says where a field once stood. One that moved from column 3 to 5 is still
    // listed under 3, and the comparison with its present column keeps it from being cleared when
    // another field takes 3.
    ConfigNode* field = fields->FindSubnode(known->second);
    if (!field || field == owner || getColumn(field) != column) continue;
    SetNodeInt(field, "index", 0);
    SetNodeInt(field, "subindex", 0);
  }
  // Stale entries of this column go as well. The owner is noted before its node has the new index,
  // which AddLogField writes right after this call.
  fieldsOfColumns.erase(first, end);
  fieldsOfColumns.emplace(column, owner->GetName());
}

// Fields that the program derives from this one.
void FormatFields::AddDerivedFields(int LogFieldNumbers::*source) {
  for (const DerivedLogField& derived : GetDerivedLogFields()) {
    if (derived.source != source || !derived.isStored || IsOmittedFromDatabase(derived.name)) continue;
    AddDatabaseField(derived.name, std::string(labelPrefix) + derived.name, derived.name,
                     GetDatabaseFieldLayout(derived.name, "flat"));
  }
}

void FormatFields::AddFieldsOfDatabase(std::string_view name, const std::string& label, std::string_view type) {
  // A name that stands among the numerical fields gets no database field here, nor any derived
  // ones.
  ConfigNode* numericalFields = profile->GetSubnodeByPath("database.numerical_fields");
  if (numericalFields && numericalFields->FindSubnode(name)) return;

  // A date column and a time column both end in the one field date_time: the second call finds the
  // node and writes the same values again. The name counts as well as the type, so a "flat" column
  // called "date" comes here too.
  if (IsOneOf(type, {"date", "time", "date_time"}) || IsOneOf(name, {"date", "time", "date_time"})) {
    AddDatabaseField("date_time", std::string(labelPrefix) + "date_time", "date_time",
                     GetDatabaseFieldLayout("date_time", "flat"));
    AddDerivedFields(&LogFieldNumbers::dateTime);
    return;
  }
  // The text of a user agent is worth little beside what is read out of it.
  if (type != "agent") AddDatabaseField(name, label, name, GetDatabaseFieldLayout(name, type));
  if (type == "host") AddDerivedFields(&LogFieldNumbers::host);
  if (type == "agent") AddDerivedFields(&LogFieldNumbers::agent);
  if (type == "url") AddDerivedFields(&LogFieldNumbers::url);
  if (type == "page") AddDerivedFields(&LogFieldNumbers::page);
}

bool FormatFields::IsOmittedFromDatabase(std::string_view name) {
  return IsListed("auto_setup.omit_database_fields", name) || IsListed(omittedColumns, name);
}

bool FormatFields::IsListed(const char* option, std::string_view name) {
  return std::ranges::count(SplitString(OptionText(profile, option), ","), name) > 0;
}

sstring MakeLogFieldName(std::string_view name) {
  std::string result;
  // Bytes are taken as unsigned because isalnum is undefined for negative values, and those from
  // 0x80 become "_" in any locale. Runs are not joined: "a - b" gives "a___b".
  for (unsigned char c : name) result += isalnum(c) && c < 0x80 ? static_cast<char>(tolower(c)) : '_';
  size_t first = result.find_first_not_of('_');
  // Names without an ASCII letter or digit, the empty one included, all come out alike, so a
  // caller that needs them distinct has to number them.
  if (first == result.npos) return "empty_field";
  result = result.substr(first, result.find_last_not_of('_') - first + 1);
  // Files and tables are called by it. Questions of surveys may differ in their last words alone.
  constexpr size_t longest = 200, kept = 40, digits = 8;
  if (result.size() <= longest) return result;
  // The digest is of the name as given, before case and punctuation are lost, so two long
  // questions with the same first 40 characters stay apart. The outcome has 40 + 1 + 8 = 49
  // characters.
  return result.substr(0, kept) + "_" + ComputeMD5HexOfString(name).substr(0, digits);
}

sstring LogFieldLabel(RunContext& ctx, std::string_view name) {
  std::string path = "lang_stats.field_labels." + std::string(name);
  if (ctx.processState.root->HasSubnode(path)) return "$" + path;
  std::string label(name);
  std::replace(label.begin(), label.end(), '_', ' ');
  return label;
}

// The name as the log has it reads best, if nothing in it could be taken for more than a name. `isKnown`: the field is
// what a label of its name says.
static std::string LabelOfColumn(RunContext& ctx, std::string_view name, std::string_view givenName, bool isKnown) {
  // "$" and quotes are missing from this list because labels are stored as templates, where "$"
  // begins a reference. Bytes from 0x80 pass, so headings in other scripts keep their text.
  auto isPlain = [](unsigned char c) { return isalnum(c) || c >= 0x80 || strchr(" -_./()%,?:;!+#", c); };
  std::string label = LogFieldLabel(ctx, name);
  if ((isKnown && label.starts_with('$')) || !std::all_of(givenName.begin(), givenName.end(), isPlain)) return label;
  label = givenName;
  std::replace(label.begin(), label.end(), '_', ' ');
  return label;
}

ConfigNode* FormatFields::AddLogField(std::string_view givenName, std::string_view givenType,
                                      const LogFieldLayout& layout, std::string_view heading) {
  // A language module may rename fields.
  sstring name = MakeLogFieldName(GetFieldDisplayName(ctx, MakeLogFieldName(givenName).c_str()));
  // The heading of an untyped column in a table may match a known label by chance, so its own text
  // is preferred to the reference.
  const bool isTextOfTable = !heading.empty() && givenType == "flat";
  const std::string label = LabelOfColumn(ctx, name, heading.empty() ? givenName : heading, !isTextOfTable);
  ConfigNode* fields = profile->GetSubnodeByPath("log.fields", IfMissing::Create);
  ConfigNode* field = fields->FindSubnode(name);
  if (!field) field = AddSubnode(fields, name.c_str());

  std::string_view type = givenType;
  // Brings the type to the names that the tests below and in AddFieldsOfDatabase compare with; a
  // "referrer" would otherwise get no fields derived from a URL.
  if (IsOneOf(type, {"referrer", "URL"})) type = "url";
  if (type == "date/time") type = "date_time";
  if (IsTypeTaken(fields, field, type)) type = "flat";
  TakeColumn(fields, field, layout);

  // All properties are written, defaults included, since the node may come from an earlier line
  // with another layout.
  SetNodeString(field, "type", type);
  SetNodeString(field, "label", label, TextKind::Template);
  SetNodeInt(field, "index", layout.index);
  SetNodeInt(field, "subindex", layout.subindex);
  SetNodeString(field, "hierarchy_dividers", layout.hierarchyDividers);
  SetNodeBool(field, "left_to_right", layout.leftToRight);
  SetNodeBool(field, "leading_divider", layout.leadingDivider);
  SetNodeBool(field, "case_sensitive", layout.caseSensitive);

  if (!addsDatabaseFields) return field;
  // What a table has was wanted by somebody, whatever is left out of what follows from other fields.
  const bool isWanted = heading.empty() ? !IsOmittedFromDatabase(name) : !IsListed(omittedColumns, name);
  if (isWanted) AddFieldsOfDatabase(name, label, type);
  return field;
}

DatabaseFieldLayout FormatFields::GetDatabaseFieldLayout(std::string_view name, std::string_view logFieldType) {
  DatabaseFieldLayout layout;
  // Names go before types: derived fields arrive here as "flat" and can be told apart by name
  // alone. What fits no case keeps the defaults of the struct.
  if (name == "date_time") {
    layout.displayFormatType = "date_time";
    layout.suppressBottom = 3;
  } else if (name == "day_of_week" || name == "hour_of_day") {
    layout.displayFormatType = name == "day_of_week" ? "day_of_week" : "hour_of_day";
  } else if (name == "location") {
    layout.suppressBottom = 3;
  } else if (logFieldType == "host") {
    layout.suppressTop = 99;
    layout.suppressBottom = 99;
    layout.alwaysIncludeLeaves = true;
  } else if (logFieldType == "url") {
    layout.suppressTop = 1;
    layout.suppressBottom = 3;
    layout.alwaysIncludeLeaves = true;  // which page links here
  } else if (logFieldType == "page") {
    // Behind a firewall pages are whole URLs.
    bool isFirewall = OptionText(profile, "log.format.server_type") == "firewall";
    layout.suppressTop = isFirewall ? 1 : 0;
    layout.suppressBottom = isFirewall ? 2 : 9;
    layout.alwaysIncludeLeaves = !isFirewall;
  }
  return layout;
}

void FormatFields::AddDatabaseField(std::string_view name, std::string_view label, std::string_view logField,
                                    const DatabaseFieldLayout& layout) {
  ConfigNode* fields = profile->GetSubnodeByPath("database.fields", IfMissing::Create);
  ConfigNode* field = fields->FindSubnode(name);
  if (!field) field = AddSubnode(fields, std::string(name).c_str());
  SetNodeString(field, "label", label, TextKind::Template);
  SetNodeString(field, "type", layout.type);
  SetNodeString(field, "log_field", logField);
  if (!layout.displayFormatType.empty()) SetNodeString(field, "display_format_type", layout.displayFormatType);
  // GetDatabaseFieldLayout leaves the type at "string", so only a layout that a caller made with
  // another type ends here, without the values for suppression.
  if (std::string_view(layout.type) != "string") return;
  SetNodeInt(field, "suppress_top", layout.suppressTop);
  SetNodeInt(field, "suppress_bottom", layout.suppressBottom);
  SetNodeBool(field, "always_include_leaves", layout.alwaysIncludeLeaves);
}
