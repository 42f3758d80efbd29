#pragma once

#include <functional>

class Profile;
class RunContext;

// Runs an operation that writes the database of the profile, with its write lock. Everybody can see how it went: pages,
// and whoever gets mails about it. (ReportFailedRun mails failures.)
void RunOnDatabase(RunContext& ctx, const Profile& profile, const std::function<void()>& operation);
