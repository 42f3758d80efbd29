#pragma once

#include <string>
#include <vector>

class Profile;
class RunContext;
class SQLConnection;
class SQLDatabase;

// The tables that a profile with its log entries on a database server has there: main_table (see server_main_table.h),
// and beside it, for other programs, what the tables here know:
//
//   <field>itemnum          itemnum, <field>             the texts of the items, cut at "sql_field_length" characters
//   <field>subitem          superitem, subitem           see hierarchies.h
//   <field>bottomlevelitem  superitem, bottomlevelitem
//   sessions                                             see session_table.h
//
// Each notes up to where it has come. What a killed run left behind that is deleted before the table goes on.

// Brings all of them up to date, and the derived tables here before that. Then the rows of the main table take no room
// here any more. Does nothing for own tables. The caller has the write lock, and has written the database's info.
void UpdateServerTables(RunContext& ctx, SQLDatabase& database);
// The steps in which the derived tables here and these show their progress.
std::vector<std::string> GetUpkeepSteps(RunContext& ctx, const Profile& profile);

// Whether they are where the profile says. The other one raises when they are elsewhere.
bool HasServerTables(RunContext& ctx, Profile& profile);
void RequireServerTables(RunContext& ctx, Profile& profile);
// Raises when a server that the profile names has tables of others in the place of these, or takes none.
void CheckServerIsFree(RunContext& ctx, Profile& profile);
// Before they are written: the same, if they do not belong to the profile's database yet. From then on they do.
void ClaimServerTables(RunContext& ctx, Profile& profile, SQLConnection& connection);
// Gives them to another database of the profile, which is to take the place of this one. The caller writes its info.
void PassServerTables(RunContext& ctx, Profile& profile, Profile& newProfile);
// Deletes those that do.
void DropServerTables(RunContext& ctx, Profile& profile);
