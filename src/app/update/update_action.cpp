// The action that brings the installation up to a version of the update server.

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <optional>

#include "app/actions.h"
#include "app/update/file_exchange.h"
#include "app/update/update_source.h"
#include "base/debug_output.h"
#include "base/digests.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/http_download.h"
#include "tasks/running_update.h"
#include "tasks/task_list.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

void Tell(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters) {
  OutputStream() << GetMessageText(ctx, message, parameters) << std::endl;
}

// A user without an entry in the user database is shown by number.
std::string GetUserName(uid_t user) {
  const passwd* entry = getpwuid(user);
  return entry ? entry->pw_name : std::to_string(user);
}

// stat follows links, so this is the owner of the target.
uid_t GetOwner(const std::string& path) {
  struct stat info = {};
  stat(path.c_str(), &info);
  return info.st_uid;
}

// The new files would belong to the wrong user, and the program could not read them any more.
void CheckOwners(const std::string& program) {
  const std::string& data = GetLogAnalysisInfoDirectory();
  const uid_t user = geteuid();
  if (const uid_t owner = GetOwner(data); owner != user) {
    throw Error("$lang_messages.ERROR_UPDATE_FOREIGN_DATA", {data, GetUserName(owner)});
  }
  const std::string folder = fs::path(program).parent_path();
  // The folder comes first: when both are foreign, the message names the folder. Its last
  // parameter lists both paths.
  for (const std::string& path : {folder, program}) {
    if (const uid_t owner = GetOwner(path); owner != user) {
      throw Error("$lang_messages.ERROR_UPDATE_FOREIGN_FOLDER",
                  {path, GetUserName(owner), GetUserName(user), folder + " " + program});
    }
  }
}

// "" when there is no such file.
std::string GetChecksum(const std::string& path) {
  const std::optional<std::string> contents = ReadFileIfExists(path);
  // An empty file has a digest too, so "" stands for a file that could not be read.
  if (!contents) return "";
  Sha256 digest;
  digest.Add(*contents);
  return digest.Finish();
}

// A link would lead the update to files that are not the installation's.
void CheckForLinks(const std::string& path) {
  // Goes from the file up through its folders: "a/b/c.cfg", "a/b", "a", then the empty path ends
  // the loop. The path must be relative, because the parent of "/" is "/" again; ReadReleaseList
  // refuses the others.
  for (fs::path part = path; !part.empty(); part = part.parent_path()) {
    const std::string whole = GetLogAnalysisInfoDirectory() + part.string();
    std::error_code ignored;
    if (fs::is_symlink(whole, ignored)) throw Error("$lang_messages.ERROR_UPDATE_LINK", {whole});
  }
}

// The copies that the program makes of files in "default" are made anew, unless somebody has changed them.
void RemoveCopiesOfDefaults(FileExchange& files) {
  for (const std::string copy : {"default_profile.cfg", "spiders.cfg"}) {
    const std::string directory = GetLogAnalysisInfoDirectory();
    const std::string checksum = GetChecksum(directory + copy);
    // A missing copy and a missing default both give "", so without the first test they would
    // count as equal.
    if (!checksum.empty() && checksum == GetChecksum(directory + "default/" + copy)) files.Remove(copy);
  }
}

// Fetches what is new. Returns the files that people have changed here: they stay, and the new ones come beside them.
std::vector<std::string> FetchFiles(RunContext& ctx, UpdateSource& source, const ReleaseList& release,
                                    FileExchange& files) {
  // Without the list of what was installed, a changed file could not be told from an untouched
  // one.
  std::optional<ReleaseList> installed = ReadInstalledList(ctx);
  if (!installed) throw Error("$lang_messages.ERROR_UPDATE_NO_LIST", {GetLogAnalysisInfoDirectory() + releaseListName});
  std::vector<std::string> changed;
  for (const auto& [path, checksum] : release.files) {
    CheckForLinks(path);
    const std::string present = GetChecksum(GetLogAnalysisInfoDirectory() + path);
    // For a path that is new in this release, this adds an entry with "". A file that already lies
    // there then counts as changed and is not overwritten. The loop over the installed list below
    // is not misled by such entries, since their paths are in the release.
    const std::string& original = installed->files[path];
    const bool isChanged = !present.empty() && present != original;
    // Say A was installed and the release has B. A file that is still A is replaced, one that is
    // already B is skipped, and one that became X stays and gets B beside it as ".new". If the
    // release still has A, X is skipped, for there is nothing new to offer. A missing file has ""
    // and is fetched again.
    if (present == checksum || (isChanged && original == checksum)) continue;
    if (isChanged) changed.push_back(path);
    source.DownloadFile(path, files.GetNewPath(isChanged ? path + ".new" : path));
  }
  for (const auto& [path, checksum] : installed->files) {
    const bool isGone = !release.files.contains(path);
    // A file that the release no longer has goes only while it is as it was installed; a changed
    // one stays.
    if (isGone && GetChecksum(GetLogAnalysisInfoDirectory() + path) == checksum) files.Remove(path);
  }
  RemoveCopiesOfDefaults(files);
  // The next update reads this list as the installed one. It holds the new checksums also for
  // files that were kept, so these count as changed again.
  WriteStringToFile(source.GetListText(), files.GetNewPath(releaseListName));
  return changed;
}

// Programs need libraries of the system for which they were built.
void TryProgram(const std::string& program, const std::string& version) {
  int status = -1;
  // The paths are passed as parameters and quoted, so blanks in them do no harm. A program that
  // hangs is stopped after 60 seconds, and errors of the loader join the answer, whose first line
  // goes into the message.
  const std::string answer = ReadShellCommand("timeout 60 \"$1\" -laid \"$2\" --version 2>&1",
                                              {program, GetLogAnalysisInfoDirectory()}, status);
  // The blank in front keeps "18.1.2" from passing for "8.1.2".
  if (status == 0 && answer.ends_with(" " + version + "\n")) return;
  throw Error("$lang_messages.ERROR_UPDATE_PROGRAM", {version, answer.substr(0, answer.find('\n'))});
}

void WaitForTasks(RunContext& ctx) {
  // Tells it once; the loop below has no time limit.
  if (CountRunningTasks() > 0) Tell(ctx, "$lang_messages.MSG_UPDATE_WAITS", {});
  while (CountRunningTasks() > 0) SleepMilliseconds(500);
}

// Returns whether there were any.
bool EndServers(FileLock& servers) {
  // The lock can be taken when no server shares it. Whenever this function returns, the caller
  // holds the lock, which keeps servers out until it is released.
  if (servers.TryAcquire()) return false;
  AskServersToEnd();
  bool haveEnded = false;
  for (const auto end = Clock::now() + 2min; !haveEnded && Clock::now() < end; haveEnded = servers.TryAcquire()) {
    SleepMilliseconds(50);
  }
  // Stands before the throw, so that it happens whether or not the servers have ended.
  LetServersStart();
  if (!haveEnded) throw Error("$lang_messages.ERROR_UPDATE_SERVER_BUSY");
  return true;
}

// Whether the web server makes pages.
bool DoesServerAnswer() {
  const std::string url = ReadIpcFile("URL").value_or("");
  ServerAddress address;
  if (url.empty() || !ParseLogSourceURL(TrimTrailingWhitespace(url), address)) return false;
  try {
    return RequestStatus(address, Certificates::Any).starts_with("HTTP/1.1 200");
  } catch (const Error&) {
    return false;  // it starts just now
  }
}

// Whether a server of the new version starts and answers. Those that are at work share the lock `servers`.
bool IsServerBack(FileLock& servers) {
  // One deadline of two minutes covers both steps: first a server must take its share of the lock,
  // then it must answer. If the lock becomes free again in the second step, the server has ended,
  // and waiting longer is useless.
  const auto end = Clock::now() + 2min;
  const auto isNoneAtWork = [&] {
    // Takes the lock just to look and gives it back at once, because a server could not share it
    // meanwhile.
    const bool isFree = servers.TryAcquire();
    servers.Release();
    return isFree;
  };
  while (isNoneAtWork() && Clock::now() < end) SleepMilliseconds(1);
  while (Clock::now() < end) {
    if (DoesServerAnswer()) return true;
    if (isNoneAtWork()) return false;
    SleepMilliseconds(50);
  }
  return false;
}

void Install(RunContext& ctx, FileExchange& files, const std::string& version) {
  FileLock servers(FileLock::LockLater, GetServersLockPath());
  bool hasServers = false;
  do {
    // A further round starts with the lock of the round before, which must not be held while tasks
    // are finishing.
    servers.Release();
    WaitForTasks(ctx);
    // EndServers stands first so that it runs in each round; behind a true hasServers it would be
    // skipped, and the lock would not be taken.
    hasServers = EndServers(servers) || hasServers;
  } while (CountRunningTasks() > 0);  // one has begun meanwhile

  // Here no task was running at the last count, and the lock is held.
  files.PutInPlace();
  if (hasServers) {
    // DoesServerAnswer reads this file. An address left by the old server would be taken for that
    // of the new one.
    DeleteIpcFile("URL");
    servers.Release();
    if (!IsServerBack(servers)) {
      // The new server may be at work without answering; it has to end before the old files come
      // back.
      EndServers(servers);
      UndoInterruptedExchange();
      throw Error("$lang_messages.ERROR_UPDATE_NO_ANSWER", {version, GetVersionString()});
    }
  }
  // Comes after the trial, since the way back above is taken while the exchange is not yet kept.
  files.Keep();
}

// Empty when there is nothing newer.
std::string ChooseVersion(RunContext& ctx, UpdateSource& source) {
  const std::string wanted = GetNodeString(ctx.processState.commandLine, "update_to_version");
  // A version that is asked for by name is not compared with the own one, so this is also the way
  // to an older version.
  if (!wanted.empty()) return wanted;
  const std::string current = source.GetCurrentVersion();
  const std::string own = GetVersionString();
  if (current == own) return "";
  // With 8.1.2 installed, a server that recommends 8.1.1 raises here, while 8.2 is returned.
  if (IsLaterVersion(own, current)) throw Error("$lang_messages.ERROR_UPDATE_OLDER", {current, own});
  return current;
}

void UpdateInstallationAction(RunContext& ctx) {
  UpdateSource source(ctx);
  CheckOwners(GetExecutablePathname());
  CreateDirectoryPath(GetLogAnalysisInfoDirectory() + "Locks");
  // Held until the action returns, so a second update raises instead of working on the same files.
  FileLock update(FileLock::LockLater, GetUpdateLockPath());
  if (!update.TryAcquire()) throw Error("$lang_messages.ERROR_UPDATE_RUNS");

  // Created under the lock, and before ChooseVersion, which may already download through its
  // directory.
  FileExchange files(ctx, GetExecutablePathname());
  const std::string version = ChooseVersion(ctx, source);
  if (version.empty()) return Tell(ctx, "$lang_messages.MSG_UPDATE_NOTHING_NEW", {GetVersionString()});
  const std::vector<std::string> changed = FetchFiles(ctx, source, source.Open(version), files);
  source.DownloadProgram(files.GetNewProgramPath());
  // TryProgram runs the new file, which therefore needs the mode of the present program first.
  fs::permissions(files.GetNewProgramPath(), fs::status(GetExecutablePathname()).permissions());
  TryProgram(files.GetNewProgramPath(), version);
  // The new files are complete and the program has been tried before servers are asked to end,
  // which keeps the interruption short.
  Install(ctx, files, version);

  Tell(ctx, "$lang_messages.MSG_UPDATE_DONE", {version});
  for (const std::string& path : changed) {
    Tell(ctx, "$lang_messages.MSG_UPDATE_KEPT_FILE", {GetLogAnalysisInfoDirectory() + path});
  }
}

const ActionFamily updateActions({
    {"update_installation", "ui", UpdateInstallationAction},
});

}  // namespace
