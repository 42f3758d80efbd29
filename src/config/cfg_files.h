#pragma once

#include "config/cfg_reader.h"

// Reads a configuration file into the node. A name with a "/" is a path; any other is a profile's, with or without
// ".cfg". A file that does not exist is an error.
void ReadConfigFile(RunContext& ctx, ConfigNode* node, const sstring& name, CfgKind kind = CfgKind::Text);

// Writes the node into a file, with the permissions of a profile. The old file is replaced when the new one is
// complete.
void WriteConfigFile(RunContext& ctx, ConfigNode* node, const sstring& path);
// The text for that: with the comments of the old file, and without the options that were given for this run.
std::string GetTextForFile(RunContext& ctx, ConfigNode* node, const std::string& path);
