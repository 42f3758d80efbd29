/*
 * Starts programs and keeps track of the children that nobody waits for. Each start goes through
 * Spawn, which hides the secrets of a copy of this program and gives the child ordinary signals
 * and memory rights. Background children stand in a table that the SIGCHLD handler clears, while
 * other children are left to their callers. StartAgain hands the table to its successor in an
 * environment variable. TakeArguments must run before InstallProcessSignalHandlers, which collects
 * the children it has taken over, and before StartAgain, which needs the words, environment and
 * directory it recorded.
 */
#include "base/processes.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>

#include "base/debug_output.h"
#include "base/descriptor.h"
#include "base/errors.h"
#include "base/memory_share.h"
#include "base/secrets.h"
#include "base/system_facts.h"

namespace {

// How this process was started, secrets included.
struct {
  std::vector<sstring> arguments, environment;
  std::filesystem::path directory;
} start;

// Background processes that have not been collected yet; 0 is a free place. Read by the signal handler.
std::atomic<pid_t> backgroundProcesses[1024];

// Asks for the listed processes one by one, not for any child, which would take the status from
// callers that wait themselves. waitpid gives 0 while a process runs; its id or an error frees the
// place. It runs in the signal handler, so errno is restored for the code it interrupts.
void CollectFinishedProcesses() {
  int savedError = errno;
  for (auto& place : backgroundProcesses) {
    pid_t pid = place;
    if (pid != 0 && waitpid(pid, nullptr, WNOHANG) != 0) place = 0;
  }
  errno = savedError;
}

void RememberBackgroundProcess(pid_t pid) {
  for (auto& place : backgroundProcesses) {
    // Set anew for each place, because a failed exchange writes the value it found into it.
    pid_t free = 0;
    if (place.compare_exchange_strong(free, pid)) break;
  }
  // It may have ended before the signal handler knew of it.
  CollectFinishedProcesses();
}

// Another path to the same file, such as a link, counts too. When the files cannot be compared,
// the answer is no.
bool IsThisProgram(const sstring& program) {
  std::error_code ignored;
  return program == GetExecutablePathname() ||
         std::filesystem::equivalent(program.c_str(), GetExecutablePathname().c_str(), ignored);
}

void CompleteArguments(const sstring& program, std::vector<sstring>& arguments, bool independent) {
  if (!IsThisProgram(program)) return;
  if (completeOwnArguments) completeOwnArguments(arguments, independent);
}

// The command line as a person would type it, without passwords.
sstring DescribeCommandLine(const sstring& program, const std::vector<sstring>& arguments) {
  std::vector<sstring> words;
  for (const sstring& argument : arguments) {
    // Backslashes come first; otherwise those added before quotes would be doubled. The argument a
    // "b" ends up as "a \"b\"".
    std::string word = ReplaceAll(ReplaceAll(argument, "\\", "\\\\"), "\"", "\\\"");
    bool quote = word.empty() || word.find_first_of(" *") != word.npos;
    words.push_back(quote ? "\"" + word + "\"" : word);
  }
  return program + DescribeArguments(words);
}

// Everybody can read the command line of a process, but only its owner the environment. There a copy of this program
// finds its secrets: KORVANE_ARGUMENT_3 holds what its third argument hides.
sstring SecretVariable(size_t position) {
  return "KORVANE_ARGUMENT_" + std::to_string(position);
}

// Replaces the arguments by their hidden form and returns a variable for each one that differs.
// The list lacks the program name, hence i + 1: the secret at index 0 goes to KORVANE_ARGUMENT_1,
// which the new process reads for its argv[1].
std::vector<sstring> MoveSecretsToEnvironment(std::vector<sstring>& arguments) {
  std::vector<sstring> shown = HideSecrets(arguments);
  std::vector<sstring> variables;
  for (size_t i = 0; i < arguments.size(); i++) {
    if (!(shown[i] == arguments[i])) variables.push_back(SecretVariable(i + 1) + "=" + arguments[i]);
  }
  arguments = std::move(shown);
  return variables;
}

// The pointers lead into the texts, which must stay unchanged until the program is started. The
// null pointer ends the list, as exec requires.
void AddPointers(std::vector<char*>& pointers, const std::vector<sstring>& texts) {
  for (const sstring& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
}

struct SpawnOptions {
  // The descriptors that become the standard streams of the new process.
  int input = STDIN_FILENO;
  int output = STDOUT_FILENO;
  int errors = STDERR_FILENO;
  bool ownSession = false;  // Ctrl-C and the end of the terminal mean nothing to it
  bool isSilent = false;    // what it prints is thrown away
};

// Returns the error number, 0 when the program runs.
int Spawn(const sstring& program, std::vector<sstring> arguments, pid_t& pid, const SpawnOptions& options = {}) {
  // Must outlive posix_spawnp, since the environment points into it. For other programs it stays
  // empty and their arguments stay as they are, as they would not look for these variables.
  std::vector<sstring> secrets;
  if (IsThisProgram(program)) secrets = MoveSecretsToEnvironment(arguments);
  std::vector<char*> argv = {const_cast<char*>(program.c_str())}, environment;
  AddPointers(argv, arguments);
  // No null pointer follows yet: the secrets come behind the inherited variables and bring the end
  // of the list.
  for (char** variable = environ; *variable; variable++) environment.push_back(*variable);
  AddPointers(environment, secrets);

  // The program starts with the ordinary behaviour of signals, whatever this process has set.
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none, changed;
  sigemptyset(&none);
  sigemptyset(&changed);
  // An ignored signal stays ignored in a new program, and InstallProcessSignalHandlers ignores
  // this one. Signals with a handler return to their default by themselves.
  sigaddset(&changed, SIGPIPE);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &changed);
  const int session = options.ownSession ? POSIX_SPAWN_SETSID : 0;
  posix_spawnattr_setflags(&attributes, static_cast<short>(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | session));
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  // These actions run in the order in which they are added. With errors = 1, the errors follow the
  // output to its new place, like 2>&1 in a shell. The copies stay open in the new program even
  // when the original descriptor is closed on exec.
  if (options.input != STDIN_FILENO) posix_spawn_file_actions_adddup2(&files, options.input, STDIN_FILENO);
  if (options.output != STDOUT_FILENO) posix_spawn_file_actions_adddup2(&files, options.output, STDOUT_FILENO);
  if (options.errors != STDERR_FILENO) posix_spawn_file_actions_adddup2(&files, options.errors, STDERR_FILENO);
  // Added last, so that it overrides the descriptors chosen above.
  for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) {
    if (options.isSilent) posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_WRONLY, 0);
  }
  // Must exist during the call below, because the child inherits limit and rank at that moment.
  const OrdinaryShare share;
  int error = posix_spawnp(&pid, program.c_str(), &files, &attributes, argv.data(), environment.data());
  posix_spawn_file_actions_destroy(&files);
  posix_spawnattr_destroy(&attributes);
  return error;
}

}  // namespace

long SpawnBackgroundProcess(const sstring& program, std::vector<sstring> arguments, bool independent, bool isSilent,
                            int input) {
  CompleteArguments(program, arguments, independent);
  sstring message = "Spawning background process: " + DescribeCommandLine(program, arguments);
  LogToMessagesFile(message);
  DebugLine(Debug::Files, message);
  pid_t pid;
  const SpawnOptions options = {
      .input = input, .ownSession = independent, .isSilent = isSilent || outputSwitches.carriesAnswer};
  if (int error = Spawn(program, arguments, pid, options))
    throw PlainError("Error spawning background process: " + program + ": " + SystemErrorText(error));
  RememberBackgroundProcess(pid);
  return pid;
}

int RunForegroundProcess(const sstring& program, std::vector<sstring> arguments,
                         const std::function<bool(long process)>& isEnough, bool leadsGroup, int errors) {
  CompleteArguments(program, arguments, false);
  sstring line = DescribeCommandLine(program, arguments);
  LogToMessagesFile("Running foreground process: " + line);
  DebugLine(Debug::Files, "Running command line: ", line);
  pid_t pid;
  // The value is 127 << 8 = 32512, from which WEXITSTATUS gets 127, as from a shell that does not
  // find a command.
  if (Spawn(program, arguments, pid, {.errors = errors, .ownSession = leadsGroup}) != 0) return W_EXITCODE(127, 0);
  int status = 0;
  for (;;) {
    // Without isEnough this blocks until the end. With it, 0 means that the program still runs,
    // and only then is isEnough asked, so a program that has already ended gives its real status.
    const pid_t ended = waitpid(pid, &status, isEnough ? WNOHANG : 0);
    if (ended > 0) return status;
    if (ended < 0 && errno != EINTR) return -1;
    if (ended < 0) continue;
    if (isEnough(pid)) break;
    usleep(100'000);  // the signal of an ended child wakes from it
  }
  // Nobody will wait for it now, so the signal handler has to collect it.
  RememberBackgroundProcess(pid);
  return 0;
}

// The leader must have been started in a session of its own, which makes its process id the number
// of the group. Signal 0 does nothing but test whether the group still has members; 40 rounds of
// 100 ms give it about 4 seconds before SIGKILL.
void EndProcessGroup(long leader) {
  constexpr int patience = 40;  // tenths of a second
  const pid_t group = static_cast<pid_t>(leader);
  kill(-group, SIGTERM);
  for (int i = 0; i < patience && kill(-group, 0) == 0; i++) SleepMilliseconds(100);
  kill(-group, SIGKILL);
}

// The process is not put into the table of background processes, so its status remains for the
// caller.
long StartOwnProcess(std::vector<std::string> arguments, int input) {
  const std::string& program = GetExecutablePathname();
  CompleteArguments(program, arguments, false);
  LogToMessagesFile("Starting: " + DescribeCommandLine(program, arguments));
  pid_t pid;
  if (int error = Spawn(program, arguments, pid, {.input = input})) {
    throw PlainError("Error starting " + program + ": " + SystemErrorText(error));
  }
  return pid;
}

long StartShellCommand(const sstring& command, int& output, std::vector<std::string> arguments, int input, int errors) {
  const sstring words[] = {command};
  DebugLine(Debug::Files, "Running shell command:", DescribeArguments(words));
  // The shell takes the word after the command as $0, so "sh" fills that place and the first
  // argument becomes $1.
  arguments.insert(arguments.begin(), {"-c", command, "sh"});
  int ends[2];
  pid_t pid;
  // Closed on exec, so that other programs started meanwhile do not hold the writing end open and
  // delay the end of the output.
  bool started = pipe2(ends, O_CLOEXEC) == 0;
  if (started) {
    started = Spawn("/bin/sh", arguments, pid, {.input = input, .output = ends[1], .errors = errors}) == 0;
    // With this copy open, a reader would never see the end of the output.
    close(ends[1]);
    if (!started) close(ends[0]);
  }
  if (!started) throw Error("$lang_messages.ERROR_EXECUTE_COMMAND", {command});
  // The caller owns this descriptor and must close it.
  output = ends[0];
  return pid;
}

std::string ReadShellCommand(const sstring& command, std::vector<std::string> arguments, int& status, int input) {
  int output = -1;
  const pid_t process = static_cast<pid_t>(StartShellCommand(command, output, std::move(arguments), input));
  const Descriptor end(output);
  std::string text;
  char buffer[4096];
  // The output is read to its end before the wait: a command that fills the pipe could not finish
  // if nobody read from it.
  for (ssize_t n; (n = read(output, buffer, sizeof buffer)) > 0 || (n < 0 && errno == EINTR);) {
    if (n > 0) text.append(buffer, static_cast<size_t>(n));
  }
  // Remains -1 when the process cannot be waited for.
  status = -1;
  while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
  }
  return text;
}

// A process that starts again keeps its children: this variable tells it of those that nobody waits for.
static constexpr const char* childrenVariable = "KORVANE_CHILDREN";

static std::string ListBackgroundProcesses() {
  std::string list;
  for (const pid_t process : backgroundProcesses) {
    if (process != 0) list += std::to_string(process) + " ";
  }
  return list;
}

static void TakeOverBackgroundProcesses() {
  const char* list = getenv(childrenVariable);
  if (!list) return;
  std::istringstream children(list);
  for (auto& place : backgroundProcesses) {
    // Once the numbers run out, extraction fails for the remaining places too, and they stay as
    // they are.
    if (pid_t process; children >> process) place = process;
  }
  unsetenv(childrenVariable);
}

std::vector<sstring> TakeArguments(int argc, char** argv) {
  // Comes first, as it removes the list of children from the environment. Copied below, an old
  // list would reach the next start beside the new one.
  TakeOverBackgroundProcesses();
  std::vector<sstring> arguments(argv, argv + argc);
  std::error_code ignored;
  // Recorded before the secrets move from the environment into the arguments, so that StartAgain
  // passes them on in the form in which they came.
  start = {.arguments = arguments, .directory = std::filesystem::current_path(ignored)};
  for (char** variable = environ; *variable; variable++) start.environment.emplace_back(*variable);
  for (int i = 1; i < argc; i++) {
    const sstring variable = SecretVariable(i);
    const char* secret = getenv(variable.c_str());
    if (!secret) continue;
    arguments[i] = secret;
    // Programs started later would otherwise inherit the secret.
    unsetenv(variable.c_str());
  }
  const std::vector<sstring> shown = HideSecrets(arguments);
  for (int i = 1; i < argc; i++) {
    // Overwrites the memory from which the system shows the command line. The old length is the
    // bound: a longer text is cut, a shorter one filled up with zeros, so 3 letters in place of 10
    // are followed by 7 zero bytes.
    if (!(shown[i] == arguments[i])) strncpy(argv[i], shown[i].c_str(), strlen(argv[i]));
  }
  return arguments;
}

void StartAgain() {
  LogToMessagesFile("Starting again");
  // Must precede AddPointers, as growing the vector may move its strings. Children 12 and 34 give
  // "KORVANE_CHILDREN=12 34 ". They remain children of this process, since execve keeps its id.
  start.environment.push_back(std::string(childrenVariable) + "=" + ListBackgroundProcesses());
  std::vector<char*> argv, environment;
  AddPointers(argv, start.arguments);
  AddPointers(environment, start.environment);
  std::error_code ignored;
  // Relative paths among the arguments count from the directory of the first start.
  std::filesystem::current_path(start.directory, ignored);
  // Undoes the ignoring of SIGPIPE, which would outlast execve.
  signal(SIGPIPE, SIG_DFL);
  // Signals that this process holds back stay so, and the next one gets those that have come: none is lost between.
  execve(GetExecutablePathname().c_str(), argv.data(), environment.data());
  throw PlainError("Error starting " + GetExecutablePathname() + ": " + SystemErrorText(errno));
}

void InstallProcessSignalHandlers() {
  signal(SIGPIPE, SIG_IGN);
  struct sigaction action = {};
  action.sa_handler = [](int) { CollectFinishedProcesses(); };
  // Interrupted calls that can be restarted go on after the handler, and a child that is merely
  // stopped raises no signal.
  action.sa_flags = SA_RESTART | SA_NOCLDSTOP;
  sigaction(SIGCHLD, &action, nullptr);
  CollectFinishedProcesses();  // which a process that started again has taken over
}
