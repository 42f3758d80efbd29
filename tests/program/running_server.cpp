/*
 * Runs a server program as a child process and talks to it over plain HTTP on the loopback
 * address. The constructor spawns the child with its output going to a file, then waits for the
 * child to write its URL, from which the port is taken. HttpConnection sends raw bytes and cuts
 * replies out of a buffered stream. Browser opens a new connection for each request and carries
 * cookies and hidden form keys from one reply to the next request, so a page must be fetched
 * before a form that needs its key.
 */
#include "program/running_server.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "support/wait_for.h"

namespace fs = std::filesystem;

extern char** environ;

static std::string ReadText(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

// WNOWAIT leaves an ended child unreaped, so End can still collect its status. With WNOHANG,
// waitid also returns 0 while the child runs; only the zeroed si_pid tells the two cases apart.
static bool HasEnded(pid_t process) {
  siginfo_t info = {};
  return waitid(P_PID, process, &info, WEXITED | WNOHANG | WNOWAIT) == 0 && info.si_pid != 0;
}

RunningServer::RunningServer(const std::string& logAnalysisInfo, const std::vector<std::string>& options,
                             std::vector<std::string> words)
    : outputPath(logAnalysisInfo + "server_output") {
  // The directory must end in a slash, since file names are simply appended to it. The caller's
  // first word is the program's path, which posix_spawn does not look up in PATH.
  words.insert(words.end(), {logAnalysisInfo, "-ws", "t", "-wsp", "0"});
  words.insert(words.end(), options.begin(), options.end());
  std::vector<char*> arguments, variables;
  // These pointers lead into the strings of words, which must not change until the spawn.
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  for (char** variable = environ; *variable; variable++) {
    if (strncmp(*variable, "KORVANE_", 8) != 0) variables.push_back(*variable);
  }
  variables.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, 1, outputPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND, 0600);
  posix_spawn_file_actions_adddup2(&files, 1, 2);
  // A URL file left by an earlier run would end the wait at once and give an old port.
  fs::remove(logAnalysisInfo + "IPC/URL");
  posix_spawn(&process, arguments[0], &files, nullptr, arguments.data(), variables.data());
  posix_spawn_file_actions_destroy(&files);

  WaitForAddress();
}

// Also stops waiting when the child ends early; the text is then empty if no file was written, and
// port keeps its value. For a URL ending in ":8123/", atoi starts after the last colon and stops
// at the slash, giving 8123.
void RunningServer::WaitForAddress() {
  const std::string urlFile = outputPath.substr(0, outputPath.rfind('/')) + "/IPC/URL";
  WaitFor([&] { return fs::exists(urlFile) || HasEnded(process); });
  const std::string url = ReadText(urlFile);
  if (!url.empty()) port = static_cast<uint16_t>(atoi(url.c_str() + url.rfind(':') + 1));
}

RunningServer::~RunningServer() {
  if (process) End(SIGTERM);
}

// Blocks until the child is gone. Zeroing process keeps the destructor from signalling again, as
// kill with 0 would hit the caller's own process group. Death by SIGTERM (15) yields 143, as in a
// shell.
int RunningServer::End(int signal) {
  kill(process, signal);
  int status = 0;
  waitpid(std::exchange(process, 0), &status, 0);
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

std::string RunningServer::Output() const {
  return ReadText(outputPath);
}

std::vector<pid_t> RunningServer::Processes(const std::string& argument) const {
  std::vector<pid_t> found;
  const std::string directory = outputPath.substr(0, outputPath.rfind('/'));
  for (const auto& entry : fs::directory_iterator("/proc")) {
    const std::string arguments = ReadText(entry.path().string() + "/cmdline");
    // Arguments in cmdline are separated by NUL, so this matches a whole argument, but not the
    // first, which has no NUL before it. The directory restricts matches to processes that mention
    // this server's files.
    if (arguments.find('\0' + argument + '\0') != arguments.npos && arguments.find(directory) != arguments.npos) {
      found.push_back(atoi(entry.path().filename().c_str()));
    }
  }
  return found;
}

std::string HttpResponse::Header(const std::string& name) const {
  const size_t start = head.find("\r\n" + name + ": ");
  if (start == head.npos) return "";
  // The 4 covers the leading line break and the colon with its space: for "Location" the value
  // starts 12 characters after the match.
  const size_t value = start + name.size() + 4;
  return head.substr(value, head.find("\r\n", value) - value);
}

HttpConnection::HttpConnection(uint16_t port) : descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const timeval patience = {.tv_sec = 300};
  // Makes a silent peer end in a failed recv after 300 seconds instead of a hang.
  setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address);
}

HttpConnection::~HttpConnection() {
  close(descriptor);
}

void HttpConnection::Send(const std::string& bytes) {
  for (size_t sent = 0; sent < bytes.size();) {
    // May accept only part of the bytes, hence the loop. MSG_NOSIGNAL turns a write to a closed
    // peer into an error instead of a fatal SIGPIPE.
    const ssize_t n = send(descriptor, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL);
    if (n <= 0) return;
    sent += static_cast<size_t>(n);
  }
}

// Also when this process was stopped meanwhile.
static ssize_t ReceiveBytes(int descriptor, char* buffer, size_t size) {
  ssize_t n;
  while ((n = recv(descriptor, buffer, size, 0)) < 0 && errno == EINTR) {
  }
  return n;
}

// Bytes beyond this reply stay in received for the next call. Pass false for hasBody when a reply
// announces a length but carries no body, as with HEAD. If the connection ends early, the head
// stays empty or the body is short.
HttpResponse HttpConnection::Receive(bool hasBody) {
  char buffer[65536];
  const auto receive = [&] {
    const ssize_t n = ReceiveBytes(descriptor, buffer, sizeof buffer);
    if (n > 0) received.append(buffer, static_cast<size_t>(n));
    return n > 0;
  };
  HttpResponse response;
  size_t end;
  while ((end = received.find("\r\n\r\n")) == received.npos) {
    if (!receive()) return response;
  }
  response.head = received.substr(0, end + 4);
  received.erase(0, end + 4);
  // The status follows "HTTP/1.1 ", which is 9 characters long.
  response.status = atoi(response.head.c_str() + 9);
  const size_t length = hasBody ? strtoul(response.Header("Content-Length").c_str(), nullptr, 10) : 0;
  while (received.size() < length && receive()) {
  }
  response.body = received.substr(0, length);
  received.erase(0, response.body.size());
  return response;
}

// Discards whatever still arrives until the peer closes or resets; a receive timeout counts as
// still open.
bool HttpConnection::IsClosed() {
  char buffer[4096];
  ssize_t n;
  while ((n = ReceiveBytes(descriptor, buffer, sizeof buffer)) > 0) {
  }
  return n == 0 || errno == ECONNRESET;
}

HttpResponse Browser::Ask(const std::string& method, const std::string& target, const std::string& body) {
  std::string request = method + " " + target + " HTTP/1.1\r\nHost: localhost\r\n" + headers;
  if (!cookies.empty()) request += "Cookie: ";
  for (const auto& [name, value] : cookies) request += name + "=" + value + "; ";
  if (!cookies.empty()) request += "\r\n";
  if (method == "POST") request += "Content-Length: " + std::to_string(body.size()) + "\r\n";
  HttpConnection connection(port);
  connection.Send(request + "\r\n" + body);
  HttpResponse response = connection.Receive();

  const std::string mark = "\r\nSet-Cookie: ";
  for (size_t at = 0; (at = response.head.find(mark, at)) != std::string::npos;) {
    at += mark.size();
    const size_t equals = response.head.find('=', at);
    const size_t end = response.head.find(';', equals);
    // "a=b; Path=/" stores b under a, replacing an earlier value; attributes are ignored.
    cookies[response.head.substr(at, equals - at)] = response.head.substr(equals + 1, end - equals - 1);
  }
  for (const auto& [name, value] : {std::pair("k", &key), std::pair("cgionly_key", &signInKey)}) {
    const std::string field = "name=\"" + std::string(name) + "\" value=\"";
    const size_t start = response.body.find(field) + field.size();
    // When the field is absent, npos plus the size wraps to one less than the size (15 for the 16
    // characters of the "k" field), so the earlier key is kept.
    if (start >= field.size()) *value = response.body.substr(start, response.body.find('"', start) - start);
  }
  return response;
}

HttpResponse Browser::Get(const std::string& target) {
  return Ask("GET", target, "");
}

// Fields are sent as given, so the caller must URL-encode them.
HttpResponse Browser::Post(const std::string& target, const std::string& fields, bool withKey) {
  std::string body = withKey ? "k=" + key + "&" + fields : fields;
  if (fields.find("cgionly_authusername") != fields.npos) body += "&cgionly_key=" + signInKey;
  return Ask("POST", target, body);
}

HttpResponse Browser::SetUp(const std::string& code) {
  return Post("/", "code=" + code + "&username=admin&password1=top-secret&password2=top-secret", false);
}

void Browser::SignIn(const std::string& username, const std::string& password) {
  // Fetches the sign-in key that Post adds; the last Get then picks up the "k" of the page shown
  // after signing in.
  Get("/");
  Post("/", "cgionly_authusername=" + username + "&cgionly_authpassword=" + password, false);
  Get("/");
}
