#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/sstring.h"

// Starting other programs, most often this one again. The program gets exactly these arguments: no shell reads them.
// A copy of this program also learns what completeOwnArguments adds. Values that follow an option named like a password
// are left out of the message log, and a copy of this program gets them where the list of processes does not show them.

// config/: adds where the installation lies, which debug categories are on and who the master is.
inline void (*completeOwnArguments)(std::vector<std::string>& arguments, bool independent) = nullptr;

// Starts a program and returns its process id without waiting. An error when it cannot be started. An independent
// process ends neither with the master process nor with the terminal. What a silent one prints is thrown away, as it is
// where the standard output carries an answer.
long SpawnBackgroundProcess(const sstring& program, std::vector<sstring> arguments, bool independent = false,
                            bool isSilent = false, int input = 0);
// Runs a program to its end and returns its wait status; that of exit code 127 when it cannot be started. When
// `isEnough`, which is asked several times a second, returns true, the program goes on alone, and the status is 0. One
// that leads a group can be ended by EndProcessGroup; Ctrl-C does not reach it. Its errors go to this descriptor.
int RunForegroundProcess(const sstring& program, std::vector<sstring> arguments,
                         const std::function<bool(long process)>& isEnough = {}, bool leadsGroup = false,
                         int errors = 2);
// Ends the process and all that it has started, by force when they take longer than some seconds.
void EndProcessGroup(long leader);

// Starts this program again for a part of this process's own work. Its standard input is the given descriptor. Returns
// its process id, for which the caller must wait.
long StartOwnProcess(std::vector<std::string> arguments, int input = 0);

// Starts a command of the shell, whose standard output can be read from the descriptor `output`. The arguments are "$1"
// and so on in it, and reach it as they are. Returns its process id, for which the caller must wait.
long StartShellCommand(const sstring& command, int& output, std::vector<std::string> arguments = {}, int input = 0,
                       int errors = 2);

// Runs such a command to its end. Returns all that it printed, and its wait status.
std::string ReadShellCommand(const sstring& command, std::vector<std::string> arguments, int& status, int input = 0);

// Called once by main, before anything else: the arguments of this process with their secrets, which the list of
// processes no longer shows.
std::vector<sstring> TakeArguments(int argc, char** argv);

// Becomes the program that lies at this one's path now, started as this process was: with the same words, environment
// and directory. Its children stay.
[[noreturn]] void StartAgain();

// Called once by main: a peer that closes its connection ends no process, and finished background processes are
// collected. Children that somebody waits for keep their status.
void InstallProcessSignalHandlers();
