#pragma once

#include <memory>
#include <string>

#include "base/sstring.h"

class ConfigNode;
class OwnedNode;
class Profile;

// The name that a log file has below "processed_filenames" in the database's info: that of /var/log/a.log is
// 2fvar2flog2fa2elog. Files whose names differ only in capital letters are different files.
std::string GetProcessedFileKey(const sstring& pathname);

// What the program notes about the database of a profile: the file main/info.cfg, as a node. Each context has its own
// copy, read when it is first needed.
class DatabaseInfo {
 public:
  explicit DatabaseInfo(const Profile& profile);
  ~DatabaseInfo();
  // The node "database_info". Its subnode "processed_filenames" always exists.
  ConfigNode* GetNode();
  void Write();
  // Another file of the database, beside info.cfg.
  void WriteFile(const char* name, std::string_view text);
  // The entries that the log had begun and not ended, as LogEntries writes them; empty when there were none. Writing
  // the info comes after saving them.
  std::string ReadCollectedEntries();
  void SaveCollectedEntries(std::string_view entries);
  // Forgets everything: for a database that is erased. The file is not touched.
  void Clear();
  // Another process may have written the file: then it is read again when the node is next needed, and what was changed
  // here without writing it is forgotten.
  void Refresh();

  // The file main/config keeps the fields and cross-reference groups that the data was stored with.
  void WriteConfigSnapshot();
  // Puts them in the place of the profile's own, which may have changed since. This is no change that would be saved.
  void LoadConfigSnapshot();
  // The names of the database fields and cross-reference groups that the profile has got, or whose kind or fields have
  // changed, since the data was stored.
  const std::string& GetFieldsOfNextBuild() const { return fieldsOfNextBuild; }
  const std::string& GetGroupsOfNextBuild() const { return groupsOfNextBuild; }
  // Whether the profile has got this field since.
  bool LacksFieldOfProfile(std::string_view name) const;

 private:
  void Read();

  const Profile& profile;
  std::unique_ptr<OwnedNode> node;  // null until it is needed
  std::string fileIdentity;         // of the file that it was read from
  std::string fieldsOfNextBuild, groupsOfNextBuild;
};
