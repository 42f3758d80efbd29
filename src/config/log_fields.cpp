/*
 * Reads the nodes under "log.fields" into numbered definitions and adds the fields that the
 * program can compute from others. LogFieldSet::Load drives this: it finds out how lines are read,
 * reads the fields, adds nodes for derived ones and reads again, so that these get definitions and
 * numbers too. The nodes are the only place where derived fields are created; definitions and the
 * table of numbers are rebuilt from them by ReadFields. The functions at the end look fields up by
 * name in the set of a profile.
 */
#include "config/log_fields.h"

#include <cctype>
#include <string>

#include "base/errors.h"
#include "base/regexp.h"
#include "config/derived_log_fields.h"
#include "config/follow_nodes.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"

namespace {

struct LogFieldTypeName {
  const char* name;
  LogFieldType type;
};
constexpr LogFieldTypeName logFieldTypeNames[] = {
    {"page", LogFieldType::Page},
    {"url", LogFieldType::Url},
    {"date_time", LogFieldType::DateTime},
    {"date/time", LogFieldType::DateTime},
    {"date", LogFieldType::Date},
    {"time", LogFieldType::Time},
    {"host", LogFieldType::Host},
    {"visitorid", LogFieldType::VisitorId},
    {"response", LogFieldType::Response},
    {"agent", LogFieldType::Agent},
    {"size", LogFieldType::Size},
    {"integer", LogFieldType::Integer},
    {"hierarchical", LogFieldType::Hierarchical},
    {"flat", LogFieldType::Flat},
    {"duration_hms", LogFieldType::DurationHms},
};

// What the program derives is not a change that the user made: it never marks the profile modified.
void SetDerivedOption(ConfigNode* field, const char* name, std::string_view value) {
  ConfigNode* option = field->FindSubnode(name);
  if (!option) {
    option = NewNode(field->GetContext(), field, name);
    field->InsertSubnode(option, nullptr, nullptr, false);
  }
  // Stored as a template because a label is a reference, such as
  // "$lang_stats.field_labels.date_time".
  option->SetStringValue(value, TextKind::Template);
}

ConfigNode* SetUpDerivedField(ConfigNode* fields, const char* name, const char* type, std::string_view source) {
  ConfigNode* field = fields->FindSubnode(name);
  if (!field) {
    field = NewNode(fields->GetContext(), fields, name);
    fields->InsertSubnode(field, nullptr, nullptr, false);
  }
  // A label that the profile already has is kept, whereas the type and the source are written anew
  // at each load.
  if (!field->FindSubnode("label")) {
    SetDerivedOption(field, "label", std::string("$lang_stats.field_labels.") + name);
  }
  SetDerivedOption(field, "type", type);
  SetDerivedOption(field, "derived_from_1", source);
  return field;
}

// Finds the word only where no letter, digit or underscore touches it: "date" is not found in
// "date_time", but it is in "(date)". At the start of the text, at - 1 wraps to the largest
// size_t, which fails the range check and so counts as a border.
bool ContainsWord(std::string_view text, std::string_view word) {
  const auto isPartOfWord = [&](size_t at) {
    return at < text.size() && (isalnum(static_cast<unsigned char>(text[at])) || text[at] == '_');
  };
  for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
    if (!isPartOfWord(at - 1) && !isPartOfWord(at + word.size())) return true;
  }
  return false;
}

}  // namespace

void LogFieldDef::Load() {
  name = node->GetName();
  std::string_view typeName = OptionText(node, "type", "flat");
  const LogFieldTypeName* known = nullptr;
  for (const auto& candidate : logFieldTypeNames) {
    if (EqualsIgnoreCase(candidate.name, typeName)) {
      known = &candidate;
      break;
    }
  }
  if (!known) throw Error("$lang_messages.ERROR_UNKNOWN_LOG_FIELD_TYPE", {typeName, name});
  type = known->type;
  index = OptionInt(node, "index", 0);
  subindex = OptionInt(node, "subindex", 0);

  ConfigNode* dividers = node->FindSubnode("hierarchy_dividers");
  if (!dividers && typeName == "hierarchical") {
    throw PlainError("No hierarchy_dividers specified for hierarchical field " + std::string(name));
  }
  // A URL is always split at "/" and "?", whatever its node says. Other types use the dividers of
  // the node, or "/" without them.
  hierarchyDividers = type == LogFieldType::Url ? "/?" : dividers ? dividers->GetStringValue() : "/";
  caseSensitive = OptionBool(node, "case_sensitive", false);
  leftToRight = OptionBool(node, "left_to_right", true);
}

LineFormat GetLineFormat(const Profile& profile) {
  ConfigNode* format = profile.GetNode()->GetSubnodeByPath("log.format");
  if (OptionBool(format, "parse_only_with_filters", false)) return LineFormat::Script;
  std::string_view expression = OptionText(format, "parsing_regular_expression");
  // ".*" has no groups that could fill fields, so it counts like a missing expression and the
  // columns are used.
  return expression.empty() || expression == ".*" ? LineFormat::Columns : LineFormat::Pattern;
}

// The order matters. IsDelivered, on which both Add steps rely, needs to know what reads the lines
// as well as the numbers of the first reading. The session fields come last because each
// ReadFields resets all numbers, theirs included.
void LogFieldSet::Load(Profile& profile) {
  node = profile.GetNode()->GetSubnodeByPath("log.fields");
  if (!node) throw PlainError("Can't find node log.fields");
  FindOutWhatReadsLines(profile);
  ReadFields();
  AddDateTime();
  AddDerivedFields();
  ReadFields();
  FindSessionFields(profile);
}

void LogFieldSet::ReadFields() {
  // The keys are views of the names inside the definitions. They have to go before FollowNodes and
  // Load change or retire these.
  numberOfName.clear();
  FollowNodes(node, fields, retired);
  for (auto& field : fields) field->Load();
  // emplace keeps an existing entry, so of two fields with the same name the first one is found.
  for (size_t i = 0; i < fields.size(); i++) numberOfName.emplace(fields[i]->name, static_cast<int>(i));
  // A second pass, because a source may stand behind the field that is derived from it, and
  // FindField needs the complete table. An unknown or missing source gives -1.
  for (auto& field : fields) {
    field->firstSource = FindField(OptionText(field->node, "derived_from_1", ""));
    field->secondSource = FindField(OptionText(field->node, "derived_from_2", ""));
  }
  FindNumbers();
}

int LogFieldSet::FindField(std::string_view name) const {
  auto found = numberOfName.find(name);
  return found == numberOfName.end() ? -1 : found->second;
}

// Where several fields match the same test the last one wins, unlike in FindField. The type is
// tested before a name further down the chain: a field of type "host" that is called "date" counts
// as the host.
void LogFieldSet::FindNumbers() {
  numbers = {};
  for (int i = 0; i < static_cast<int>(fields.size()); i++) {
    std::string_view name = fields[i]->name;
    LogFieldType type = fields[i]->type;
    if (type == LogFieldType::Page) {
      numbers.page = i;
    } else if (type == LogFieldType::Host) {
      numbers.host = i;
    } else if (type == LogFieldType::Url) {
      numbers.url = i;
    } else if (type == LogFieldType::DateTime || name == "date_time") {
      numbers.dateTime = i;
    } else if (type == LogFieldType::Date || name == "date") {
      numbers.date = i;
    } else if (name == "time") {
      numbers.time = i;
    } else if (type == LogFieldType::Agent) {
      numbers.agent = i;
    }
    if (name == "cs-uri-query" || name == "cs_uri_query" || name == "URL query") numbers.query = i;
  }
  // Each table entry points to the member of LogFieldNumbers that it fills. This finds a field by
  // its name alone, whether the log delivers it or the program derives it.
  for (const DerivedLogField& derived : GetDerivedLogFields()) numbers.*derived.number = FindField(derived.name);
}

void LogFieldSet::FindOutWhatReadsLines(const Profile& profile) {
  lineFormat = GetLineFormat(profile);
  numGroups = 0;
  if (lineFormat == LineFormat::Pattern)
    numGroups = Regexp(OptionText(profile.GetNode(), "log.format.parsing_regular_expression")).CountGroups();
  ConfigNode* preprocessor = profile.GetNode()->GetSubnodeByPath("log.filter_preprocessor");
  scriptsThatReadLine = preprocessor ? preprocessor->GetText() : "";
  if (ConfigNode* filters = profile.GetNode()->GetSubnodeByPath("log.parsing_filters")) {
    // The line break keeps the last word of one script apart from the first of the next, which
    // ContainsWord would otherwise take for one word.
    for (ConfigNode* filter : filters->Subnodes()) scriptsThatReadLine.append("\n").append(filter->GetText());
  }
}

// That a format names a field does not say that it is in the line: it may want levels for one that the program derives.
bool LogFieldSet::IsDelivered(int field) const {
  if (field == -1 || fields[field]->IsDerived()) return false;
  if (lineFormat == LineFormat::Columns) return fields[field]->HasColumn();
  // Groups fill the fields in order, so with three groups the fields 0, 1 and 2 are delivered. Any
  // other field counts as delivered if a script mentions its name. Without a pattern numGroups is
  // 0 and the scripts alone decide.
  return static_cast<size_t>(field) < numGroups || ContainsWord(scriptsThatReadLine, fields[field]->name);
}

// Logs that write the date and the time apart, or leave one of them out.
void LogFieldSet::AddDateTime() {
  if (IsDelivered(numbers.dateTime)) {
    // The field may have been recognised by its name, with another type. The definition takes over
    // the new type at the next ReadFields.
    SetDerivedOption(fields[numbers.dateTime]->node, "type", "date_time");
    return;
  }
  // The date is the first source if there is one, and the time is then the second. With a time
  // alone, the time is the first source and is not entered a second time.
  int source = numbers.date != -1 ? numbers.date : numbers.time;
  if (source == -1) return;
  ConfigNode* dateTime = SetUpDerivedField(node, "date_time", "date_time", fields[source]->name);
  if (source != numbers.time && numbers.time != -1) {
    SetDerivedOption(dateTime, "derived_from_2", fields[numbers.time]->name);
  }
  // Gives date_time its number before AddDerivedFields looks for sources.
  ReadFields();
}

void LogFieldSet::AddDerivedFields() {
  for (const DerivedLogField& derived : GetDerivedLogFields()) {
    int source = numbers.*derived.source;
    // The numbers do not change within this loop: a field that is added here can serve as a source
    // only after the next ReadFields.
    int existing = numbers.*derived.number;
    // A log that delivers a field of this name knows better than the program.
    if (source == -1 || source == existing || IsDelivered(existing)) continue;
    // A log format may divide a field that has no levels by itself.
    const bool hasLevels = derived.dividers || (existing != -1 && fields[existing]->type == LogFieldType::Hierarchical);
    ConfigNode* field =
        SetUpDerivedField(node, derived.name, hasLevels ? "hierarchical" : "flat", fields[source]->name);
    // Without dividers in the table, those that the log format has set for the field stay as they
    // are.
    if (!derived.dividers) continue;
    SetDerivedOption(field, "hierarchy_dividers", derived.dividers);
    SetDerivedOption(field, "leading_divider", "false");
    SetDerivedOption(field, "left_to_right", "true");
  }
}

void LogFieldSet::FindSessionFields(const Profile& profile) {
  struct Choice {
    const char* option;
    int LogFieldNumbers::*number;
  };
  constexpr Choice choices[] = {
      {"log.field_options.sessions_visitor_id_field", &LogFieldNumbers::sessionVisitorId},
      {"log.field_options.sessions_page_field", &LogFieldNumbers::sessionPage},
      {"log.field_options.sessions_event_field", &LogFieldNumbers::sessionEvent},
      {"log.field_options.sessions_id_field", &LogFieldNumbers::sessionId},
  };
  for (const Choice& choice : choices) {
    ConfigNode* option = profile.GetNode()->GetSubnodeByPath(choice.option);
    const std::string name = option ? GetShownText(option) : "";
    // An empty option and "none" leave the number at -1, and so does a name that no field has.
    if (!name.empty() && !(name == "none")) numbers.*choice.number = FindField(name);
  }
}

int GetLogFieldNum(Profile& profile, std::string_view name) {
  // A dot separates the steps of a node path, so such a name could not be reached as a single
  // node.
  if (name.find('.') != std::string_view::npos) {
    throw PlainError("Log field name '" + std::string(name) + "' contains a dot (.)");
  }
  int number = profile.GetLogFields().FindField(name);
  if (number != -1) return number;
  // Unlike the derived fields, this one counts as a change of the profile. It has no type yet and
  // so loads as flat.
  AddSubnode(profile.GetNode()->GetSubnodeByPath("log.fields"), name)->MarkModified();
  // The set is fetched again, since the new field has no number in what was read before.
  return profile.GetLogFields().FindField(name);
}

const LogFieldSet& GetLogFieldSet(RunContext& ctx) {
  return GetCurrentProfile(ctx).GetLogFields();
}

int FindLogField(RunContext& ctx, std::string_view name) {
  return ctx.processState.profile ? GetLogFieldSet(ctx).FindField(name) : -1;
}
