#pragma once

#include <functional>
#include <string>

class ConfigNode;
class RunContext;
struct BackgroundTask;

// How the last build, update or removal of a database went, for the lists of profiles and tasks. It stands beside the
// database, which may be gone, in the file outcome.cfg. Those of jobs look the same (jobs.h).
//
//   outcome = {
//     action = "update_database"
//     originator = "command_line"   what started it
//     user = "anna"                 who did, if somebody had signed in
//     task_id = "48211"
//     begun = "1709539272"          seconds since 1970
//     ended = "1709539311"          0 while it runs
//     state = "done"                running, done, failed, cancelled or interrupted
//     text = "..."                  what was done, or why it failed
//   }

// Runs an operation and notes its outcome at the end of this path: in a directory, which ends with a "/". What the
// operation raises goes on.
void RunWithOutcome(RunContext& ctx, const std::string& directory, const std::function<void()>& operation);

// The same for a task that has ended before it came to its operation.
void NoteFailedStart(RunContext& ctx, const std::string& directory, const BackgroundTask& started, long task);

// Fills the node with it. False when there was no operation yet. One whose process is gone is "interrupted".
bool ReadOutcome(const std::string& directory, ConfigNode* outcome);
