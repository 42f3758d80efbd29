/*
 * Tries the file helpers on real files: replacing, reading, mapping, moving and deleting. Each
 * test has its own scratch directory. Work that needs a limit on the process or a deadly signal
 * runs in a child, so that the test program itself goes on unharmed.
 */
#include "base/files.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/mapped_file.h"
#include "support/child_process.h"
#include "support/error_of.h"
#include "support/scratch_directory.h"

namespace {

namespace fs = std::filesystem;

class Files : public testing::Test {
 protected:
  ScratchDirectory scratch;
};

// The status with which the work ends in a process of its own: 0 when it returns, 1 when it raises.
template <class Work>
int StatusOfChild(Work work) {
  // This is the raw status of wait: read it with WIFSIGNALED or WEXITSTATUS.
  return WaitForProcess(StartProcess([&] { return ErrorOf(work) == "no error" ? 0 : 1; }));
}

TEST_F(Files, AFullDiskOrAKilledWriterLeavesTheOldFile) {
  scratch.Write("settings", "old");
  int status = StatusOfChild([&] {
    // By default this signal would end the child at the limit. Ignored, it lets the write fail as
    // on a full disk, and the error leads to status 1.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit = {10'000, 10'000};
    setrlimit(RLIMIT_FSIZE, &limit);
    WriteStringToFile(std::string(1'000'000, 'x'), scratch + "settings");
  });
  EXPECT_EQ(WEXITSTATUS(status), 1);
  EXPECT_EQ(scratch.Read("settings"), "old");
  EXPECT_EQ(scratch.Count(), 1u) << "the part that was written must not stay";

  status = StatusOfChild([&] {
    FileReplacement file(scratch + "settings");
    file.Write(std::string(1'000'000, 'x'));
    // No destructor runs after SIGKILL, so the old content survives only if nothing has touched
    // the file before Finish. A left-over part is possible here, and the files are not counted.
    raise(SIGKILL);
  });
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(scratch.Read("settings"), "old");
}

TEST_F(Files, AReplacementKeepsModeAndFollowsOnlyLinksOfTheInstallation) {
  scratch.Write("real", "old");
  chmod((scratch + "real").c_str(), 0640);
  fs::create_symlink("real", scratch + "link");
  fs::create_symlink("new", scratch + "dangling");
  // Asks for 0600 so that the check below can tell the mode asked for from the 0640 that the
  // existing file has and must keep.
  const auto replace = [&](const char* text, const char* name, FileReplacement::Links links) {
    FileReplacement file(scratch + name, 0600, links);
    file.Write(text);
    file.Finish();
  };
  replace("changed", "link", FileReplacement::Links::Follow);
  // The link points to a file that does not exist yet; following it makes "new" and leaves the
  // link in place.
  replace("made", "dangling", FileReplacement::Links::Follow);

  struct stat info;
  stat((scratch + "real").c_str(), &info);
  EXPECT_EQ(info.st_mode & 07777, 0640u);
  EXPECT_TRUE(fs::is_symlink(scratch + "link") && fs::is_symlink(scratch + "dangling"));
  EXPECT_EQ(scratch.Read("real"), "changed");
  EXPECT_EQ(scratch.Read("new"), "made");

  // Now the link itself gives way to a plain file, and "real" keeps its content. WriteStringToFile
  // does the same without being asked.
  replace("report", "link", FileReplacement::Links::Replace);
  WriteStringToFile("page", scratch + "dangling");
  EXPECT_FALSE(fs::is_symlink(scratch + "link") || fs::is_symlink(scratch + "dangling"));
  EXPECT_EQ(scratch.Read("link") + scratch.Read("real") + scratch.Read("new"), "reportchangedmade");
  EXPECT_THROW(WriteStringToFile("x", scratch.Path()), Error);
  // Every write to this device fails for lack of space, which must not go unnoticed.
  EXPECT_THROW(WriteStringToFile("x", "/dev/full"), Error);
}

TEST_F(Files, WhatAnotherUserHasPutInTheWayIsReplaced) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can make files of others";
  constexpr uid_t stranger = 12345;
  struct Case {
    const char* about;
    mode_t folder;
    mode_t type;
    uid_t owner;  // of the file afterwards
    mode_t mode;
    FileReplacement::Links links = FileReplacement::Links::Replace;
  };
  // Where others can write in the folder, whatever lies there is replaced by a new file of root
  // with the 0640 asked for. In the last two cases owner and mode of the old file stay, 12345 and
  // 0604: only root can write in the one folder, and the other is used with Links::Follow.
  const Case cases[] = {{"a file among those of many", 0777, S_IFREG, 0, 0640},
                        {"the same where nobody else's may be replaced, but by root", 01777, S_IFREG, 0, 0640},
                        {"a pipe that nobody reads", 0777, S_IFIFO, 0, 0640},
                        {"a file in a folder that others only read", 0755, S_IFREG, stranger, 0604},
                        {"a file of an installation that several people look after", 0775, S_IFREG, stranger, 0604,
                         FileReplacement::Links::Follow}};
  for (const Case& c : cases) {
    const std::string folder = scratch + c.about, path = folder + "/report";
    fs::create_directory(folder);
    chmod(folder.c_str(), c.folder);
    mknod(path.c_str(), c.type | 0600, 0);
    // mknod is subject to the umask, so the mode is set once more.
    chmod(path.c_str(), 0604);
    chown(path.c_str(), stranger, stranger);
    // Opening a pipe for writing waits until somebody reads it; a replacement that did so would
    // hang here.
    FileReplacement file(path, 0640, c.links);
    file.Write("secret");
    file.Finish();
    struct stat info;
    // lstat looks at the entry itself, where stat would follow a link.
    lstat(path.c_str(), &info);
    EXPECT_TRUE(S_ISREG(info.st_mode)) << c.about;
    EXPECT_EQ(info.st_uid, c.owner) << c.about;
    EXPECT_EQ(info.st_mode & 07777, c.mode) << c.about;
  }
}

TEST_F(Files, ReadsWhatIsThere) {
  // The length is needed because the text has a null byte, at which a C string would end.
  scratch.Write("text", std::string("a\0b\n\n", 5));
  scratch.Write("empty", "");
  EXPECT_EQ(ReadWholeFile(scratch + "text"), std::string("a\0b\n\n", 5));
  // In this mode the null byte is dropped, and one of the two line ends as well.
  EXPECT_EQ(ReadFileToString(scratch + "text", true), "ab\n");
  EXPECT_EQ(ReadWholeFile(scratch + "empty"), "");
  // Files in /proc give their size as 0, so the reader has to go on to the real end.
  EXPECT_FALSE(ReadWholeFile("/proc/self/maps").empty());
  CreateFileOfSize(scratch + "zeros", 5000);
  EXPECT_EQ(ReadWholeFile(scratch + "zeros"), std::string(5000, '\0'));
  EXPECT_THROW(ReadWholeFile(scratch.Path()), Error);
  EXPECT_THROW(ReadWholeFile(scratch + "missing"), Error);
}

TEST_F(Files, AKeptMappingShowsWhatTheFileHoldsNow) {
  const auto read = [&] {
    const MappedFile file(scratch + "mapped", MappedFile::ReadOnly);
    return std::string(file.Data(), file.Size());
  };
  MappedFile::KeepMappings();
  // The lengths go up and then down, so a kept mapping with the size of an earlier round would
  // show too little or too much.
  for (const char* text : {"first", "longer than the first", "short"}) {
    scratch.Write("mapped", text);  // the same file
    EXPECT_EQ(read(), text);
  }
  // The same name now belongs to another file, and a mapping kept under that name would still show
  // the removed one.
  fs::remove(scratch + "mapped");
  scratch.Write("mapped", "another file");
  EXPECT_EQ(read(), "another file");
}

TEST_F(Files, ErrorsNameTheFile) {
  scratch.Write("short", "abc");
  ScopedFile file(scratch + "short", "rb");
  char buffer[10];
  EXPECT_EQ(ErrorOf([&] { ReadBytes(file, buffer, 10); }),
            "Unable to read 10 bytes from " + (scratch + "short") + "; got only 3 bytes (end of file)");
  // Also where the file is made beside it first
  const std::string target = scratch + "none/a.b";
  // The folder "none" is missing, so making the hidden sibling fails; the message must still have
  // the path that the caller knows.
  const std::string error = ErrorOf([&] { FileReplacement file(HiddenSiblingPath(target)); });
  EXPECT_NE(error.find(target), error.npos) << error;
}

TEST_F(Files, LinesHaveAnyLength) {
  std::string longLine(100'000, 'x');
  scratch.Write("lines", longLine + "\n\nlast");
  ScopedFile file(scratch + "lines", "rb");
  // An empty line comes as "\n", so the empty string at last can only mean the end of the file.
  for (const std::string& expected : {longLine + "\n", std::string("\n"), std::string("last"), std::string()}) {
    EXPECT_EQ(ReadLine(file), expected);
  }
}

TEST_F(Files, DeletingATreeNeverFollowsLinks) {
  ScratchDirectory outside;
  outside.Write("precious", "x");
  fs::create_directories(scratch + "tree/sub");
  fs::create_symlink(outside.Path(), scratch + "tree/sub/link");
  fs::create_symlink("nowhere", scratch + "tree/dangling");

  // The refusal comes before anything in the subdirectory is deleted.
  EXPECT_THROW(DeleteDirectoryTree(scratch + "tree", {.refuseSubdirectories = true}), Error);
  EXPECT_TRUE(fs::exists(scratch + "tree/sub"));
  DeleteDirectoryTree(scratch + "tree/", {.deleteSelf = false});
  EXPECT_TRUE(fs::is_empty(scratch + "tree"));
  DeleteDirectoryTree(scratch + "tree");
  // Deleting a tree that is no longer there is no error.
  DeleteDirectoryTree(scratch + "tree");
  EXPECT_FALSE(fs::exists(scratch + "tree"));
  EXPECT_EQ(outside.Read("precious"), "x");

  SetTrashFolder(scratch + "DeleteMe");
  scratch.Write("large", "x");
  MoveToDeleteMe(scratch + "large");
  EXPECT_FALSE(fs::exists(scratch + "large"));
  // The trash folder is a setting of the whole process and would otherwise point into a directory
  // that is soon gone.
  SetTrashFolder("");
}

// /dev/shm is another file system than /tmp, so that a plain rename cannot do it.
TEST_F(Files, MovesToOtherFileSystemsAndInPlaceOfOthers) {
  ScratchDirectory elsewhere("/dev/shm");
  for (const ScratchDirectory* target : {&scratch, &elsewhere}) {
    fs::create_directories(scratch + "from/sub");
    scratch.Write("from/sub/file", "content");
    // The target exists already and is replaced as a whole: "old" must not be mixed with what is
    // moved.
    fs::create_directories(*target + "to/old");
    RenameFileRetry(scratch + "from/", *target + "to");
    EXPECT_EQ(target->Read("to/sub/file"), "content");
    EXPECT_FALSE(fs::exists(*target + "to/old"));
    EXPECT_FALSE(fs::exists(scratch + "from"));

    scratch.Write("file", "new");
    target->Write("other", "old");
    RenameFileRetry(scratch + "file", *target + "other");
    EXPECT_EQ(target->Read("other"), "new");
    EXPECT_THROW(RenameFileRetry(scratch + "missing", *target + "other"), Error);
    EXPECT_THROW(RenameFileRetry(*target + "other", *target + "to"), Error) << "a file onto a directory";
    EXPECT_EQ(target->Read("other"), "new");
    // Only "other" and "to" are left, with no temporary copy beside them.
    EXPECT_EQ(target->Count(), 2u);
    fs::remove_all(*target + "to");
  }
}

TEST_F(Files, CreatesDirectoriesWithExactlyThePermissionsAskedFor) {
  // This umask would turn 0775 into 0700 if the mode were only passed to mkdir.
  mode_t before = umask(077);
  CreateDirectoryRecursive(scratch + "a/b/", 0775);
  umask(before);
  struct stat info;
  stat((scratch + "a").c_str(), &info);
  EXPECT_EQ(info.st_mode & 0777, 0775u);
  scratch.Write("file", "");
  EXPECT_FALSE(CreateDirectoryPath(scratch + "file", false, 0755));
  EXPECT_THROW(CreateParentDirectories(scratch + "file/x/y"), Error);
  // White space at the end goes away, and only a directory that exists gets a slash.
  EXPECT_EQ(NormalizeDirectoryPath(scratch + "a \r\n"), scratch + "a/");
  EXPECT_EQ(NormalizeDirectoryPath(scratch + "missing\t"), scratch + "missing");
}

}  // namespace
