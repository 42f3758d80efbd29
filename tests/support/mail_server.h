#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "paths.h"
#include "support/scratch_directory.h"
#include "support/server_process.h"

// The mail server of mail_server.py, which says what it does at which port and with which addresses.
class TestMailServer {
 public:
  // The certificate and its key are files. The server's own directory is for its mails.
  explicit TestMailServer(const std::string& certificate = "", const std::string& key = "")
      : process(directory, MakeCommand(certificate, key), 2525) {}

  static std::string GetPlace(int port = 2525) { return GetOwnAddress() + ":" + std::to_string(port); }

  int CountMails() const {
    int count = 0;
    while (std::filesystem::exists(GetPath(count + 1))) count++;
    return count;
  }
  // What Python's mail library reads in a mail, as mail programs do: the value of a Python expression about `mail`. The
  // first mail has the number 1.
  std::string Read(int number, const std::string& expression) const {
    directory.Write("read.py",
                    "import email, email.policy, sys\n"
                    "mail = email.message_from_binary_file(open(sys.argv[1], 'rb'), policy=email.policy.default)\n"
                    "sys.stdout.buffer.write(str(" +
                        expression + ").encode())\n");
    const std::string command =
        "/usr/bin/python3 " + (directory + "read.py ") + GetPath(number) + " > " + (directory + "read.out 2>&1");
    EXPECT_EQ(std::system(command.c_str()), 0) << expression << directory.Read("read.out");
    return directory.Read("read.out");
  }
  std::string ReadLogins() const { return directory.Read("logins"); }

 private:
  std::vector<std::string> MakeCommand(const std::string& certificate, const std::string& key) const {
    std::vector<std::string> command = {"/usr/bin/python3", KORVANE_SOURCE "/tests/support/mail_server.py",
                                        directory.Path(), GetOwnAddress()};
    if (!certificate.empty()) command.insert(command.end(), {certificate, key});
    return command;
  }
  std::string GetPath(int number) const { return directory + std::to_string(number) + ".eml"; }

  const ScratchDirectory directory;
  const ServerProcess process;
};
