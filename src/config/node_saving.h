#pragma once

class ConfigNode;
class RunContext;

// Writing back what was changed in the tree. See also ConfigNode::SaveToFile.

// Saves the preferences, the schedule and the profiles that are marked modified, and clears the marks of the whole
// tree.
void SaveModifiedNodes(RunContext& ctx);
// Saves each subnode that is marked modified into its own file, but for the groups of one run, the languages and the
// profiles.
void SaveModifiedGroups(RunContext& ctx, ConfigNode* node);

// Deletes the file and the database of a profile, and lets go of it as the current one. Its node stays.
void DeleteProfileData(RunContext& ctx, ConfigNode* profile);
