/*
 * A session is a file named after a random id, and the browser holds that id in a cookie.
 * StartLoginSession writes the file and sets its modification time to the moment the session ends;
 * FindSessionUser compares that time with the clock, checks that the password is still the same
 * and moves the time on; EndLoginSession removes file and cookie. All three take the id from the
 * request in the web state, through GetSessionId.
 */
#include "web/login_sessions.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <string>

#include "base/digests.h"
#include "base/directories.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/hexadecimal.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/emergency_space.h"
#include "config/encrypted_values.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/rights.h"
#include "web/cookies.h"
#include "web/outside_passwords.h"
#include "web/sign_in_guard.h"
#include "web/users.h"
#include "web/web_state.h"

namespace {

constexpr int64_t month = 30 * 86'400;
constexpr int64_t never = 10 * 365 * 86'400;  // a session without an end
// The end of a session is moved only when at least this many seconds have passed since it was last
// set, so not each request touches the file.
constexpr int64_t renewalInterval = 60;
// Counted in hexadecimal digits, two for each random byte.
constexpr size_t idLength = 32;

std::string GetDirectory() {
  return GetLogAnalysisInfoDirectory() + "auth_sessions/";
}

// The id comes from outside and becomes the name of a file.
std::string GetSessionId(const PageRequest& request) {
  // Nothing but 32 lower-case hexadecimal digits passes, so the id can hold no slash or dot that
  // would lead out of the directory. All else counts as no session.
  const std::string_view id = GetSessionCookie(request);
  return id.size() == idLength && id.find_first_not_of("0123456789abcdef") == id.npos ? std::string(id) : "";
}

std::string GetPath(const std::string& id) {
  return GetDirectory() + id + ".cfg";
}

int64_t ChooseLifetime(RunContext& ctx, bool isLasting) {
  if (isLasting) return month;
  // A preference of 0 means that sessions do not run out; without the preference they last an
  // hour.
  const int64_t seconds = GetOptionInt(ctx, "security.server_session_timeout", 3600);
  return seconds == 0 ? never : seconds;
}

void SetEnd(const std::string& path, int64_t end) {
  // The first entry is the access time, which stays as it is; the second is the modification time.
  const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, {.tv_sec = end}};
  utimensat(AT_FDCWD, path.c_str(), times, 0);
}

void DeleteSession(RunContext& ctx) {
  const std::string id = GetSessionId(*ctx.State<WebState>().request);
  if (!id.empty()) unlink(GetPath(id).c_str());
}

// What the password must still be.
std::string GetCredential(ConfigNode* user) {
  return SignText("session " + GetPasswordHash(user));
}

bool IsStillGood(RunContext& ctx, ConfigNode* session, ConfigNode* user, bool isRenewal) {
  if (!user || OptionText(session, "credential") != GetCredential(user)) return false;
  const std::string_view password = OptionText(session, "password");
  // With an outside program the file must hold a password, without one it must not. A session
  // begun under the other setting fails either way.
  if (password.empty() == HasOutsidePasswords(ctx)) return false;  // the other way to check passwords was chosen since
  // The outside program runs only for a renewal, not for each request. It may have withdrawn the
  // right since the last time.
  return !isRenewal || password.empty() ||
         CheckOutsidePassword(ctx, OptionText(session, "username"), DecryptText(password));
}

}  // namespace

void StartLoginSession(RunContext& ctx, ConfigNode* user, std::string_view password, bool isLasting) {
  if (!ctx.State<WebState>().request) return;
  DeleteSession(ctx);
  const std::string id = ToHexadecimal(MakeRandomBytes(idLength / 2));
  const int64_t lifetime = ChooseLifetime(ctx, isLasting);
  const OwnedNode session(NewStringNode(ctx, ""));
  session->SetName(id);
  SetNodeString(session.get(), "username", OptionText(user, "username"));
  SetNodeString(session.get(), "credential", GetCredential(user));
  SetNodeInt(session.get(), "lifetime", lifetime);
  if (HasOutsidePasswords(ctx)) SetNodeString(session.get(), "password", EncryptText(password));

  CreateDirectoryPath(GetDirectory(), true, 0700);
  WriteInEmergency([&] {
    FileReplacement file(GetPath(id), 0600);
    file.Write(ToConfigText(session.get()));
    file.Finish();
  });
  // This has to follow the writing, which sets the time of the file to now: the session would be
  // over a second later.
  SetEnd(GetPath(id), time(nullptr) + lifetime);
  const int port = ctx.State<WebState>().request->port;
  SetCookie(ctx, GetAuthSessionCookieName(port), id, isLasting ? lifetime : 0);
  SetCookie(ctx, GetBrowserMarkCookieName(port), MakeBrowserMark(OptionText(user, "username")), signInMemory);
  ctx.State<WebState>().answer.session = id;
}

ConfigNode* FindSessionUser(RunContext& ctx, bool isUse) {
  const std::string id = GetSessionId(*ctx.State<WebState>().request);
  const std::string path = GetPath(id);
  struct stat info;
  // Without an id the path would be that of a file called ".cfg", so it is not looked up.
  if (id.empty() || stat(path.c_str(), &info) != 0) return nullptr;

  const int64_t now = time(nullptr);
  const OwnedNode session(NewStringNode(ctx, ""));
  ParseConfigText(session.get(), ReadFileIfExists(path).value_or(""), path, CfgKind::AnyName);
  // The end that a renewal would give. What it exceeds the present end by is the time since the
  // last renewal: with a lifetime of 3600 set at 1000 the file says 4600; a request at 1030 gives
  // 4630 and changes nothing, one at 1060 gives 4660 and renews.
  const int64_t end = now + OptionInt(session.get(), "lifetime", 0);
  const bool isRenewal = isUse && end - info.st_mtime >= renewalInterval;
  const std::string_view username = OptionText(session.get(), "username");
  // The time is tested first, so no outside program is asked about a session that has run out. A
  // session that fails either test loses its file and cannot come back.
  if (info.st_mtime < now || !IsStillGood(ctx, session.get(), FindUser(ctx, username), isRenewal)) {
    unlink(path.c_str());
    return nullptr;
  }
  if (isRenewal) SetEnd(path, end);
  return FindUser(ctx, username);  // an outside program may have changed what he may do
}

void EndLoginSession(RunContext& ctx) {
  DeleteSession(ctx);
  WebState& web = ctx.State<WebState>();
  SetCookie(ctx, GetAuthSessionCookieName(web.request->port), "", -1);
  web.answer.headers += "Clear-Site-Data: \"cache\"\r\n";  // browsers show pages once more with "Back" otherwise
}
