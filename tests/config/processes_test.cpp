/*
 * Checks what processes of one installation share: lock files, started programs, IPC files, the
 * registration of tasks, and debug and message output. Many of these promises hold only between
 * processes, so the tests fork or start real ones and let them race, die or outlive each other.
 * The fixture points the installation to a scratch directory, where the IPC files then lie. That
 * directory, the signal handlers and the output switches belong to the whole process, so what a
 * test changes it puts back at its end.
 */
#include "base/processes.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "support/child_process.h"
#include "support/plain_context.h"
#include "support/scratch_directory.h"
#include "support/wait_for.h"

namespace {

class Processes : public testing::Test {
 protected:
  Processes() { SetLogAnalysisInfoDirectory(scratch.Path()); }
  ~Processes() override { SetLogAnalysisInfoDirectory(""); }

  ScratchDirectory scratch;
  PlainContext ctx;
};

TEST_F(Processes, ALockDiesWithItsOwnerThoughItsChildrenLive) {
  int toParent[2];
  ASSERT_EQ(pipe(toParent), 0);
  pid_t owner = fork();
  if (owner == 0) {
    // The owner takes the lock before it starts the child and reports its number. Once the parent
    // has read the number, the lock is therefore held.
    FileLock lock(scratch + "lock");
    long child = SpawnBackgroundProcess("sleep", {"60"}, true);
    if (write(toParent[1], &child, sizeof child) < 0) _exit(1);
    // The owner waits here to be killed, so no destructor gives the lock back: only the end of the
    // process can.
    pause();
  }
  long child = 0;
  ASSERT_EQ(read(toParent[0], &child, sizeof child), static_cast<ssize_t>(sizeof child));
  FileLock own(FileLock::LockLater, scratch + "lock");
  EXPECT_TRUE(FileLock::IsLocked(scratch + "lock"));
  EXPECT_FALSE(own.TryAcquire());

  kill(owner, SIGKILL);
  waitpid(owner, nullptr, 0);
  EXPECT_EQ(kill(child, 0), 0) << "the child must have outlived the owner";
  // A child that had inherited the open lock file could keep the lock alive. This one still runs,
  // and the lock is free.
  EXPECT_FALSE(FileLock::IsLocked(scratch + "lock"));
  EXPECT_TRUE(own.TryAcquire());
  kill(child, SIGKILL);
}

TEST_F(Processes, LocksOfOneProcessExcludeEachOther) {
  // Classic record locks belong to a process and would not exclude each other within one. These
  // must: the writer gets its turn only when both readers have let go.
  FileLock first(scratch + "lock", FileLock::Shared);
  FileLock second(scratch + "lock", FileLock::Shared);
  FileLock writer(FileLock::LockLater, scratch + "lock");
  EXPECT_FALSE(writer.TryAcquire());
  first.Release();
  second.Release();
  EXPECT_TRUE(writer.TryAcquire());
  // Asking for a lock file that is not there is no error, while a lock that cannot be created is
  // one.
  EXPECT_FALSE(FileLock::IsLocked(scratch + "missing"));
  EXPECT_THROW(FileLock(scratch + "no/such/directory"), Error);
}

TEST_F(Processes, RemovingLockFilesNeverLetsTwoHoldOneLock) {
  // The counter must be one and the same for all children, so it lies in shared memory. In private
  // memory each would count its own copy after the fork. The mapping starts with zeros.
  auto* holders = static_cast<std::atomic<int>*>(
      mmap(nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::vector<pid_t> children;
  for (int i = 0; i < 6; i++) {
    children.push_back(StartProcess([&] {
      // The danger lies in the removal: one process has opened the file, another deletes it, and a
      // third creates a new one of the same name. Two would then hold locks on different files.
      for (int round = 0; round < 500; round++) {
        FileLock lock(scratch + "lock");
        // fetch_add gives the count before the addition, so anything but 0 means that somebody
        // else is inside.
        if (holders->fetch_add(1) != 0) return 1;
        sched_yield();
        // The count goes down before the lock is released. The other way round, the next holder
        // could still see 1 and report a false alarm.
        holders->fetch_sub(1);
        lock.Release();
        FileLock::RemoveIfFree(scratch + "lock");
      }
      return 0;
    }));
  }
  for (pid_t child : children) EXPECT_EQ(WaitForProcess(child), 0);
  munmap(holders, sizeof *holders);
}

TEST_F(Processes, ArgumentsArriveAsTheyAreAndTheStatusComesBack) {
  InstallProcessSignalHandlers();
  sstring output = scratch + "out";
  // The shell gets the output file as $0 and the other words as "$@", and prints a "|" after each.
  // The empty word must arrive as a word of its own, hence the "||".
  int status =
      RunForegroundProcess("/bin/sh", {"-c", "printf '%s|' \"$@\" > \"$0\"; exit 7", output, "a b", "", "$x\\\"'*"});
  EXPECT_EQ(WEXITSTATUS(status), 7);
  EXPECT_EQ(scratch.Read("out"), "a b||$x\\\"'*|");
  // 127 is what a shell answers for a program it cannot find. A background process has no such
  // status to give back, so there it is an error.
  EXPECT_EQ(WEXITSTATUS(RunForegroundProcess("/no/such/program", {})), 127);
  EXPECT_THROW(SpawnBackgroundProcess("/no/such/program", {}), Error);
  long left = 0;
  // The callback answers with the process number, which is not zero, and that ends the waiting.
  // The program goes on, so the test has to kill it.
  EXPECT_EQ(RunForegroundProcess("/bin/sleep", {"1000"}, [&](long process) { return left = process; }), 0);
  EXPECT_EQ(kill(static_cast<pid_t>(left), SIGKILL), 0) << "it goes on";

  // A finished background process leaves no zombie.
  long child = SpawnBackgroundProcess("/bin/true", {}, true);
  // Signal 0 also succeeds for a zombie. That it fails proves that the process is not only
  // finished but collected.
  EXPECT_TRUE(WaitFor([&] { return kill(child, 0) != 0; }));
  signal(SIGCHLD, SIG_DFL);
}

TEST_F(Processes, IpcFilesAppearWhole) {
  StartThread([] {}).joinable();  // threads are off: nothing runs
  EnableThreads(true);
  const std::string text(3'000'000, 'x');
  // Three million characters take a while to write. The loop below looks without a pause, so a
  // file that grew under its final name would be caught too short. The one byte more is the
  // newline at the end.
  std::thread writer = StartThread([&] {
    PlainContext writerContext;
    WriteIpcFile("answer", text);
  });
  EXPECT_TRUE(WaitFor([] { return IpcFileExists("answer"); }, std::chrono::microseconds(0)));
  EXPECT_EQ(scratch.Read("IPC/answer").size(), text.size() + 1);
  writer.join();
  EnableThreads(false);
}

TEST_F(Processes, ATaskIsRegisteredOnceAndSeenByOthers) {
  ProcessState state;
  RunContext ctx(state);
  const OwnedNode profile(NewNode(ctx, nullptr, "site"));
  state.profile = profile.get();
  const std::string prefix = "Task-" + std::to_string(GetProcessId()) + "-";
  // Left by an earlier process with the same id.
  WriteIpcFile(prefix + "ErrorMessage", "old");
  // One second after the start of 1970 is long before this process began, so the file cannot be
  // its own and has to be removed.
  const timespec old[2] = {{1, 0}, {1, 0}};
  utimensat(AT_FDCWD, GetIpcFilePath(prefix + "ErrorMessage").c_str(), old, 0);
  RegisterTask(ctx);
  EXPECT_FALSE(IpcFileExists(prefix + "ErrorMessage"));
  EXPECT_EQ(scratch.Read("IPC/" + prefix + "Config"), "site\n");
  EXPECT_TRUE(CheckIpcFileLock(prefix + "Lock"));
  // The file is deleted to see whether the second call does its work again. It does not, so the
  // file stays away.
  DeleteIpcFile(prefix + "PID");
  RegisterTask(ctx);
  EXPECT_FALSE(IpcFileExists(prefix + "PID"));
}

// As in two containers that share the data of the installation: there the first process of each has the number 1.
TEST_F(Processes, NobodyWaitsForAProcessWithItsOwnNumber) {
  const pid_t child = StartProcess([&] {
    SetMasterProcessId(0);
    std::filesystem::create_directory(GetIpcFilePath("").c_str());
    const std::string id = std::to_string(getpid());
    // The child holds both locks itself and so plays the process of the same number in the other
    // container. They are freed only when the function returns, so waiting for them would never
    // end.
    const FileLock master(GetIpcFilePath("MasterProcessLock." + id)), task(GetTaskFilePath(getpid(), TaskFile::Lock));
    WriteIpcFile("Task-" + id + "-Config", "shop");
    RegisterTask(ctx);
    // The master lock has to go to this process all the same, and the entry of the other task must
    // still be there.
    return AcquireMasterProcessLock() == getpid() && IpcFileExists("Task-" + id + "-Config") ? 0 : 1;
  });
  EXPECT_EQ(WaitForProcess(child), 0);
}

TEST_F(Processes, VerboseLettersSwitchDebugLines) {
  auto linesWith = [&](const char* letters) {
    SetDebugCategories(letters);
    testing::internal::CaptureStdout();
    DebugLine(Debug::Files, "command");
    DebugLine(Debug::Progress, "progress");
    DebugLine(Debug::Always, "always");
    return testing::internal::GetCapturedStdout();
  };
  // Of these letters P lets the progress line through, and the line of the files stays hidden. The
  // line marked "*" comes even with "0".
  EXPECT_EQ(linesWith("egbP"), "[P]: progress\n[*]: always\n");
  EXPECT_EQ(linesWith("0"), "[*]: always\n");
  EXPECT_THAT(linesWith("cu"), testing::StartsWith("{pid=" + std::to_string(getpid())));
  // The unknown letter x refuses the whole string, so the letters from before are still in force.
  EXPECT_THROW(SetDebugCategories("cx"), Error);
  EXPECT_EQ(GetDebugLetters(), "cu");
  SetDebugCategories("egbP");
}

TEST_F(Processes, TheMessageLogHidesPasswords) {
  outputSwitches.messageLog = scratch + "Messages.log";
  // The word after -password is hidden as a whole, blank included. Other words with a blank are
  // shown in quotes, so that one can see where they end.
  RunForegroundProcess("/bin/true", {"-password", "my word", "a b"});
  // A line break in a message becomes a blank, so that each entry stays on one line.
  LogToMessagesFile("one\ntwo");
  outputSwitches.messageLog.clear();
  std::string log = scratch.Read("Messages.log");
  EXPECT_THAT(log, testing::HasSubstr("Running foreground process: /bin/true -password ***** \"a b\"\n"));
  EXPECT_THAT(log, testing::EndsWith("message=one two\n"));
}

}  // namespace
