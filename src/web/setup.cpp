/*
 * Lets the first administrator be made with a code that lies in a file. GetSetupCode reads or
 * creates it, and SetUp compares it with what was typed, saves the user, marks the installation as
 * set up and deletes the file. IsSetUp asks only whether that mark exists, not for its value.
 */
#include "web/setup.h"

#include <fcntl.h>
#include <openssl/crypto.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/digests.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "web/login_sessions.h"
#include "web/users.h"

namespace {

// Counted without the hyphens: with them a code has 14 characters, as in "ABCD-EFGH-JKLM".
constexpr size_t codeLength = 12;

std::string GetCodePath() {
  return GetLogAnalysisInfoDirectory() + "SetupCode";
}

// Letters and digits that nobody takes for one another. 256 is a multiple of their number, so that each is as likely.
std::string MakeCode() {
  constexpr std::string_view characters = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
  static_assert(256 % characters.size() == 0);
  std::string code;
  for (const char byte : MakeRandomBytes(codeLength)) {
    // True at lengths 4 and 9, so a hyphen comes before the fifth and the ninth character, and
    // none at the end.
    if (code.size() % 5 == 4) code += '-';
    code += characters[static_cast<unsigned char>(byte) % characters.size()];
  }
  return code;
}

// As it was made, however it was typed.
std::string Normalize(std::string_view code) {
  std::string normal;
  for (const char c : code) {
    // Drops hyphens and blanks: "abcd efgh jklm" and "ABCD-EFGH-JKLM" both become "ABCDEFGHJKLM".
    if (isalnum(static_cast<unsigned char>(c))) normal += static_cast<char>(toupper(static_cast<unsigned char>(c)));
  }
  return normal;
}

bool IsCode(std::string_view given) {
  const std::string code = Normalize(GetSetupCode());
  const std::string typed = Normalize(given);
  // The sizes are compared first because CRYPTO_memcmp reads the same number of bytes from both.
  // Its time does not tell how many characters were right.
  return typed.size() == code.size() && CRYPTO_memcmp(typed.data(), code.data(), code.size()) == 0;
}

}  // namespace

bool IsSetUp(RunContext& ctx) {
  return ctx.processState.root->HasSubnode("system.setup_done");
}

std::string GetSetupCode() {
  const std::string path = GetCodePath();
  // An empty or cut-off file, of 12 bytes or fewer, does not count as a code and is replaced by a
  // new one.
  if (auto code = ReadFileIfExists(path); code && code->size() > codeLength)
    return std::string(TrimTrailingWhitespace(*code));
  FileReplacement file(path, 0600);
  const std::string code = MakeCode();
  file.Write(code + "\n");
  file.Finish();
  return code;
}

std::string SetUp(RunContext& ctx, std::string_view code, std::string_view username, std::string_view password) {
  const FileLock lock(GetLockPath("set_up"));
  // Read again under the lock: another process may have finished the setup since this one loaded
  // the group, and the test below has to see that.
  ConfigNode* system = ReadGroupAgain(ctx, "system");
  if (IsSetUp(ctx)) throw Error("$lang_messages.ERROR_ALREADY_SET_UP");
  if (!IsCode(code)) return GetMessageText(ctx, "$lang_messages.SETUP_WRONG_CODE");
  const std::string problem = SaveUser(ctx, "", {std::string(username), "role_1", {}, std::string(password)});
  // Nothing is marked yet, so the code stays valid and the person can try again with another name
  // or password.
  if (!problem.empty()) return problem;

  // In this order: an installation that stops in between can be set up again.
  SetNodeBool(system, "setup_done", true);
  system->SaveToFile();
  unlink(GetCodePath().c_str());
  StartLoginSession(ctx, FindUser(ctx, username), password, false);
  return "";
}
