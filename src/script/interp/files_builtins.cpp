// Files, directories and lock files. Paths are used as they come: relative ones start at the working directory.

#include <sys/stat.h>

#include <filesystem>
#include <memory>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "script/interp/builtin.h"
#include "script/interp/interpreter.h"

// --- What there is

static void SetSubnode(ConfigNode* node, const char* name, const Value& value) {
  value.StoreIn(node->GetSubnodeByPath(name, IfMissing::Create));
}

// Fills one node of a listing. For a directory this reads its entries too, one level down, so
// listing a folder with 50 subdirectories reads 51 directories.
static void DescribeEntry(const DirectoryEntry& entry, ConfigNode* node) {
  node->SetStringValue("");
  SetSubnode(node, "label", entry.name);
  SetSubnode(node, "is_directory", entry.isDirectory);
  SetSubnode(node, "type", entry.isDirectory ? "directory" : "file");
  if (entry.isDirectory) {
    bool hasSubdirectories = false;
    auto inside = ListDirectoryEntries(entry.path);
    for (const DirectoryEntry& below : inside) hasSubdirectories = hasSubdirectories || below.isDirectory;
    SetSubnode(node, "has_subdirectories", hasSubdirectories);
    SetSubnode(node, "is_empty", inside.empty());
  } else {
    // Zeroed first, because the result of stat() is not looked at: after a failure both size and
    // time are 0.
    struct stat status {};
    stat(entry.path.c_str(), &status);  // a link that leads nowhere has size 0
    SetSubnode(node, "file_size", static_cast<uint64_t>(status.st_size));
    SetSubnode(node, "modification_time", static_cast<int32_t>(status.st_mtime));
  }
  SetSubnode(node, "pathname", entry.path);
}

// Subnodes that the result had beyond the new entries stay.
static Value GetDirectoryContents(Call& call) {
  std::string_view directory = call.Text(0);
  ConfigNode* result = call.NodeToFill(1);
  result->SetStringValue("");
  unsigned number = 0;
  // An empty path means the root directory. Entries are numbered from 0 in the order of the
  // listing, so three of them fill the subnodes "0", "1" and "2".
  for (const DirectoryEntry& entry : ListDirectoryEntries(std::string(directory.empty() ? "/" : directory))) {
    DescribeEntry(entry, result->GetSubnodeByPath(std::to_string(number++), IfMissing::Create));
  }
  return {};
}

static Value GetFileInfo(Call& call) {
  std::string path(call.Text(0));
  ConfigNode* result = call.NodeToFill(1);
  struct stat status {};
  // stat() follows links: a link to a directory is described as a directory, and one that leads
  // nowhere does not exist.
  bool exists = !path.empty() && stat(path.c_str(), &status) == 0;
  SetSubnode(result, "exists", exists);
  // Nothing but "exists" is written then. If the script passes a node that it has used before, the
  // other subnodes keep their old values, so "exists" has to be looked at first.
  if (!exists) return {};

  // A slash at the end would make the parent the path itself. "/" alone keeps its slash.
  if (path.size() > 1 && path.ends_with('/')) path.pop_back();
  const size_t slash = path.rfind('/');
  SetSubnode(result, "type", S_ISDIR(status.st_mode) ? "directory" : "file");
  // "/var/log" has its last slash at 4 and gives "/var". "/etc" has it at 0, and the minimum of 1
  // keeps the "/" as parent. "notes.txt" has none and gives an empty parent.
  SetSubnode(result, "parent", slash == path.npos ? "" : path.substr(0, std::max<size_t>(slash, 1)));
  SetSubnode(result, "filename", GetLastPathComponent(path));
  SetSubnode(result, "modification_time", static_cast<int32_t>(status.st_mtime));
  SetSubnode(result, "size", static_cast<uint64_t>(status.st_size));
  return {};
}

static Value PathExists(Call& call) {
  return FileExists(std::string(call.Text(0)));
}

// --- Whole files and directories

static Value DeleteFile(Call& call) {
  DeleteFileRetry(std::string(call.Text(0)));
  return {};
}

// A file that is there already keeps its owner and mode, and a stream such as /dev/stdout gets the bytes.
static Value MoveFile(Call& call) {
  const sstring source = std::string(call.Text(0));
  const sstring target = std::string(call.Text(1));
  std::error_code isMissing;
  // Must come before the copy: with two names for one file, that would write the file onto itself
  // and then delete a name of it. Hard links count as the same file, so both names stay. With the
  // error code as argument a missing target gives false here, not an exception.
  if (std::filesystem::equivalent(source.c_str(), target.c_str(), isMissing)) return {};  // it is there already
  // Only a file that replaces a file is copied, and its source goes after the copy is made. A new
  // target, or a directory on either side, is left to renaming.
  if (FileExists(target) && !IsDirectory(target) && !IsDirectory(source)) {
    CopyFile(source, target);
    DeleteFileRetry(source);
  } else {
    RenameFileRetry(source, target);
  }
  return {};
}

static Value RemoveDirectory(Call& call) {
  DeleteDirectoryTree(std::string(call.Text(0)));
  return {};
}

static Value MakeDirectory(Call& call) {
  CreateDirectoryRecursive(std::string(call.Text(0)),
                           PermissionsOption(call.ctx, "security.database_directory_permissions"));
  return {};
}

static Value ReadFile(Call& call) {
  return ReadFileToString(std::string(call.Text(0)));
}

static Value WriteFile(Call& call) {
  sstring path = std::string(call.Text(0));
  std::string_view text = call.Text(1);
  // Missing parents are made on the way, with the mode for server directories; make_directory uses
  // the option for database directories instead.
  CreateParentDirectories(path, PermissionsOption(call.ctx, "security.server_directory_permissions"));
  WriteStringToFile(text, path);
  return {};
}

// --- Open files

[[noreturn]] static void RaiseUnknownHandle(Call& call) {
  throw PlainError(std::string(call.Name()) + "() got '" + std::string(call.Text(0)) +
                   "', which is no open file and no lock: it was closed, or made by another process");
}

// Gives the place in the table, not just the file, so that Close can move the file out of it.
// Throws for a number that is not in the table.
static std::unique_ptr<ScopedFile>& OpenedFile(Call& call) {
  std::unique_ptr<ScopedFile>* file = Interpreter(call.ctx).files.Find(call.Int(0));
  if (!file) RaiseUnknownHandle(call);
  return *file;
}

static Value Open(Call& call) {
  const std::string path(call.Text(0)), mode(call.Text(1));
  return Interpreter(call.ctx).files.Add(std::make_unique<ScopedFile>(path, mode.c_str()));
}

static Value ReadNextLine(Call& call) {
  return ReadLine(*OpenedFile(call));
}

static Value WriteString(Call& call) {
  std::string_view text = call.Text(1);
  WriteBytes(*OpenedFile(call), text.data(), text.size());
  return {};
}

// True only after a read has met the end.
static Value IsAtEnd(Call& call) {
  return feof(*OpenedFile(call)) != 0;
}

static Value Close(Call& call) {
  // Taken out of the table before its entry is removed, since removing destroys what the entry
  // holds. An unknown number throws here, before anything has changed.
  const std::unique_ptr<ScopedFile> file = std::move(OpenedFile(call));
  Interpreter(call.ctx).files.Remove(call.Int(0));  // also when writing the rest fails: the stream is gone then, too
  file->Close();
  return {};
}

// --- Lock files

static FileLock& Lock(Call& call) {
  std::unique_ptr<FileLock>* lock = Interpreter(call.ctx).locks.Find(call.Int(0));
  if (!lock) RaiseUnknownHandle(call);
  return **lock;
}

// Makes the lock object and its number without locking yet: the script must still call
// acquire_file_lock with that number.
static Value CreateLock(Call& call) {
  return std::to_string(
      Interpreter(call.ctx).locks.Add(std::make_unique<FileLock>(FileLock::LockLater, sstring(call.Text(0)))));
}

static Value AcquireLock(Call& call) {
  Lock(call).Acquire();
  return {};
}

static Value ReleaseLock(Call& call) {
  Lock(call).Release();
  return {};
}

// Takes a path, unlike the two above, so a script can ask about a lock for which it has no number.
static Value CheckLock(Call& call) {
  return FileLock::IsLocked(std::string(call.Text(0)));
}

static const BuiltinFamily filesBuiltins{
    {"get_directory_contents", GetDirectoryContents},
    {"get_file_info", GetFileInfo},
    {"file_exists", PathExists},
    {"delete_file", DeleteFile},
    {"move_file", MoveFile},
    {"delete_directory", RemoveDirectory},
    {"make_directory", MakeDirectory},
    {"read_file", ReadFile},
    {"write_file", WriteFile},
    {"open_file", Open},
    {"read_line_from_file", ReadNextLine},
    {"write_string_to_file", WriteString},
    {"end_of_file", IsAtEnd},
    {"close_file", Close},
    {"create_file_lock", CreateLock},
    {"acquire_file_lock", AcquireLock},
    {"release_file_lock", ReleaseLock},
    {"check_file_lock", CheckLock},
};
