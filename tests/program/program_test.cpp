/*
 * Gives each test a scratch copy of LogAnalysisInfo and runs the installed program on it as a
 * child process. The constructor makes the copy, the file helpers work below logAnalysisInfo, and
 * Run starts the program with temporary files as its standard streams and reads them once it has
 * ended. Output, and Evaluate through it, also expect that the run went well. One run hands its
 * results to the next through the files of the directory, so actions, profiles and preferences
 * have to be written before the run that uses them.
 */
#include "program/program_test.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "paths.h"

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

extern char** environ;

ProgramTest::ProgramTest() {
  std::string pattern = (fs::temp_directory_path() / "korvane-test-XXXXXX").string();
  // mkdtemp writes the name it has chosen over the six X, so afterwards the pattern is the name of
  // the directory.
  if (!mkdtemp(pattern.data())) throw std::runtime_error("no scratch directory: " + pattern);
  directory = pattern + "/";
  logAnalysisInfo = directory + "LogAnalysisInfo/";
  fs::copy(KORVANE_SOURCE "/LogAnalysisInfo", logAnalysisInfo, fs::copy_options::recursive);
  // By this list the program knows which files are its own.
  fs::copy(KORVANE_INSTALLATION "/LogAnalysisInfo/checksums.cfg", logAnalysisInfo);
  fs::create_directories(logAnalysisInfo + "profiles");
}

ProgramTest::~ProgramTest() {
  if (HasFailure() && getenv("KORVANE_KEEP_TEST_FILES")) {
    printf("The files of the test are in %s\n", directory.c_str());
    return;
  }
  // With this argument remove_all reports a failure here instead of throwing out of a destructor.
  std::error_code ignored;
  fs::remove_all(directory, ignored);
}

namespace {

// The pointers lead into the strings themselves, so texts must stay alive and unchanged while they
// are used. The null marks the end of the list for posix_spawn.
std::vector<char*> Pointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

// A file that the program reads or writes in place of one of its standard streams.
class StreamFile {
 public:
  explicit StreamFile(const std::string& text = "") : file(tmpfile()) {
    fwrite(text.data(), 1, text.size(), file);
    // Rewinding also flushes the buffer. The child shares the position in the file, and without
    // this it would start to read at the end.
    rewind(file);
  }
  ~StreamFile() { fclose(file); }
  int Descriptor() const { return fileno(file); }
  std::string Text() const {
    std::string text;
    char buffer[4096];
    rewind(file);
    while (size_t n = fread(buffer, 1, sizeof buffer, file)) text.append(buffer, n);
    return text;
  }

 private:
  FILE* file;
};

int WaitForEnd(pid_t process) {
  const auto deadline = Clock::now() + std::chrono::minutes(5);
  int status = 0;
  // The pause doubles from 0.5 ms up to 20 ms. After a kill the loop goes on until waitpid has
  // fetched the status, which is then 128 + 9 = 137.
  for (useconds_t pause = 500; waitpid(process, &status, WNOHANG) == 0; pause = std::min(pause * 2, 20000u)) {
    if (Clock::now() > deadline) kill(process, SIGKILL);
    usleep(pause);
  }
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

}  // namespace

RunResult ProgramTest::Run(const std::vector<std::string>& arguments, const std::vector<std::string>& environment,
                           const std::string& input) {
  std::vector<std::string> words = {program, "-laid", logAnalysisInfo};
  words.insert(words.end(), arguments.begin(), arguments.end());
  std::vector<std::string> variables = environment;
  for (char** variable = environ; *variable; variable++) {
    // The name keeps its "=", so a given "HOME=/x" replaces HOME but not HOMEPAGE. Inherited
    // variables that begin with KORVANE_ are dropped, so that the shell of the developer does not
    // change the result.
    const std::string_view name(*variable, strcspn(*variable, "=") + 1);
    const bool isGiven = std::ranges::any_of(environment, [&](auto& given) { return given.starts_with(name); });
    if (!isGiven && !name.starts_with("KORVANE_")) variables.push_back(*variable);
  }

  StreamFile in(input), out, err;
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, in.Descriptor(), 0);
  posix_spawn_file_actions_adddup2(&actions, out.Descriptor(), 1);
  posix_spawn_file_actions_adddup2(&actions, err.Descriptor(), 2);
  pid_t process = 0;
  int failure =
      posix_spawn(&process, words[0].c_str(), &actions, nullptr, Pointers(words).data(), Pointers(variables).data());
  posix_spawn_file_actions_destroy(&actions);
  // posix_spawn returns the error number itself, and there is no process to wait for.
  if (failure) return {127, "", strerror(failure)};

  RunResult result;
  // A child that writes to files cannot block on a full pipe, so reading may wait until it has
  // ended and the text is complete.
  result.status = WaitForEnd(process);
  result.output = out.Text();
  result.errors = err.Text();
  return result;
}

std::string ProgramTest::Output(const std::vector<std::string>& arguments) {
  RunResult result = Run(arguments);
  EXPECT_EQ(result.status, 0) << result.output;
  EXPECT_EQ(result.errors, "");
  return result.output;
}

void ProgramTest::WriteFile(const std::string& path, const std::string& text) {
  fs::create_directories(fs::path(logAnalysisInfo + path).parent_path());
  std::ofstream(logAnalysisInfo + path, std::ios::binary) << text;
}

std::string ProgramTest::ReadFile(const std::string& path) {
  // A file that does not exist gives an empty text, so a test can poll for a file that is still to
  // come.
  std::ostringstream text;
  text << std::ifstream(logAnalysisInfo + path, std::ios::binary).rdbuf();
  return text.str();
}

bool ProgramTest::Exists(const std::string& path) {
  return fs::exists(logAnalysisInfo + path);
}

std::vector<std::string> ProgramTest::Files() {
  std::vector<std::string> files;
  for (const auto& entry : fs::recursive_directory_iterator(logAnalysisInfo)) {
    if (entry.is_regular_file()) files.push_back(entry.path().lexically_relative(logAnalysisInfo).string());
  }
  return files;
}

void ProgramTest::SetPreference(const std::string& name, const std::string& value) {
  std::string preferences = ReadFile("preferences.cfg");
  // The text searched for is five characters longer than the name: for "language" the value starts
  // 13 characters after the match. The option must already be there, in just this form.
  const size_t start = preferences.find(" " + name + " = \"") + name.size() + 5;
  preferences.replace(start, preferences.find('"', start) - start, value);
  WriteFile("preferences.cfg", preferences);
}

// As the value of a .cfg node.
static std::string Quoted(const std::string& text) {
  std::string quoted = "\"";
  for (char c : text) {
    // The text a"b becomes "a\"b", and a backslash is doubled.
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

void ProgramTest::AddAction(const std::string& name, const std::string& expression) {
  WriteFile("actions/" + name + ".cfg",
            name + " = { shortcut = " + name + " expression = " + Quoted(expression) + " }");
}

std::string ProgramTest::Evaluate(const std::string& expression, const std::vector<std::string>& options) {
  // Each call replaces the action of the call before.
  AddAction("evaluate_for_test", expression);
  std::vector<std::string> arguments = options;
  arguments.insert(arguments.end(), {"-v", "0", "-a", "evaluate_for_test"});
  return Output(arguments);
}

void ProgramTest::AddProfile(const std::string& name, const std::string& groups) {
  std::string profile = ReadFile("default/default_profile.cfg");
  // Just the name before " = {" is exchanged. If the default profile lacks this text, replace
  // throws.
  profile.replace(profile.find("default_profile = {"), strlen("default_profile"), name);
  WriteFile("profiles/" + name + ".cfg", profile);
  // An overlay is read after the file and replaces what it names.
  if (!groups.empty()) WriteFile("profiles/" + name + ".cfga", name + " = { " + groups + " }");
}
