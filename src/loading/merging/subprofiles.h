#pragma once

#include <cstdint>
#include <string>
#include <vector>

class ConfigNode;
class Profile;
class RunContext;

// A merged profile shows the log entries of others, its subprofiles, as one. It keeps a copy of them in a database of
// its own and fetches what is new. Its group "database.meta.subprofiles" names them:
//
//   0 = { profile = "site_a" }                                        of this installation
//   1 = { profile = "site_b" hostname = "10.0.0.2" port = "8988" }    of another server; "https://..." for one with TLS
struct Subprofile {
  std::string profile;
  std::string hostname;  // "" for this installation
  uint16_t port = 0;

  bool IsHere() const { return hostname.empty(); }
  std::string GetName() const;  // "site_b on 10.0.0.2:8988"

  bool operator==(const Subprofile&) const = default;
};

// The subprofiles of a merged profile, checked.
std::vector<Subprofile> GetSubprofiles(const Profile& merged);
// Takes out those of this installation that are no more. Returns their names, with commas in between.
std::string RemoveDeletedSubprofiles(RunContext& ctx, std::vector<Subprofile>& subprofiles);
// From texts such as "site_a", "10.0.0.2:8988/site_b" and "https://logs.example.com/site_c".
Subprofile ParseSubprofile(std::string_view text);
// Raises when one is named twice, or makes no sense.
void CheckSubprofiles(const std::vector<Subprofile>& subprofiles);
// One of this installation. Raises when it does not exist, or is merged itself.
Profile& FindSubprofile(RunContext& ctx, const Subprofile& subprofile);
void SetSubprofiles(ConfigNode* merged, const std::vector<Subprofile>& subprofiles);

// How far the entries of a subprofile have been fetched.
struct SubprofileMark {
  std::string numbering;  // of its rows, see SQLDatabase::ReadRowNumbering
  uint64_t rows = 0;      // its first ones
  std::string lastRow;    // a digest of the last one of these; "" when it is not known
};

// The marks in the database, in the order of the subprofiles. They stand in info.cfg, so that they count together with
// the rows that were fetched. Empty when only a new copy will do: a subprofile was taken away, or nobody knows where
// the entries come from.
std::vector<SubprofileMark> ReadMarks(Profile& merged, const std::vector<Subprofile>& subprofiles);
// The caller writes the database's info.
void SetMarks(Profile& merged, const std::vector<Subprofile>& subprofiles, const std::vector<SubprofileMark>& marks);
