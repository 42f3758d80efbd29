#pragma once

#include <cstdint>
#include <map>
#include <string>

class Profile;
class RunContext;
class SeenData;

// These logs have begun anew since they were read, as the records of these numbers say. Where the file that they were
// then has gone on, and lies now under another name in their folder or below it, reports that its rest is missing;
// where it lies nowhere there, that nobody knows.
void ReportUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen,
                       const std::map<std::string, uint64_t>& logs);
