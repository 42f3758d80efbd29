#pragma once

#include <vector>

class Profile;
class RunContext;
struct XrefGroup;

// Adds the cross-reference groups that the reports of the profile lack: with them, each report as the profile describes
// it is answered from tables of totals, also for some days alone, and a table also inside one of its items. Log entries
// on a server take a second for each million, and the server can be away.
void AddGroupsForReports(RunContext& ctx, Profile& profile, std::vector<XrefGroup>& groups);
