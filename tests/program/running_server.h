#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "paths.h"

// The program as a web server, on a free port of this machine.
class RunningServer {
 public:
  // `logAnalysisInfo` with a "/" at its end. Returns when the server answers, or has ended.
  explicit RunningServer(const std::string& logAnalysisInfo, const std::vector<std::string>& options = {},
                         std::vector<std::string> command = {KORVANE_INSTALLATION "/korvane", "-laid"});
  ~RunningServer();  // stops it
  RunningServer(const RunningServer&) = delete;
  RunningServer& operator=(const RunningServer&) = delete;

  // Learns the port, which is another one when the server has started again. Returns when it answers, or has ended.
  void WaitForAddress();
  // Sends the signal and waits. The exit status, or 128 + n when signal n ended the process.
  int End(int signal);
  // What it has printed.
  std::string Output() const;
  // The processes that it has started whose arguments hold the text: "subordinate", "page_worker".
  std::vector<pid_t> Processes(const std::string& argument) const;

  uint16_t port = 0;
  pid_t process = 0;

 private:
  std::string outputPath;
};

struct HttpResponse {
  int status = 0;  // 0 when there was none
  std::string head;
  std::string body;

  std::string Header(const std::string& name) const;
};

// One connection.
class HttpConnection {
 public:
  explicit HttpConnection(uint16_t port);
  ~HttpConnection();
  HttpConnection(const HttpConnection&) = delete;
  HttpConnection& operator=(const HttpConnection&) = delete;

  void Send(const std::string& bytes);
  // The next response. One to a HEAD request has no body.
  HttpResponse Receive(bool hasBody = true);
  // Waits for that.
  bool IsClosed();

 private:
  int descriptor;
  std::string received;
};

// Remembers cookies and the key of the forms, as a person's browser does.
class Browser {
 public:
  explicit Browser(uint16_t port) : port(port) {}

  HttpResponse Get(const std::string& target);
  // The fields are written as in an address.
  HttpResponse Post(const std::string& target, const std::string& fields, bool withKey = true);
  // Makes the first administrator of a new installation, "admin" with the password "top-secret".
  HttpResponse SetUp(const std::string& code);
  void SignIn(const std::string& username, const std::string& password);

  std::map<std::string, std::string> cookies;
  std::string key;
  std::string signInKey;
  std::string headers;  // further lines for each request

 private:
  HttpResponse Ask(const std::string& method, const std::string& target, const std::string& body);

  uint16_t port;
};
