#pragma once

#include <string>
#include <string_view>
#include <vector>

class Profile;
class SQLConnection;
class SQLDatabase;

// The tables that a profile with its log entries on a database server has there: main_table (see server_main_table.h),
// and beside it, for other programs, what the tables here know:
//
//   <field>itemnum          itemnum, <field>             the texts of the items, cut at "sql_field_length" characters
//   <field>subitem          superitem, subitem           see hierarchies.h
//   <field>bottomlevelitem  superitem, bottomlevelitem
//   sessions                                             see session_table.h
//   database_mark                                        see server_mark.h
//
// Each notes up to where it has come. What a killed run left behind that is deleted before the table goes on.

// Brings all of them up to date, and the derived tables here before that. Then the rows of the main table take no room
// here any more. Where the profile names no server now, they are deleted. The caller has the write lock, and has
// written the database's info.
void UpdateServerTables(SQLDatabase& database);
constexpr const char* serverTablesStep = "updating_normalization_tables";  // in which it shows its progress

// Whether they are where the profile says. The other one raises when it does not lead there, by any name of the server.
bool HasServerTables(Profile& profile);
void RequireServerTables(Profile& profile);
// Raises when a server that the profile names has tables of others in the place of these, or takes none.
void CheckServerIsFree(Profile& profile);
// For a profile without a database here: raises when it has its log entries on the server all the same.
void RequireNoLostFolder(Profile& profile);
// Before rows are sent: makes sure that the tables belong to the database. Where the server has none of its rows yet,
// older tables are deleted, also those in another place that the profile named before.
void ClaimServerTables(SQLDatabase& database);
// Gives them to another database of the profile, which is to take the place of this one. The caller writes its info.
void PassServerTables(Profile& profile, Profile& newProfile);
// Deletes those that do.
void DropServerTables(Profile& profile);
