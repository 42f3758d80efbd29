#pragma once

#include <functional>
#include <string>
#include <string_view>

class ConfigNode;
class RunContext;
struct BackgroundTask;

// How the last build or update of a database went, for the lists of profiles and tasks. It stands beside the database,
// which may be gone, in the file outcome.cfg. A removal of entries has a file of its own, removal.outcome.cfg: it says
// nothing about whether the newest entries are there. So has the last mail that a report page left to a task. Those of
// jobs look the same (jobs.h).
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
//     lacks_lines = "true"          more than a tenth of the new lines gave no entry, as they are not in
//                                   the format of the log or have no date
//   }

// Where the outcome of such an action on the database in this directory is kept, for the functions below.
std::string GetOutcomePlace(const std::string& databaseDirectory, std::string_view action);
inline constexpr const char* removalOfEntries = "remove_database_data";
inline constexpr const char* sendingOfWaitingMail = "send_waiting_mail";

// Runs an operation and notes its outcome at the end of this path: in a directory, which ends with a "/". What the
// operation raises goes on.
void RunWithOutcome(RunContext& ctx, const std::string& directory, const std::function<void()>& operation);

// The same for a task that has failed before it came to its operation. Without a reason it was interrupted.
void NoteFailedStart(RunContext& ctx, const std::string& directory, const BackgroundTask& started, long task,
                     std::string_view reason);

void DeleteOutcomes(const std::string& databaseDirectory);

// Fills the node with it. False when there was no operation yet. One whose process is gone is "interrupted".
bool ReadOutcome(const std::string& directory, ConfigNode* outcome);
