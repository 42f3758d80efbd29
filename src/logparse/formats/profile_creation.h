#pragma once

class ConfigNode;
class RunContext;

// Makes a profile from the answers to the questions about it (see volatile.new_profile in
// actions/new_profile.cfg), makes it the current one and saves it. Without a log format in the answers
// the format is detected. When it fails, the tree and the files are as before.
// `isMadeAgain`: the file of an older profile with this name is replaced.
void CreateProfile(RunContext& ctx, const char* name, ConfigNode* answers, bool isMadeAgain = false);

// Makes the current profile anew from the answers that were given for it, so that it gets what log formats and
// defaults have become since. When that fails, the old one stays.
void RecreateProfileAction(RunContext& ctx);
