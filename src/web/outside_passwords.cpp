/*
 * AskProgram runs the configured command and turns its exit status and printed lines into an
 * OutsideAnswer. CheckOutsidePassword passes an accepted one on to the list of users, so each
 * successful check also renews the rights noted there.
 */
#include "web/outside_passwords.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "base/files.h"
#include "base/processes.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "web/users.h"

namespace {

struct OutsideAnswer {
  bool isAccepted = false;
  bool isAdministrator = false;
  std::vector<std::string> profiles;
};

// Only an answer that is complete and good gives any right.
OutsideAnswer AskProgram(RunContext& ctx, std::string_view username, std::string_view password) {
  // It may read both as lines, and print the name.
  if (HasControlCharacter(username) || HasControlCharacter(password)) return {};
  const std::string command = GetOption(ctx, "security.authentication_command_line", "");
  // Counts as refused until the command has reported a status.
  int status = -1;
  std::string text;
  if (command.ends_with(" -")) {
    const Descriptor input = MakeFileInMemory(std::string(username) + "\n" + std::string(password) + "\n");
    text = ReadShellCommand(command, {}, status, input.Get());
  } else {
    // The shell gets both as arguments and not as part of the command text, so quotes or
    // semicolons in them have no meaning to it.
    text = ReadShellCommand(command + " \"$@\"", {std::string(username), std::string(password)}, status);
  }

  OutsideAnswer answer{.isAccepted = status == 0};
  // Either character ends a line, so "a\r\nb" gives "a", an empty line and "b"; empty lines are
  // skipped. The last line needs no end. A line equal to everyProfile is not taken as a profile.
  for (size_t start = 0; start < text.size();) {
    const size_t lineEnd = std::min(text.find_first_of("\r\n", start), text.size());
    const std::string line = text.substr(start, lineEnd - start);
    start = lineEnd + 1;
    if (line == "*FAILED*") return {};
    if (line == "*ADMIN*") {
      answer.isAdministrator = true;
    } else if (!line.empty() && line != everyProfile) {
      answer.profiles.push_back(line);
    }
  }
  // With a status other than 0 the profiles and "*ADMIN*" read so far are dropped as well.
  return answer.isAccepted ? answer : OutsideAnswer();
}

}  // namespace

bool HasOutsidePasswords(RunContext& ctx) {
  return *GetOption(ctx, "security.authentication_command_line", "") != '\0';
}

bool CheckOutsidePassword(RunContext& ctx, std::string_view username, std::string_view password) {
  const OutsideAnswer answer = AskProgram(ctx, username, password);
  if (!answer.isAccepted) return false;
  NoteOutsideUser(ctx, {std::string(username), answer.isAdministrator ? "role_1" : "role_2", answer.profiles, ""});
  return true;
}
