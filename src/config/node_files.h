#pragma once

#include "config/cfg_reader.h"

class RunContext;

// Nodes and the files in which they lie. See also ConfigNode::SaveToFile.

// Reads a configuration file into the node. A name with a "/" is a path; any other is a profile's, with or without
// ".cfg". A file that does not exist is an error.
void ReadConfigFile(ConfigNode* node, const sstring& name, CfgKind kind = CfgKind::Text);

// The line of its file on which the text of the node begins. 1 for profiles, whose texts people edit on pages.
size_t FindFirstLine(ConfigNode* node);

// Writes the node into a file, with the permissions of a profile: with the comments of the old file, and without the
// options that were given for this run. The old file is replaced when the new one is complete.
void WriteConfigFile(ConfigNode* node, const sstring& path);

// Saves the preferences, the schedule and the profiles that are marked modified, and clears the marks of the whole
// tree.
void SaveModifiedNodes(RunContext& ctx);
// Saves each subnode that is marked modified into its own file, but for the groups of one run, the languages and the
// profiles.
void SaveModifiedGroups(ConfigNode* node);

// Deletes a profile with its database, wherever that lies, and its file.
void DeleteProfile(ConfigNode* profile);

// The copy of the profile's file from before it was made anew. It is deleted with the profile.
sstring GetFormerFile(ConfigNode* profile);
