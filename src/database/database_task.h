#pragma once

#include "tasks/background_task.h"

class Profile;

// Starts an action that writes the database of a profile, in a process that goes on by itself, and returns its id when
// it has begun. For an update during another one, or during a build, it is the id of that one. Anything else raises
// while the database is being written.
long StartDatabaseTask(Profile& profile, const BackgroundTask& task);

// Before the database of a merged profile is read: fetches new entries of its subprofiles, unless that was tried within
// the last minute. A page waits for them for two seconds, and then shows what is here; all others wait to the end.
// Returns what the last attempt says when it has failed, and else "".
std::string FetchNews(Profile& merged);
