#include "logs/formats/profile_fields.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/errors.h"
#include "base/split_string.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/formats/format_fields.h"
#include "logs/recognition/geoip.h"

namespace {

ConfigNode* Group(RunContext& ctx, ConfigNode* profile, const char* path) {
  return profile->GetSubnodeByPath(ctx, path, IfMissing::Create);
}

// The value of an option that the format gives wins.
void SetMissing(RunContext& ctx, ConfigNode* node, const char* name, std::string_view value) {
  if (!node->FindSubnode(ctx, name)) SetNodeString(ctx, node, name, value, TextKind::Template);
}

ConfigNode* FindLogFieldOfType(RunContext& ctx, ConfigNode* profile, std::string_view type) {
  for (ConfigNode* field : Group(ctx, profile, "log.fields")->Subnodes(ctx)) {
    if (OptionText(ctx, field, "type", "flat") == type) return field;
  }
  return nullptr;
}

void CompleteLogField(RunContext& ctx, ConfigNode* field) {
  std::string_view type = OptionText(ctx, field, "type", "flat");
  SetMissing(ctx, field, "label", LogFieldLabel(ctx, field->GetName()));
  if (type == "page") {
    SetMissing(ctx, field, "hierarchy_dividers", "/?");
    SetMissing(ctx, field, "left_to_right", "true");
    SetMissing(ctx, field, "leading_divider", "true");
    SetMissing(ctx, field, "case_sensitive", "true");
  } else if (type == "host") {
    SetMissing(ctx, field, "hierarchy_dividers", ".");
    SetMissing(ctx, field, "left_to_right", "false");
  }
}

void CompleteDatabaseField(RunContext& ctx, ConfigNode* profile, ConfigNode* field) {
  SetMissing(ctx, field, "label", LogFieldLabel(ctx, field->GetName()));
  SetMissing(ctx, field, "type", "string");
  SetMissing(ctx, field, "log_field", field->GetName());
  if (OptionText(ctx, field, "type", "") != "string") return;

  ConfigNode* logField = Group(ctx, profile, "log.fields")->FindSubnode(ctx, OptionText(ctx, field, "log_field", ""));
  DatabaseFieldLayout layout =
      FormatFields(ctx, profile).GetDatabaseFieldLayout(field->GetName(), OptionText(ctx, logField, "type", "flat"));
  if (!layout.displayFormatType.empty()) SetMissing(ctx, field, "display_format_type", layout.displayFormatType);
  SetMissing(ctx, field, "suppress_top", std::to_string(layout.suppressTop));
  SetMissing(ctx, field, "suppress_bottom", std::to_string(layout.suppressBottom));
  SetMissing(ctx, field, "always_include_leaves", layout.alwaysIncludeLeaves ? "true" : "false");
}

// --- Numerical fields

bool IsChosen(RunContext& ctx, ConfigNode* answers, ConfigNode* field) {
  ConfigNode* choices = answers->FindSubnode(ctx, "numerical_fields");
  return choices ? OptionBool(ctx, choices, field->GetName(), false) : OptionBool(ctx, field, "default", true);
}

bool IsWanted(RunContext& ctx, ConfigNode* answers, ConfigNode* fields, ConfigNode* field) {
  if (IsChosen(ctx, answers, field)) return true;
  // An average is a sum and the number that it is divided by.
  for (ConfigNode* other : fields->Subnodes(ctx)) {
    bool isDenominator = OptionText(ctx, other, "average_denominator_field", "") == field->GetName();
    if (isDenominator && IsChosen(ctx, answers, other)) return true;
  }
  return false;
}

// An average is that of the entries which have a value.
void AddValueCount(RunContext& ctx, FormatFields& fields, ConfigNode* average) {
  const std::string name = average->GetName() + std::string("_count");
  SetNodeString(ctx, average, "average_denominator_field", name);
  DatabaseFieldLayout layout;
  layout.type = "int";
  fields.AddDatabaseField(name, LogFieldLabel(ctx, name), OptionText(ctx, average, "log_field"), layout);
  SetNodeBool(ctx, fields.profile, "database.fields." + name + ".counts_values", true);
}

// The filters of the format set all log fields, also those that no database field keeps.
void AddNumericalField(RunContext& ctx, ConfigNode* profile, ConfigNode* field, bool isWanted) {
  FormatFields fields(ctx, profile);
  const char* name = field->GetName();
  std::string_view logField = OptionText(ctx, field, "log_field", name);
  if (!Group(ctx, profile, "log.fields")->FindSubnode(ctx, logField)) {
    if (OptionBool(ctx, field, "requires_log_field", true) || fields.IsOmittedFromDatabase(name)) return;
    fields.AddLogField(logField, "integer", {});
  }
  if (OptionBool(ctx, field, "sessions_event_field", false)) {
    SetNodeString(ctx, Group(ctx, profile, "log.field_options"), "sessions_event_field", logField);
  }
  if (!isWanted) return;

  std::string_view method = OptionText(ctx, field, "aggregation_method", "");
  sstring label = std::string(OptionText(ctx, field, "label", ""));
  if (label.empty()) label = LogFieldLabel(ctx, name);
  if (method == "max") label += " $lang_stats.field_labels.max_tag";
  if (method == "min") label += " $lang_stats.field_labels.min_tag";

  ConfigNode* databaseFields = Group(ctx, profile, "database.fields");
  if (ConfigNode* texts = databaseFields->FindSubnode(ctx, name)) databaseFields->DeleteSubnode(ctx, texts);
  DatabaseFieldLayout layout;
  layout.type = OptionText(ctx, field, "type", "int");
  layout.displayFormatType = OptionText(ctx, field, "display_format_type", "integer");
  fields.AddDatabaseField(name, label, logField, layout);
  ConfigNode* added = databaseFields->FindSubnode(ctx, name);
  for (const char* option : {"aggregation_method", "average_denominator_field", "entries_field", "decimal_comma"}) {
    if (field->FindSubnode(ctx, option)) SetNodeString(ctx, added, option, OptionText(ctx, field, option, ""));
  }
  if (method == "average" && !added->FindSubnode(ctx, "average_denominator_field")) AddValueCount(ctx, fields, added);
}

// --- Sessions

enum class Source { Visitor, Page, Event, DateTime };
struct SessionField {
  const char* name;
  const char* type;
  Source source;
  const char* aggregation;
  const char* displayFormatType;
  const char* sourceDatabaseField;
};
constexpr SessionField sessionFields[] = {
    {"ssessions", "unique", Source::Visitor, "", "integer", "ssession_id"},
    {"ssession_id", "int", Source::Visitor, "none", "", ""},
    {"ssession_users", "unique", Source::Visitor, "", "integer", ""},
    {"ssession_user", "string", Source::Visitor, "", "", ""},
    {"ssession_page", "string", Source::Page, "", "", ""},
    {"ssession_date_time", "int", Source::DateTime, "none", "", ""},
    {"ssession_begin", "int", Source::DateTime, "min", "", "ssession_date_time"},
    {"ssession_end", "int", Source::DateTime, "max", "", "ssession_date_time"},
    {"ssession_events", "int", Source::Event, "sum", "integer", ""},
    {"ssession_duration", "int", Source::Event, "sum", "duration_compact", ""},
    {"ssession_entrances", "int", Source::Event, "sum", "integer", ""},
    {"ssession_exits", "int", Source::Event, "sum", "integer", ""},
};

// Whether the database has a field that this log field feeds.
bool FeedsDatabase(RunContext& ctx, ConfigNode* profile, std::string_view logField) {
  return std::ranges::any_of(Group(ctx, profile, "database.fields")->Subnodes(ctx),
                             [&](ConfigNode* field) { return OptionText(ctx, field, "log_field", "") == logField; });
}

// The log field that tells visitors or pages apart: the one that the format names, else the one of this type.
sstring ChooseSessionSource(RunContext& ctx, ConfigNode* profile, const char* option, const char* type) {
  ConfigNode* options = Group(ctx, profile, "log.field_options");
  sstring name = std::string(OptionText(ctx, options, option, ""));
  if (name.empty()) {
    ConfigNode* field = FindLogFieldOfType(ctx, profile, type);
    name = field ? field->GetName() : "";
    SetNodeString(ctx, options, option, name);
  }
  return name == "none" ? sstring() : name;
}

}  // namespace

void CompleteFormatFields(RunContext& ctx, ConfigNode* profile) {
  for (ConfigNode* field : Group(ctx, profile, "log.fields")->Subnodes(ctx)) CompleteLogField(ctx, field);
  for (ConfigNode* field : Group(ctx, profile, "database.fields")->Subnodes(ctx))
    CompleteDatabaseField(ctx, profile, field);
}

void AddFurtherFields(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  FormatFields formatFields(ctx, profile);
  for (const std::string& part : SplitString(OptionText(ctx, answers, "further_fields", ""), ",")) {
    const std::string name(TrimLeadingWhitespace(TrimTrailingWhitespace(part)));
    if (name.empty()) continue;
    const LogFieldSet& fields = GetProfile(ctx, profile).GetLogFields(ctx);
    if (fields.FindField(name) == -1) {
      std::string known;
      for (size_t i = 0; i < fields.GetNumFields(); i++)
        known.append(i ? ", " : "").append(fields.GetField(i).GetName());
      throw Error("$lang_messages.ERROR_UNKNOWN_FURTHER_FIELD", {name, known});
    }
    std::string_view type = OptionText(ctx, Group(ctx, profile, "log.fields")->FindSubnode(ctx, name), "type", "flat");
    formatFields.AddDatabaseField(name, LogFieldLabel(ctx, name), name,
                                  formatFields.GetDatabaseFieldLayout(name, type));
  }
}

void AddPlaceFields(RunContext& ctx, ConfigNode* profile) {
  FormatFields formatFields(ctx, profile);
  ConfigNode* fields = Group(ctx, profile, "database.fields");
  ConfigNode* logField = FindLogFieldOfType(ctx, profile, "host");
  const auto& all = fields->Subnodes(ctx);
  const auto found = std::ranges::find_if(
      all, [&](ConfigNode* field) { return logField && OptionText(ctx, field, "log_field") == logField->GetName(); });
  ConfigNode* host = found == all.end() ? nullptr : *found;
  for (const char* name : host ? GetKnownPlaceFields() : std::vector<const char*>()) {
    if (fields->FindSubnode(ctx, name) || formatFields.IsOmittedFromDatabase(name)) continue;
    formatFields.AddDatabaseField(name, LogFieldLabel(ctx, name), name,
                                  formatFields.GetDatabaseFieldLayout(name, "flat"));
    if (std::string_view(name) != "country") continue;
    // Fields that stand in front get a place in the overview.
    ConfigNode* country = fields->FindSubnode(ctx, name);
    fields->DetachSubnode(ctx, country);
    fields->InsertSubnode(ctx, country, nullptr, host);
  }
  const auto placeFields = {"country", "region", "city", "location", "organization", "domain", "isp"};
  if (std::ranges::any_of(placeFields, [&](const char* name) { return FeedsDatabase(ctx, profile, name); })) {
    SetNodeBool(ctx, profile, "log.processing.look_up_location_with_geoip", true);
  }
}

void SetUpNumericalFields(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* fields = profile->GetSubnodeByPath(ctx, "database.numerical_fields");
  if (!fields) return;
  for (ConfigNode* field : fields->Subnodes(ctx)) {
    AddNumericalField(ctx, profile, field, IsWanted(ctx, answers, fields, field));
  }

  ConfigNode* host = FindLogFieldOfType(ctx, profile, "host");
  ConfigNode* hostInDatabase =
      host ? Group(ctx, profile, "database.fields")->FindSubnode(ctx, host->GetName()) : nullptr;
  if (hostInDatabase && OptionText(ctx, answers, "track_host", "") == "individually") {
    SetNodeInt(ctx, hostInDatabase, "suppress_top", 99);
    SetNodeInt(ctx, hostInDatabase, "suppress_bottom", 99);
    SetNodeBool(ctx, hostInDatabase, "always_include_leaves", true);
  }
}

void SetUpSessionFields(RunContext& ctx, ConfigNode* profile) {
  sstring visitor = ChooseSessionSource(ctx, profile, "sessions_visitor_id_field", "host");
  sstring page = ChooseSessionSource(ctx, profile, "sessions_page_field", "page");
  sstring event = std::string(OptionText(ctx, Group(ctx, profile, "log.field_options"), "sessions_event_field", ""));
  ConfigNode* fields = Group(ctx, profile, "database.fields");
  const bool hasEvents = FeedsDatabase(ctx, profile, event);
  if (visitor.empty() || page.empty() || !hasEvents || !fields->FindSubnode(ctx, "date_time")) return;

  for (const SessionField& field : sessionFields) {
    if (fields->FindSubnode(ctx, field.name)) continue;
    const sstring sources[] = {visitor, page, event, "date_time"};
    ConfigNode* added = AddSubnode(ctx, fields, field.name);
    SetNodeString(ctx, added, "label", LogFieldLabel(ctx, field.name), TextKind::Template);
    SetNodeString(ctx, added, "type", field.type);
    SetNodeString(ctx, added, "log_field", sources[static_cast<int>(field.source)]);
    if (*field.aggregation) SetNodeString(ctx, added, "aggregation_method", field.aggregation);
    if (*field.displayFormatType) SetNodeString(ctx, added, "display_format_type", field.displayFormatType);
    if (*field.sourceDatabaseField) SetNodeString(ctx, added, "source_database_field", field.sourceDatabaseField);
  }
}

void CompleteCrossReferenceGroups(RunContext& ctx, ConfigNode* profile) {
  ConfigNode* fields = Group(ctx, profile, "database.fields");
  ConfigNode* groups = Group(ctx, profile, "database.cross_reference_groups");
  std::vector<ConfigNode*> all = groups->Subnodes(ctx);
  for (ConfigNode* group : all) {
    ConfigNode* members = group->GetSubnodeByPath(ctx, "fields", IfMissing::Create);
    bool isComplete = true;
    for (ConfigNode* member : members->Subnodes(ctx)) {
      isComplete = isComplete && fields->FindSubnode(ctx, member->GetName());
    }
    ConfigNode* first = isComplete ? members->FirstSubnode(ctx) : nullptr;
    if (!first) {
      groups->DeleteSubnode(ctx, group);
      continue;
    }
    SetMissing(ctx, group, "label", LogFieldLabel(ctx, first->GetName()));
    for (ConfigNode* field : fields->Subnodes(ctx)) {
      std::string_view name = field->GetName();
      bool isNumber = OptionText(ctx, field, "type", "string") != "string";
      if (isNumber && !name.starts_with("ssession")) SetMissing(ctx, members, field->GetName(), "");
    }
  }
}
