#pragma once

#include <string>
#include <vector>

class Profile;
class RunContext;
class SeenData;

// Some of these logs have begun anew since they were read. Where the file that they were then has gone on, and lies now
// under another name in their folder or below it, reports that its rest is missing; where it lies nowhere there, that
// nobody knows.
void ReportUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen, const std::vector<std::string>& logs);
