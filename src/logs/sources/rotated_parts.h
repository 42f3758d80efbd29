#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

class Profile;
class RunContext;
class SeenData;
struct SeenDataRecord;

// These logs have begun anew since they were read, as the records of these numbers say. Where the file that they were
// then has gone on, and lies now under another name in their folder or below it, reports that its rest is missing;
// where it lies nowhere there, that nobody knows.
void ReportUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen,
                       const std::map<std::string, uint64_t>& logs);

// Whether the file of this record is gone, or has other contents now.
bool HasLeftItsPlace(RunContext& ctx, Profile* profile, const SeenData& seen, const SeenDataRecord& record);
// The logs that may be one of this name now in another folder: those whose parts are there already, and of those that
// have left their place, as the ones that have begun anew, the nearest.
std::vector<std::string> FindMovedLogs(RunContext& ctx, Profile* profile, const SeenData& seen,
                                       const std::map<std::string, uint64_t>& begunAnew, const std::string& log);
