#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/socket.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "support/child_process.h"
#include "support/scratch_directory.h"

// An address of this machine that no other test process uses at the same time, so that all ports are free.
inline std::string GetOwnAddress() {
  const int pid = getpid();
  return "127." + std::to_string((pid >> 16 & 63) + 1) + "." + std::to_string(pid >> 8 & 255) + "." +
         std::to_string(pid & 255);
}

// A real program that serves a test as long as the object lives. Its output goes to a file in the given directory.
class ServerProcess {
 public:
  // Returns when the program answers at the port, if it has one.
  ServerProcess(const ScratchDirectory& directory, const std::vector<std::string>& command, uint16_t port = 0)
      : port(port) {
    const std::string output = directory + std::filesystem::path(command[0]).filename().string() + ".out";
    std::vector<char*> arguments;
    for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    process = StartProcess([&] {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      const int file = open(output.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
      dup2(file, STDOUT_FILENO);
      dup2(file, STDERR_FILENO);
      return execv(arguments[0], arguments.data());
    });
    while (port != 0 && !Answers(port)) {
      if (waitpid(process, nullptr, WNOHANG) == 0) continue;
      process = 0;
      ADD_FAILURE() << command[0] << " did not start; see " << output;
      return;
    }
  }
  ~ServerProcess() {
    if (process == 0) return;
    SignalConnections(SIGKILL);
    kill(process, SIGKILL);
    WaitForProcess(process);
    // Until the last process of a connection is gone, it may keep the port open.
    for (int i = 0; i < 1000 && port != 0 && Answers(port); i++) {
    }
  }
  ServerProcess(const ServerProcess&) = delete;
  ServerProcess& operator=(const ServerProcess&) = delete;

  // To the processes that serve one connection each.
  void SignalConnections(int signal) const { SignalChildren(process, signal); }

 private:
  static void SignalChildren(pid_t parent, int signal) {
    const std::string id = std::to_string(parent);
    std::ifstream children("/proc/" + id + "/task/" + id + "/children");
    for (pid_t child; children >> child;) {
      SignalChildren(child, signal);
      kill(child, signal);
    }
  }

  static bool Answers(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    inet_pton(AF_INET, GetOwnAddress().c_str(), &address.sin_addr);
    Descriptor connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    usleep(10'000);
    return connect(connection.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }

  const uint16_t port;
  pid_t process = 0;
};
