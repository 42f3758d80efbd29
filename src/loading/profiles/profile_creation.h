#pragma once

#include <functional>
#include <string>

class ConfigNode;
class RunContext;

// Makes a profile from the answers to the questions about it (see volatile.new_profile in
// actions/new_profile.cfg), makes it the current one and saves it. Without a log format in the answers
// the format is detected. When it fails, the tree and the files are as before.
// `complete` is for a profile that is made again, whose file is replaced: it gets the new node before that is saved.
void CreateProfile(RunContext& ctx, const char* name, ConfigNode* answers,
                   const std::function<void(ConfigNode* profile)>& complete = nullptr);

// Makes a profile that shows the log entries of others as one: "site_a 192.0.2.7:8988/site_b" (see subprofiles.h). It
// is a copy of the first one of this installation, with its fields and reports. Makes it the current one and saves it.
void CreateMergedProfile(RunContext& ctx, const char* name, const std::string& subprofiles);

// Shows what a profile from these answers would be like, without making it: in "recognised_by" the formats that know
// the log, the best first; "format", the one that was taken; in "refused" why those of the user's own cannot be;
// "is_in_utc", whether its times are; "has_hosts", whether it names them; in "numbers" the label of each number that
// may be counted, and whether it is by "default"; in "fields" the label of each column; and in "entries" the first
// ones, with the values of these fields. Raises when the log cannot be read with the format; what is known is set
// nonetheless.
void PreviewProfile(RunContext& ctx, ConfigNode* answers, ConfigNode* result);

// Makes the current profile anew from the answers that were given for it, so that it gets what log formats and
// defaults have become since. Log filters and reports that users have added stay. When it fails, the old profile stays.
void RecreateProfileAction(RunContext& ctx);
