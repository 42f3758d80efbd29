#pragma once

#include <string>

class Profile;
class RunContext;
class SeenData;

// The rotated part of a log ("access.log.1" of "access.log") that was read under the log's own name, but not to its
// end. Empty when there is none.
std::string FindUnreadPart(RunContext& ctx, Profile* profile, const SeenData& seen, const std::string& pathname);
