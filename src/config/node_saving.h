#pragma once

class ConfigNode;
class RunContext;

// Writing back what was changed in the tree. See also ConfigNode::SaveToFile.

// Saves the preferences, the schedule and the profiles that are marked modified, and clears the marks of the whole
// tree.
void SaveModifiedNodes(RunContext& ctx);

// Deletes the file of a profile, and lets go of it as the current one. Its node stays.
void DeleteProfileFile(RunContext& ctx, ConfigNode* profile);
