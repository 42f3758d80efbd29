#pragma once

#include <functional>
#include <string>

class Profile;
class RunContext;

// Runs an operation that writes the database of the profile, with its write lock. Everybody can see how it went: pages,
// and whoever gets mails about it. (ReportFailedRun mails failures.)
void RunOnDatabase(Profile& profile, const std::function<void()>& operation);
// Tells at the end of an operation what it has done: at the terminal, too.
void PrintResult(RunContext& ctx, const std::string& result);
