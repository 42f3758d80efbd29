/*
 * Reads, checks and stores the list of subprofiles of a merged profile, and the marks that tell
 * how far each has been fetched. A list comes from the config through GetSubprofiles, which checks
 * it, or text by text from ParseSubprofile, which leaves names and duplicates to CheckSubprofiles.
 * ReadMarks and SetMarks tie marks to subprofiles by GetName and not by position, so the list may
 * change its order in between. When RemoveDeletedSubprofiles has taken out one that had a mark,
 * ReadMarks returns nothing.
 */
#include "loading/merging/subprofiles.h"

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "database/database.h"
#include "net/server_address.h"

namespace {

constexpr const char* subprofilesPath = "database.meta.subprofiles";
constexpr const char* marksName = "subprofiles";  // in info.cfg
// Stays part of the hostname, which is the only place where a Subprofile says that its server uses
// TLS.
constexpr std::string_view tlsScheme = "https://";
constexpr uint16_t usualPort = 8988;
constexpr uint16_t usualTlsPort = 443;

}  // namespace

std::string Subprofile::GetName() const {
  // Also the key of the marks in info.cfg: after a change of this format, or of a port, ReadMarks
  // does not find the old name and returns nothing.
  return IsHere() ? profile : profile + " on " + hostname + ":" + std::to_string(port);
}

std::vector<Subprofile> GetSubprofiles(const Profile& merged) {
  std::vector<Subprofile> subprofiles;
  if (ConfigNode* group = merged.GetNode()->GetSubnodeByPath(subprofilesPath)) {
    for (ConfigNode* node : group->Subnodes()) {
      const std::string hostname(OptionText(node, "hostname"));
      const int port = OptionInt(node, "port", hostname.starts_with(tlsScheme) ? usualTlsPort : usualPort);
      // Port 0 for this installation, whatever the node says, as in ParseSubprofile. Otherwise
      // operator== could take one profile for two.
      subprofiles.push_back({std::string(OptionText(node, "profile")), hostname,
                             hostname.empty() ? uint16_t{0} : static_cast<uint16_t>(port)});
    }
  }
  CheckSubprofiles(subprofiles);
  return subprofiles;
}

std::string RemoveDeletedSubprofiles(RunContext& ctx, std::vector<Subprofile>& subprofiles) {
  std::string deleted;
  std::erase_if(subprofiles, [&](const Subprofile& subprofile) {
    // Only local ones can be looked up, so those on servers stay. The list may be empty
    // afterwards: nothing checks it here.
    const bool isDeleted = subprofile.IsHere() && !ctx.processState.profiles->FindSubnode(subprofile.profile);
    if (isDeleted) deleted += (deleted.empty() ? "" : ", ") + subprofile.profile;
    return isDeleted;
  });
  return deleted;
}

Subprofile ParseSubprofile(std::string_view text) {
  const size_t divider = text.rfind('/');
  if (divider == text.npos) return {.profile = std::string(text)};
  const bool hasTls = text.starts_with(tlsScheme);
  std::string_view server = text.substr(0, divider);
  if (hasTls) server.remove_prefix(std::min(tlsScheme.size(), server.size()));
  const std::optional<HostAndPort> address = ParseHostAndPort(server);
  if (!address || address->host.empty()) throw Error("$lang_messages.ERROR_SUBPROFILE_ADDRESS", {text});
  const uint16_t port = address->port != 0 ? address->port : hasTls ? usualTlsPort : usualPort;
  return {std::string(text.substr(divider + 1)), (hasTls ? std::string(tlsScheme) : "") + address->host, port};
}

void CheckSubprofiles(const std::vector<Subprofile>& subprofiles) {
  if (subprofiles.empty()) throw Error("$lang_messages.ERROR_NO_SUBPROFILES");
  for (auto subprofile = subprofiles.begin(); subprofile != subprofiles.end(); ++subprofile) {
    if (!IsProfileName(subprofile->profile)) throw Error("$lang_messages.ERROR_SUBPROFILE_NAME", {subprofile->profile});
    // Searches only those before this one, so the iterator itself comes back when there is no
    // duplicate. Profile, hostname and port must all be equal for one.
    if (std::find(subprofiles.begin(), subprofile, *subprofile) != subprofile)
      throw Error("$lang_messages.ERROR_SUBPROFILE_TWICE", {subprofile->GetName()});
  }
}

Profile& FindSubprofile(RunContext& ctx, const Subprofile& subprofile) {
  // Goes by the name alone, so the subprofile must be one for which IsHere() is true.
  ConfigNode* node = ctx.processState.profiles->FindSubnode(subprofile.profile);
  if (!node) throw Error("$lang_messages.ERROR_NO_PROFILE_FITS", {subprofile.profile});
  Profile& profile = GetProfile(node);
  if (profile.IsMerged()) throw Error("$lang_messages.ERROR_SUBPROFILE_IS_MERGED", {subprofile.profile});
  return profile;
}

void SetSubprofiles(ConfigNode* merged, const std::vector<Subprofile>& subprofiles) {
  int number = 0;
  for (const Subprofile& subprofile : subprofiles) {
    const std::string path = std::string(subprofilesPath) + "." + std::to_string(number++) + ".";
    SetNodeString(merged, path + "profile", subprofile.profile);
    if (subprofile.IsHere()) continue;
    SetNodeString(merged, path + "hostname", subprofile.hostname);
    SetNodeInt(merged, path + "port", subprofile.port);
  }
}

std::vector<SubprofileMark> ReadMarks(Profile& merged, const std::vector<Subprofile>& subprofiles) {
  std::vector<SubprofileMark> marks(subprofiles.size());
  ConfigNode* group = merged.GetDatabaseInfo().GetNode()->FindSubnode(marksName);
  if (!group && SQLDatabase::ReadExtent(merged).numRows > 0) return {};  // somebody has imported it
  if (!group) return marks;
  for (ConfigNode* node : group->Subnodes()) {
    const auto found = std::ranges::find(subprofiles, OptionText(node, "name"), &Subprofile::GetName);
    if (found == subprofiles.end()) return {};
    // The mark goes to where its subprofile stands now. Subprofiles without a stored mark keep the
    // default one with 0 rows.
    marks[static_cast<size_t>(found - subprofiles.begin())] = {std::string(OptionText(node, "numbering")),
                                                               node->FindSubnode("rows")->GetUint64Value(),
                                                               std::string(OptionText(node, "last_row"))};
  }
  return marks;
}

void SetMarks(Profile& merged, const std::vector<Subprofile>& subprofiles, const std::vector<SubprofileMark>& marks) {
  ConfigNode* info = merged.GetDatabaseInfo().GetNode();
  // The old group goes as a whole. A mark left over from a subprofile that is gone would make
  // ReadMarks return nothing.
  if (ConfigNode* old = info->FindSubnode(marksName)) info->DeleteSubnode(old);
  for (size_t i = 0; i < marks.size(); i++) {
    // ReadMarks gives 0 rows to a subprofile without a mark anyway. The numbers in the group may
    // have gaps, as only the names count.
    if (marks[i].rows == 0) continue;
    const std::string path = std::string(marksName) + "." + std::to_string(i) + ".";
    SetNodeString(info, path + "name", subprofiles[i].GetName());
    SetNodeString(info, path + "numbering", marks[i].numbering);
    SetNodeInt(info, path + "rows", static_cast<int64_t>(marks[i].rows));
    SetNodeString(info, path + "last_row", marks[i].lastRow);
  }
}
