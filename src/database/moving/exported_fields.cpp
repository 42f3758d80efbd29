/*
 * Compares the fields of an exported database with those of a profile by putting the exported
 * groups into a copy of the profile, so that both sides are interpreted in the same way, and
 * raises at the first difference.
 */
#include "database/moving/exported_fields.h"

#include <algorithm>
#include <string_view>

#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/profile.h"
#include "database/moving/export_files.h"

namespace {

// What differs between two fields that have to be the same; null when nothing does.
const char* FindDifference(const DatabaseFieldDef& a, const DatabaseFieldDef& b) {
  // As string_view the names are compared by their text, not by address.
  if (a.GetType() != b.GetType() || std::string_view(a.GetIntegerTypeName()) != b.GetIntegerTypeName()) return "type";
  if (a.GetAggregation() != b.GetAggregation()) return "aggregation_method";
  if (std::string_view(a.GetLogFieldName()) != b.GetLogFieldName()) return "log_field";
  if (!(a.GetLevels() == b.GetLevels())) return "levels";
  if (a.IsCaseSensitive() != b.IsCaseSensitive()) return "case_sensitive";
  if (a.GetFieldLength() != b.GetFieldLength()) return "field_length";
  return nullptr;
}

void ReplaceGroup(ConfigNode* profile, const char* path, ConfigNode* group) {
  ConfigNode* own = profile->GetSubnodeByPath(path, IfMissing::Create);
  // Emptied first, as otherwise fields that only the profile has would stay after the merge and
  // hide a difference.
  own->DeleteAllSubnodes();
  MergeNode(own, group);
}

}  // namespace

void CheckExportedFields(Profile& profile, const std::string& databaseFieldsText, ConfigNode* logFields,
                         const std::string& folder) {
  RunContext& ctx = profile.GetContext();
  const std::string path = folder + export_names::databaseFields;
  OwnedNode databaseFields(NewNode(ctx, nullptr, "fields"));
  ParseConfigText(databaseFields.get(), databaseFieldsText, path, CfgKind::Option);

  // As the profile would see them
  OwnedNode node(profile.GetNode()->Clone());
  ReplaceGroup(node.get(), "database.fields", databaseFields.get());
  // Without them the copy keeps the log fields of the profile.
  if (logFields) ReplaceGroup(node.get(), "log.fields", logFields);
  Profile exporting(node.get());
  const DatabaseFieldSet& theirs = exporting.GetDatabaseFields();
  const DatabaseFieldSet& ours = profile.GetDatabaseFields();

  const auto nameOf = [](const DatabaseFieldSet& fields, size_t n) {
    // The "-" stands for a field behind the end of the shorter list. With three exported fields
    // and two own ones, n = 2 compares a name with "-" and raises for position 3, so GetField
    // below is not called out of range.
    return n < fields.GetNumFields() ? fields.GetField(n).GetName() : "-";
  };
  // Fields are compared by position, so the same fields in another order are refused too.
  for (size_t n = 0; n < std::max(theirs.GetNumFields(), ours.GetNumFields()); n++) {
    const std::string_view name = nameOf(theirs, n), ownName = nameOf(ours, n);
    if (name != ownName)
      throw Error("$lang_messages.ERROR_IMPORT_FIELD_NAME",
                  {path, std::to_string(n + 1), name, profile.GetName(), ownName});
    if (const char* difference = FindDifference(theirs.GetField(n), ours.GetField(n)))
      throw Error("$lang_messages.ERROR_IMPORT_FIELD", {path, name, profile.GetName(), difference});
  }
}
