#pragma once

#include <optional>
#include <string>

class Profile;
class SQLConnection;

// A table on a database server with one row, which tells whose the tables beside it are. So a profile knows its own
// when the server gets another name or address, and when its folder here is lost.
struct ServerMark {
  static constexpr const char* table = "database_mark";

  std::string owner;  // only this installation can make it from the name of the profile
  std::string data;   // random for each main_table: the database here notes it, too

  static ServerMark New(const Profile& profile);
  static std::optional<ServerMark> Read(SQLConnection& server);
  void Write(SQLConnection& server) const;
  bool BelongsTo(const Profile& profile) const;
};
