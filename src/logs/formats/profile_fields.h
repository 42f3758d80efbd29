#pragma once

class ConfigNode;

// Completes what the log format says about the fields of a new profile, so that the files in
// log_formats stay short.

// Gives the fields of the format the options that follow from their names and types.
void CompleteFormatFields(ConfigNode* profile);

// Adds those log fields to the database that the answers name in "further_fields", separated by commas.
void AddFurtherFields(ConfigNode* profile, ConfigNode* answers);
// Countries, and regions and cities where the data on places has them, of logs that tell their clients. A profile with
// such fields looks them up.
void AddPlaceFields(ConfigNode* profile);

// Adds the numerical database fields that the answers chose: "numerical_fields" there has a bool for each. Without
// that group it is those that the format does not switch off with default = "false".
void SetUpNumericalFields(ConfigNode* profile, ConfigNode* answers);

// Sessions need to know visitors, pages and page views: where the profile has all three, the columns of
// the sessions table are added.
void SetUpSessionFields(ConfigNode* profile);

// Adds the numerical fields to the cross-reference groups of the format, and drops groups of fields that the log
// does not have.
void CompleteCrossReferenceGroups(ConfigNode* profile);
