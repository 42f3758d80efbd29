/*
 * Fills in and extends the fields of a profile after its format has set up the first ones. The
 * functions work on shared groups of the profile, mainly "log.fields", "log.field_options" and
 * "database.fields", and mostly leave alone what is already there. SetUpNumericalFields has to run
 * before SetUpSessionFields, which needs the event field that it names and stores.
 * CompleteCrossReferenceGroups belongs behind whatever adds database fields, because it drops
 * groups whose fields are absent and adds the numbers that it finds.
 */
#include "logs/formats/profile_fields.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/errors.h"
#include "base/split_string.h"
#include "config/config_node.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/formats/format_fields.h"
#include "logs/recognition/geoip.h"

namespace {

// Creates the group when it is absent, so callers can walk or extend the result without a test for
// null.
ConfigNode* Group(ConfigNode* profile, const char* path) {
  return profile->GetSubnodeByPath(path, IfMissing::Create);
}

// The value of an option that the format gives wins.
void SetMissing(ConfigNode* node, const char* name, std::string_view value) {
  // Tests whether the option is there, not what it holds: one that the format has set to an empty
  // text stays empty.
  if (!node->FindSubnode(name)) SetNodeString(node, name, value, TextKind::Template);
}

// The first field of the type wins, in the order of the profile. A field without a type counts as
// "flat"; null means that there is none.
ConfigNode* FindLogFieldOfType(ConfigNode* profile, std::string_view type) {
  for (ConfigNode* field : Group(profile, "log.fields")->Subnodes()) {
    if (OptionText(field, "type", "flat") == type) return field;
  }
  return nullptr;
}

void CompleteLogField(ConfigNode* field) {
  std::string_view type = OptionText(field, "type", "flat");
  SetMissing(field, "label", LogFieldLabel(field->GetContext(), field->GetName()));
  if (type == "page") {
    SetMissing(field, "hierarchy_dividers", "/?");
    SetMissing(field, "left_to_right", "true");
    SetMissing(field, "leading_divider", "true");
    SetMissing(field, "case_sensitive", "true");
  } else if (type == "host") {
    SetMissing(field, "hierarchy_dividers", ".");
    SetMissing(field, "left_to_right", "false");
  }
}

void CompleteDatabaseField(ConfigNode* profile, ConfigNode* field) {
  SetMissing(field, "label", LogFieldLabel(profile->GetContext(), field->GetName()));
  SetMissing(field, "type", "string");
  SetMissing(field, "log_field", field->GetName());
  // The type and the log field have to be filled in before this point, since the lines from here
  // on read them. Numbers stop here: the layout below is for texts.
  if (OptionText(field, "type", "") != "string") return;

  ConfigNode* logField = Group(profile, "log.fields")->FindSubnode(OptionText(field, "log_field", ""));
  DatabaseFieldLayout layout =
      FormatFields(profile).GetDatabaseFieldLayout(field->GetName(), OptionText(logField, "type", "flat"));
  if (!layout.displayFormatType.empty()) SetMissing(field, "display_format_type", layout.displayFormatType);
  SetMissing(field, "suppress_top", std::to_string(layout.suppressTop));
  SetMissing(field, "suppress_bottom", std::to_string(layout.suppressBottom));
  SetMissing(field, "always_include_leaves", layout.alwaysIncludeLeaves ? "true" : "false");
}

// --- Numerical fields

bool IsChosen(ConfigNode* answers, ConfigNode* field) {
  ConfigNode* choices = answers->FindSubnode("numerical_fields");
  // Once the answers have the group, a field that it does not mention is not chosen, whatever its
  // default. Without the group the default decides, and a field without one is chosen.
  return choices ? OptionBool(choices, field->GetName(), false) : OptionBool(field, "default", true);
}

// Keeps a field that a chosen one depends on, even if it was not chosen itself: an average with
// the denominator "events" keeps "events". This looks one step far, as it asks whether the other
// is chosen, not whether it is wanted.
bool IsWanted(ConfigNode* answers, ConfigNode* fields, ConfigNode* field) {
  if (IsChosen(answers, field)) return true;
  // An average is a sum and the number that it is divided by; visitors may count with their page views alone.
  return std::ranges::any_of(fields->Subnodes(), [&](ConfigNode* other) {
    const bool isNeeded = OptionText(other, "average_denominator_field") == field->GetName() ||
                          OptionText(other, "only_with") == field->GetName();
    return isNeeded && IsChosen(answers, other);
  });
}

// An average is that of the entries which have a value.
void AddValueCount(FormatFields& fields, ConfigNode* average) {
  const std::string name = average->GetName() + std::string("_count");
  SetNodeString(average, "average_denominator_field", name);
  DatabaseFieldLayout layout;
  layout.type = "int";
  fields.AddDatabaseField(name, LogFieldLabel(fields.ctx, name), OptionText(average, "log_field"), layout);
  SetNodeBool(fields.profile, "database.fields." + name + ".counts_values", true);
}

std::string_view ReadAggregationMethod(ConfigNode* field) {
  const std::string_view method = OptionText(field, "aggregation_method");
  constexpr std::string_view known[] = {"", "sum", "average", "min", "max", "count", "minimum", "maximum"};
  // A "unique" field may name any method without an error; for other types an unknown one stops
  // the set-up here.
  if (std::ranges::find(known, method) == std::end(known) && OptionText(field, "type") != "unique")
    throw Error("$lang_messages.ERROR_UNKNOWN_AGGREGATION_METHOD", {method, field->GetName()});
  return method;
}

// The filters of the format set all log fields, also those that no database field keeps.
void AddNumericalField(ConfigNode* profile, ConfigNode* field, bool isWanted) {
  FormatFields fields(profile);
  const char* name = field->GetName();
  std::string_view logField = OptionText(field, "log_field", name);
  ConfigNode* logFields = Group(profile, "log.fields");
  // Logs with a header may call the client anything.
  ConfigNode* client = FindLogFieldOfType(profile, "host");
  // Where the format expects "hostname" but the header called the column "c-ip", unique visitors
  // are counted from "c-ip", the first field of type "host".
  if (OptionText(field, "type") == "unique" && client && !logFields->FindSubnode(logField))
    logField = client->GetName();
  if (!logFields->FindSubnode(logField)) {
    // A number whose log field the log does not have is dropped without an error, unless the
    // format says that it can do without; then an integer log field is created for it.
    if (OptionBool(field, "requires_log_field", true) || fields.IsOmittedFromDatabase(name)) return;
    fields.AddLogField(logField, "integer", {});
  }
  // Stands before the test of `isWanted`, so the option names the event field even when the number
  // itself is not kept. SetUpSessionFields then checks whether the database is fed by it.
  if (OptionBool(field, "sessions_event_field", false)) {
    SetNodeString(Group(profile, "log.field_options"), "sessions_event_field", logField);
  }
  if (!isWanted) return;

  std::string_view method = ReadAggregationMethod(field);
  sstring label = std::string(OptionText(field, "label", ""));
  if (label.empty()) label = LogFieldLabel(profile->GetContext(), name);
  if (method == "max") label += " $lang_stats.field_labels.max_tag";
  if (method == "min") label += " $lang_stats.field_labels.min_tag";

  ConfigNode* databaseFields = Group(profile, "database.fields");
  // A field of this name may already be there, for instance one that was made as text; it has to
  // go so that the number can take its place.
  if (ConfigNode* texts = databaseFields->FindSubnode(name)) databaseFields->DeleteSubnode(texts);
  DatabaseFieldLayout layout;
  layout.type = OptionText(field, "type", "int");
  layout.displayFormatType = OptionText(field, "display_format_type", "integer");
  fields.AddDatabaseField(name, label, logField, layout);
  ConfigNode* added = databaseFields->FindSubnode(name);
  // Copies just the options that are present, so the test below can tell whether the format has
  // given the average a denominator of its own.
  for (const char* option :
       {"aggregation_method", "average_denominator_field", "entries_field", "decimal_comma", "only_with"}) {
    if (field->FindSubnode(option)) SetNodeString(added, option, OptionText(field, option, ""));
  }
  if (method == "average" && !added->FindSubnode("average_denominator_field")) AddValueCount(fields, added);
}

// --- Sessions

enum class Source { Visitor, Page, Event, DateTime };
// An empty text in the last three members means that the option is not written at all. "none" as
// aggregation is a value of its own and is written.
struct SessionField {
  const char* name;
  const char* type;
  Source source;
  const char* aggregation;
  const char* displayFormatType;
  const char* sourceDatabaseField;
};
// The begin and the end of a session are the "min" and "max" of the same database field,
// "ssession_date_time".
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
bool FeedsDatabase(ConfigNode* profile, std::string_view logField) {
  return std::ranges::any_of(Group(profile, "database.fields")->Subnodes(),
                             [&](ConfigNode* field) { return OptionText(field, "log_field", "") == logField; });
}

// The log field that tells visitors or pages apart: the one that the format names, else the one of this type.
sstring ChooseSessionSource(ConfigNode* profile, const char* option, const char* type) {
  ConfigNode* options = Group(profile, "log.field_options");
  sstring name = std::string(OptionText(options, option, ""));
  if (name.empty()) {
    ConfigNode* field = FindLogFieldOfType(profile, type);
    name = field ? field->GetName() : "";
    SetNodeString(options, option, name);
  }
  return name == "none" ? sstring() : name;
}

}  // namespace

void CompleteFormatFields(ConfigNode* profile) {
  for (ConfigNode* field : Group(profile, "log.fields")->Subnodes()) CompleteLogField(field);
  for (ConfigNode* field : Group(profile, "database.fields")->Subnodes()) CompleteDatabaseField(profile, field);
}

// Takes a list such as "agent, referrer": blanks around the names are cut off and empty parts
// skipped. A name that is no log field raises an error that lists the known ones; fields in front
// of it have been added by then.
void AddFurtherFields(ConfigNode* profile, ConfigNode* answers) {
  FormatFields formatFields(profile);
  for (const std::string& part : SplitString(OptionText(answers, "further_fields", ""), ",")) {
    const std::string name(TrimLeadingWhitespace(TrimTrailingWhitespace(part)));
    if (name.empty()) continue;
    const LogFieldSet& fields = GetProfile(profile).GetLogFields();
    if (fields.FindField(name) == -1) {
      std::string known;
      for (size_t i = 0; i < fields.GetNumFields(); i++)
        known.append(i ? ", " : "").append(fields.GetField(i).GetName());
      throw Error("$lang_messages.ERROR_UNKNOWN_FURTHER_FIELD", {name, known});
    }
    std::string_view type = OptionText(Group(profile, "log.fields")->FindSubnode(name), "type", "flat");
    formatFields.AddDatabaseField(name, LogFieldLabel(profile->GetContext(), name), name,
                                  formatFields.GetDatabaseFieldLayout(name, type));
  }
}

// Places are derived from the client, so they are added just when the database has a field fed by
// the first log field of type "host". Places that are already there, or that the format leaves
// out, are passed over.
void AddPlaceFields(ConfigNode* profile) {
  FormatFields formatFields(profile);
  ConfigNode* fields = Group(profile, "database.fields");
  ConfigNode* logField = FindLogFieldOfType(profile, "host");
  const auto& all = fields->Subnodes();
  const auto found = std::ranges::find_if(
      all, [&](ConfigNode* field) { return logField && OptionText(field, "log_field") == logField->GetName(); });
  // Kept as a pointer, since the loop below adds to the same group and could invalidate an
  // iterator into its list.
  ConfigNode* host = found == all.end() ? nullptr : *found;
  for (const char* name : host ? GetKnownPlaceFields() : std::vector<const char*>()) {
    if (fields->FindSubnode(name) || formatFields.IsOmittedFromDatabase(name)) continue;
    formatFields.AddDatabaseField(name, LogFieldLabel(profile->GetContext(), name), name,
                                  formatFields.GetDatabaseFieldLayout(name, "flat"));
    if (std::string_view(name) != "country") continue;
    // Fields that stand in front get a place in the overview.
    ConfigNode* country = fields->FindSubnode(name);
    fields->DetachSubnode(country);
    fields->InsertSubnode(country, nullptr, host);
  }
  const auto placeFields = {"country", "region", "city", "location", "organization", "domain", "isp"};
  // Asked of the whole database, not just of the fields added above: a format that brings its own
  // "city" turns the lookup on even without a host field.
  if (std::ranges::any_of(placeFields, [&](const char* name) { return FeedsDatabase(profile, name); })) {
    SetNodeBool(profile, "log.processing.look_up_location_with_geoip", true);
  }
}

void SetUpNumericalFields(ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* fields = profile->GetSubnodeByPath("database.numerical_fields");
  if (!fields) return;
  for (ConfigNode* field : fields->Subnodes()) {
    // Also called for numbers that nobody wants, because their log fields and the event option are
    // set up there before it returns.
    AddNumericalField(profile, field, IsWanted(answers, fields, field));
  }

  ConfigNode* host = FindLogFieldOfType(profile, "host");
  ConfigNode* hostInDatabase = host ? Group(profile, "database.fields")->FindSubnode(host->GetName()) : nullptr;
  // Overwrites what the layout has given the field, unlike SetMissing, because the answer of the
  // user counts more than the defaults. Other answers leave the field as it is.
  if (hostInDatabase && OptionText(answers, "track_host", "") == "individually") {
    SetNodeInt(hostInDatabase, "suppress_top", 99);
    SetNodeInt(hostInDatabase, "suppress_bottom", 99);
    SetNodeBool(hostInDatabase, "always_include_leaves", true);
  }
}

void SetUpSessionFields(ConfigNode* profile) {
  sstring visitor = ChooseSessionSource(profile, "sessions_visitor_id_field", "host");
  sstring page = ChooseSessionSource(profile, "sessions_page_field", "page");
  sstring event = std::string(OptionText(Group(profile, "log.field_options"), "sessions_event_field", ""));
  ConfigNode* fields = Group(profile, "database.fields");
  const bool hasEvents = FeedsDatabase(profile, event);
  // Sessions need a visitor, a page, an event that feeds the database and a "date_time" field. If
  // one is absent, no session field is added, though the chosen visitor and page stay in the
  // options.
  if (visitor.empty() || page.empty() || !hasEvents || !fields->FindSubnode("date_time")) return;

  for (const SessionField& field : sessionFields) {
    if (fields->FindSubnode(field.name)) continue;
    // Indexed by the value of Source, so the order has to be that of the enum: Visitor, Page,
    // Event, DateTime.
    const sstring sources[] = {visitor, page, event, "date_time"};
    ConfigNode* added = AddSubnode(fields, field.name);
    SetNodeString(added, "label", LogFieldLabel(profile->GetContext(), field.name), TextKind::Template);
    SetNodeString(added, "type", field.type);
    SetNodeString(added, "log_field", sources[static_cast<int>(field.source)]);
    if (*field.aggregation) SetNodeString(added, "aggregation_method", field.aggregation);
    if (*field.displayFormatType) SetNodeString(added, "display_format_type", field.displayFormatType);
    if (*field.sourceDatabaseField) SetNodeString(added, "source_database_field", field.sourceDatabaseField);
  }
}

void CompleteCrossReferenceGroups(ConfigNode* profile) {
  ConfigNode* fields = Group(profile, "database.fields");
  ConfigNode* groups = Group(profile, "database.cross_reference_groups");
  // A copy, because groups are deleted while it is being walked.
  std::vector<ConfigNode*> all = groups->Subnodes();
  for (ConfigNode* group : all) {
    ConfigNode* members = group->GetSubnodeByPath("fields", IfMissing::Create);
    bool isComplete = true;
    for (ConfigNode* member : members->Subnodes()) {
      isComplete = isComplete && fields->FindSubnode(member->GetName());
    }
    // A group falls away when one of its members is not in the database, and also when it has no
    // members, as then there is no first one.
    ConfigNode* first = isComplete ? members->FirstSubnode() : nullptr;
    if (!first) {
      groups->DeleteSubnode(group);
      continue;
    }
    // The label comes from the first member that the format gave, before the numbers are added.
    SetMissing(group, "label", LogFieldLabel(profile->GetContext(), first->GetName()));
    for (ConfigNode* field : fields->Subnodes()) {
      std::string_view name = field->GetName();
      bool isNumber = OptionText(field, "type", "string") != "string";
      // A group of "page" in a database with the numbers "size" and "ssession_events" ends up with
      // "page" and "size": session numbers stay out. A member is told by its name, so its value is
      // left empty.
      if (isNumber && !name.starts_with("ssession")) SetMissing(members, field->GetName(), "");
    }
  }
}
