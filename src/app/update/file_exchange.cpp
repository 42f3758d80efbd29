/*
 * Swaps installed files for new ones so that the old state can be restored at each step. New files
 * are stored under update/new/ first; PutInPlace then gives the old ones a second name, writes
 * `changes` and renames the new ones into place. Keep deletes `changes`, which makes the swap
 * final; while it exists, the destructor or a later call of UndoInterruptedExchange goes back.
 * Renames and hard links do not cross file systems, so update/ must share one with the files it
 * serves.
 */
#include "app/update/file_exchange.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <set>
#include <sstream>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/permissions.h"

namespace fs = std::filesystem;

namespace {

std::string GetDirectory() {
  return GetLogAnalysisInfoDirectory() + "update/";
}

std::string GetChangesPath() {
  return GetDirectory() + "changes";
}

std::vector<std::string> ListExchangedFiles(const std::string& directory) {
  std::vector<std::string> files;
  std::error_code ignored;
  // A directory that does not exist gives an empty list, because the iterator with an error code
  // starts at its end.
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(directory, ignored)) {
    // Cuts off the given directory, which must end in a slash: for "x/new/", the file
    // "x/new/a/b.cfg" is listed as "a/b.cfg".
    if (!entry.is_directory()) files.push_back(entry.path().string().substr(directory.size()));
  }
  return files;
}

// Changes of names, which the disk has after Flush.
class Renaming {
 public:
  void Move(const std::string& source, const std::string& target) {
    // rename replaces an existing target in one step, so the path leads to either the old or the
    // new file at any moment.
    if (rename(source.c_str(), target.c_str()) != 0) {
      throw Error("$lang_messages.ERROR_RENAME_FILE", {source, target, SystemErrorText(errno)});
    }
    directories.insert(fs::path(target).parent_path());
  }
  // A second name needs no room on the disk, and the file is there at any moment.
  void Link(const std::string& path, const std::string& secondPath) {
    std::error_code error;
    // Raises if the second name is taken, which is why the constructor clears old files away
    // first.
    fs::create_hard_link(path, secondPath, error);
    if (error) throw Error("$lang_messages.ERROR_WRITE_FILE", {secondPath, SystemErrorText(error.value())});
    directories.insert(fs::path(secondPath).parent_path());
  }
  void Delete(const std::string& path) {
    std::error_code ignored;
    fs::remove(path, ignored);
    directories.insert(fs::path(path).parent_path());
  }
  void Flush() {
    for (const std::string& directory : directories) FlushDirectory(directory);
  }

 private:
  // A set, so that a directory with many changed files is flushed once.
  std::set<std::string> directories;
};

// For an update the folder of the program was lent to this user, and may have been taken back since. Messages of the
// language lie among the files that are exchanged.
void RequireRightToExchange(const std::string& program) {
  const std::string folder = fs::path(program).parent_path();
  // Renaming needs the right to write in the folder, not to the program file itself.
  if (access(folder.c_str(), W_OK) == 0) return;
  const std::string name = GetCurrentUserName();
  const std::string files = ": " + folder + " " + program;
  throw PlainError("An update of Korvane was interrupted, and '" + name + "' may not put the old program back into " +
                   folder + ". These commands do it: sudo chown " + name + files + "; sudo -u " + name + " " + program +
                   " --version; sudo chown root" + files);
}

// Deleting this one file decides that there is nothing to undo. The flush puts that on the disk
// before a caller goes on to delete the old files.
void ForgetChanges() {
  std::error_code ignored;
  fs::remove(GetChangesPath(), ignored);
  FlushDirectory(GetDirectory());
}

void DeleteStoredFiles(const std::string& program) {
  std::error_code ignored;
  fs::remove_all(GetDirectory(), ignored);
  for (const char* ending : {".new", ".old"}) fs::remove(program + ending, ignored);
}

}  // namespace

bool IsExchangeOpen() {
  return FileExists(GetChangesPath());
}

// What is done already is passed over.
void UndoInterruptedExchange() {
  std::istringstream changes(ReadWholeFile(GetChangesPath()));
  std::string program;
  std::getline(changes, program);
  // Checked before the first rename, so a refusal leaves the files and `changes` as they were for
  // another try.
  RequireRightToExchange(program);
  Renaming renaming;
  const std::string old = GetDirectory() + "old/";
  // Where the exchange had not come to a file yet, both paths are names of the same file; rename
  // then succeeds and does nothing.
  for (const std::string& path : ListExchangedFiles(old))
    renaming.Move(old + path, GetLogAnalysisInfoDirectory() + path);
  // Reads on after the first line: these files had no predecessor, so going back means deleting
  // them. One that never arrived is ignored.
  for (std::string path; std::getline(changes, path);) renaming.Delete(GetLogAnalysisInfoDirectory() + path);
  if (FileExists(program + ".old")) renaming.Move(program + ".old", program);
  // The order matters: restored names reach the disk first, then `changes` goes, and the stored
  // files last. An interruption in between can then be met by running all this again.
  renaming.Flush();
  ForgetChanges();
  DeleteStoredFiles(program);
}

FileExchange::FileExchange(RunContext& ctx, const std::string& program)
    : program(program), permissions(PermissionsOption(ctx, "security.log_analysis_info_directory_permissions")) {
  // This empties update/ including `changes`, so an open exchange must be undone before an object
  // is made.
  DeleteStoredFiles(program);
  CreateDirectoryPath(GetDirectory());
}

FileExchange::~FileExchange() {
  try {
    // After Keep, or if PutInPlace never got as far as writing `changes`, there is nothing to undo
    // and only the stored files are deleted.
    if (IsExchangeOpen()) UndoInterruptedExchange();
  } catch (const Error&) {
    // Returns without deleting the stored files, since the next try needs them.
    return;  // the next start of the program tries again, and tells
  }
  DeleteStoredFiles(program);
}

std::string FileExchange::GetNewPath(const std::string& path) {
  const std::string newPath = GetDirectory() + "new/" + path;
  CreateParentDirectories(newPath, permissions);
  return newPath;
}

// Keeps all that gives way, and writes down what comes: from here on UndoInterruptedExchange can restore the old state.
void FileExchange::PrepareUndo(const std::vector<std::string>& added) {
  std::string changes = program + "\n";
  // Files that are only removed need a second name, too. Each must exist, or Link raises.
  std::vector<std::string> replaced = removed;
  for (const std::string& path : added) {
    // If a.cfg is installed and b.cfg is not, a.cfg is linked into old/ and "b.cfg" becomes a line
    // of `changes`. The new a.cfg also takes over the permissions of the old one.
    if (FileExists(GetLogAnalysisInfoDirectory() + path)) {
      replaced.push_back(path);
      fs::permissions(GetDirectory() + "new/" + path, fs::status(GetLogAnalysisInfoDirectory() + path).permissions());
    } else {
      changes += path + "\n";
    }
  }
  Renaming renaming;
  for (const std::string& path : replaced) {
    CreateParentDirectories(GetDirectory() + "old/" + path, permissions);
    renaming.Link(GetLogAnalysisInfoDirectory() + path, GetDirectory() + "old/" + path);
  }
  renaming.Link(program, program + ".old");
  renaming.Flush();  // the old files must be on the disk before it hears of changes
  WriteStringToFile(changes, GetChangesPath());
}

void FileExchange::PutInPlace() {
  const std::vector<std::string> added = ListExchangedFiles(GetDirectory() + "new/");
  // Must come before the first rename: until `changes` is written, no installed file has been
  // touched.
  PrepareUndo(added);
  Renaming renaming;
  for (const std::string& path : added) {
    const std::string target = GetLogAnalysisInfoDirectory() + path;
    CreateParentDirectories(target, permissions);
    renaming.Move(GetDirectory() + "new/" + path, target);
  }
  for (const std::string& path : removed) renaming.Delete(GetLogAnalysisInfoDirectory() + path);
  // The program comes last, so the old one stays in place until the files that belong to the new
  // one are there.
  renaming.Move(GetNewProgramPath(), program);
  renaming.Flush();
}

// The old files themselves go later, when the destructor finds no open exchange.
void FileExchange::Keep() {
  ForgetChanges();
}
