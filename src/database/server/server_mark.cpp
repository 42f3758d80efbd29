/*
 * Makes, reads and writes the mark that ties the tables on a server to a profile. The owner part
 * is a signature over the profile's name, so it can be made again and compared at any time, while
 * the data part is random and has to be stored to be recognized.
 */
#include "database/server/server_mark.h"

#include "base/digests.h"
#include "base/hexadecimal.h"
#include "config/encrypted_values.h"
#include "config/profile.h"
#include "net/sql/create_table.h"
#include "net/sql/sql_connection.h"

static std::string GetOwner(const Profile& profile) {
  return SignText("tables of profile " + std::string(profile.GetName()));
}

ServerMark ServerMark::New(const Profile& profile) {
  return {.owner = GetOwner(profile), .data = ToHexadecimal(MakeRandomBytes(16))};
}

std::optional<ServerMark> ServerMark::Read(SQLConnection& server) {
  if (!server.TableExists(table)) return std::nullopt;
  auto result = server.Query("select owner_mark, data_mark from " + server.GetTableName(table));
  if (!result->FetchNextRow()) return std::nullopt;
  ServerMark mark{.owner = std::string(result->GetText(0)), .data = std::string(result->GetText(1))};
  // The first row is the mark. Its texts are copied before the fetching goes on to the end of the
  // answer.
  while (result->FetchNextRow()) {
  }
  return mark;
}

void ServerMark::Write(SQLConnection& server) const {
  constexpr int longestText = 100;
  if (!server.TableExists(table))
    CreateTable(server, table,
                {{"owner_mark", SQLColumn::Text, longestText}, {"data_mark", SQLColumn::Text, longestText}}, false);
  // Delete and insert belong together: if the insert fails, the old mark is not lost.
  server.BeginTransaction();
  server.Run("delete from " + server.GetTableName(table));
  const SQLServerType type = server.GetServer().type;
  server.Run("insert into " + server.GetTableName(table) + " values (" + QuoteText(type, owner) + ", " +
             QuoteText(type, data) + ")");
  server.Commit();
}

bool ServerMark::BelongsTo(const Profile& profile) const {
  // A profile with another name gives another signature, so the mark no longer fits after a
  // renaming.
  return owner == GetOwner(profile);
}
