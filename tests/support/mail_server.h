#pragma once

#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "logsource/loopback.h"

// The server's end of a connection, with TLS when there is a context for it.
class MailConnection {
 public:
  explicit MailConnection(int descriptor, SSL_CTX* context = nullptr) : descriptor(descriptor) {
    if (!context) return;
    tls.reset(SSL_new(context), SSL_free);
    SSL_set_fd(tls.get(), descriptor);
    isOpen = SSL_accept(tls.get()) == 1;
  }
  ~MailConnection() { Close(); }
  MailConnection(const MailConnection&) = delete;
  MailConnection& operator=(const MailConnection&) = delete;

  bool IsOpen() const { return isOpen; }
  int Descriptor() const { return descriptor; }
  void Close() {
    isOpen = false;
    if (descriptor >= 0) close(std::exchange(descriptor, -1));
  }

  void Write(const std::string& text) {
    const int size = static_cast<int>(text.size());
    if (tls) {
      SSL_write(tls.get(), text.data(), size);
    } else {
      send(descriptor, text.data(), text.size(), MSG_NOSIGNAL);
    }
  }
  // Without its CR LF; "" at the end.
  std::string ReadLine() {
    std::string line;
    for (char c; isOpen && !line.ends_with("\r\n"); line += c) {
      isOpen = (tls ? SSL_read(tls.get(), &c, 1) : static_cast<int>(recv(descriptor, &c, 1, 0))) == 1;
      if (!isOpen) return "";
    }
    return line.substr(0, line.size() - 2);
  }

 private:
  int descriptor;
  bool isOpen = true;
  std::shared_ptr<SSL> tls;
};

// A mail server on a free port of 127.0.0.1. It keeps what it is told; read that after Stop.
class LoopbackMailServer {
 public:
  struct Behaviour {
    std::string login;             // the ways to sign in that it offers, such as "LOGIN PLAIN"
    std::string certificate, key;  // files; none: without TLS
    bool hasTLSFromStart = false;
    std::string refused;    // a recipient that it does not know
    int postponements = 0;  // so many recipients must try again later
    bool hangsUp = false;   // without an answer to QUIT
  };

  explicit LoopbackMailServer(Behaviour behaviour) : behaviour(std::move(behaviour)), thread([this] { Serve(); }) {}
  ~LoopbackMailServer() { Stop(); }

  uint16_t GetPort() const { return listener.port; }
  // Ends when the connection that is being served has ended.
  void Stop() {
    if (!thread.joinable()) return;
    isStopping = true;
    shutdown(listener.descriptor, SHUT_RDWR);
    thread.join();
  }

  std::vector<std::string> commands;
  std::vector<std::string> mails;  // with LF

 private:
  void Serve() {
    std::shared_ptr<SSL_CTX> tls(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    if (!behaviour.certificate.empty()) {
      SSL_CTX_use_certificate_file(tls.get(), behaviour.certificate.c_str(), SSL_FILETYPE_PEM);
      SSL_CTX_use_PrivateKey_file(tls.get(), behaviour.key.c_str(), SSL_FILETYPE_PEM);
    }
    while (!isStopping) {
      const int descriptor = listener.Accept();
      if (descriptor < 0) continue;
      auto socket = std::make_unique<MailConnection>(descriptor, behaviour.hasTLSFromStart ? tls.get() : nullptr);
      bool hasTLS = behaviour.hasTLSFromStart;
      Answer(*socket, "220 mail.test ready");
      while (socket->IsOpen()) {
        const std::string command = socket->ReadLine();
        if (command.empty() && !socket->IsOpen()) break;
        commands.push_back(command);
        if (command == "STARTTLS") {
          // The second line was added by somebody on the way. It must not count as an answer to what follows.
          socket->Write("220 go\r\n250 from a stranger\r\n");
          socket = std::make_unique<MailConnection>(dup(socket->Descriptor()), tls.get());
          hasTLS = true;
        } else if (command == "QUIT" && behaviour.hangsUp) {
          socket->Close();
        } else {
          Answer(*socket, Handle(*socket, command, hasTLS));
        }
      }
    }
  }

  void Answer(MailConnection& socket, const std::string& text) { socket.Write(text + "\r\n"); }

  std::string Handle(MailConnection& socket, const std::string& command, bool hasTLS) {
    const std::string word = command.substr(0, command.find(' '));
    if (word == "EHLO") {
      return std::string("250-mail.test\r\n") + (behaviour.certificate.empty() || hasTLS ? "" : "250-STARTTLS\r\n") +
             (behaviour.login.empty() ? "" : "250-AUTH " + behaviour.login + "\r\n") + "250 8BITMIME";
    }
    if (command == "AUTH LOGIN") {
      Answer(socket, "334 VXNlcm5hbWU6");
      const std::string user = socket.ReadLine();
      Answer(socket, "334 UGFzc3dvcmQ6");
      const std::string password = socket.ReadLine();
      commands.push_back(user + " " + password);
      return CheckPassword(password);
    }
    if (command.starts_with("AUTH PLAIN ")) return CheckPassword(command.substr(11));
    if (command.starts_with("RCPT") && !behaviour.refused.empty() && command.find(behaviour.refused) != command.npos) {
      return "550 5.1.1 nobody has this name";
    }
    if (command.starts_with("RCPT") && behaviour.postponements-- > 0) return "450 4.2.0 greylisted";
    if (command != "DATA") return "250 2.0.0 fine";
    Answer(socket, "354 go on");
    std::string mail;
    for (std::string line; (line = socket.ReadLine()) != "." && socket.IsOpen();) {
      mail += (line.starts_with('.') ? line.substr(1) : line) + "\n";
    }
    mails.push_back(mail);
    return "250 2.0.0 taken";
  }

  static std::string CheckPassword(const std::string& given) {
    return given.find("d3Jvbmc") != given.npos ? "535 5.7.8 not " + given : "235 2.7.0 welcome";  // "wrong..."
  }

  Behaviour behaviour;
  LoopbackSocket listener{SOCK_STREAM};
  std::atomic<bool> isStopping = false;
  std::thread thread;
};

// What Python's mail library reads in a mail, as mail programs do: the value of a Python expression about `mail`. The
// directory, with a "/" at its end, is for files in between.
inline std::string ReadMail(const std::string& directory, const std::string& mail, const std::string& expression) {
  std::ofstream(directory + "mail") << mail;
  std::ofstream(directory + "mail.py")
      << "import email, email.policy, sys\n"
         "mail = email.message_from_binary_file(open(sys.argv[1], 'rb'), policy=email.policy.default)\n"
         "sys.stdout.buffer.write(str(" +
             expression + ").encode())\n";
  const std::string command = "python3 " + directory + "mail.py " + directory + "mail > " + directory + "mail.out 2>&1";
  EXPECT_EQ(std::system(command.c_str()), 0) << expression;
  std::ifstream file(directory + "mail.out");
  return {std::istreambuf_iterator<char>(file), {}};
}
