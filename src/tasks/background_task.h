#pragma once

#include <string_view>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// An action of the program to be run in a process of its own.
struct BackgroundTask {
  sstring action;
  sstring commandLine;            // run this command of the user, by the shell, instead of the program
  sstring profile;                // "" for none
  bool isOneOfSeveral = false;    // the same runs for other profiles, too
  sstring reportId;               // the report that waits for the task; "" for none
  ConfigNode* options = nullptr;  // each subnode is an option: its name and its value
  sstring extraArguments;         // further words of a command line, see SplitArguments
  sstring originator;             // who starts the task, such as "run_scheduler_task"
  bool foreground = false;        // wait until the task has ended
  bool independent = false;       // go on when the master process ends
  bool isSilent = false;          // throw away what it prints
};

// The originator of updates that nobody has asked for: somebody reads the database. Nobody gets mails about them.
constexpr const char* readerOfDatabase = "reader";

// Starts the task. In the foreground the result is its wait status, and TaskState::childErrorText says why it failed:
// of a command it is the last line of its errors. In the background the result is its id. Raises an error when a
// background process cannot be started.
long StartBackgroundTask(RunContext& ctx, const BackgroundTask& task);

// Whether the build or update has read all that there is, and waits for what the log will bring.
bool IsAwaitingLogLines(long task);

// The words of a command line. Quotes of three kinds (", ' and `) keep blanks in a word; a closing quote ends it.
std::vector<sstring> SplitArguments(std::string_view text);
