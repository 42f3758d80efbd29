#pragma once

#include <string>

class ConfigNode;
class Profile;

// Raises unless the fields of an exported database are those of the profile. What the export says of the log fields may
// be null.
void CheckExportedFields(Profile& profile, const std::string& databaseFieldsText, ConfigNode* logFields,
                         const std::string& folder);
