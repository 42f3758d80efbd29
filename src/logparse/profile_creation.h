#pragma once

class ConfigNode;
class RunContext;

// Makes the profile of that name from the answers to the questions about a new profile (log format,
// log source, database), makes it the current one and saves it. When it fails nothing is left of it.
void CreateProfile(RunContext& ctx, const char* name, ConfigNode* answers);

// The actions "new_profile" (-name, -log, -format) and "recreate_profile".
void NewProfileAction(RunContext& ctx);
void RecreateProfileAction(RunContext& ctx);
