#pragma once

#include <openssl/ssl.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "foundation/sstring.h"
#include "logsource/loopback.h"
#include "logsource/sockets.h"
#include "support/plain_context.h"

// A mail server on a free port of 127.0.0.1. It keeps what it is told; read that after Stop.
class LoopbackMailServer {
 public:
  struct Behaviour {
    std::string login;             // the ways to sign in that it offers, such as "LOGIN PLAIN"
    std::string certificate, key;  // files; none: without TLS
    bool hasTLSFromStart = false;
    std::string refused;   // a recipient that it does not know
    bool hangsUp = false;  // without an answer to QUIT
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
      auto socket = std::make_unique<PISocket>(descriptor, behaviour.hasTLSFromStart ? tls.get() : nullptr);
      bool hasTLS = behaviour.hasTLSFromStart;
      Answer(*socket, "220 mail.test ready");
      while (socket->IsOpen()) {
        const std::string command = socket->ReadLine(ctx);
        if (command.empty() && !socket->IsOpen()) break;
        commands.push_back(command);
        if (command == "STARTTLS") {
          // The second line was added by somebody on the way. It must not count as an answer to what follows.
          socket->WriteString(ctx, "220 go\r\n250 from a stranger\r\n");
          socket = std::make_unique<PISocket>(dup(socket->Descriptor()), tls.get());
          hasTLS = true;
        } else if (command == "QUIT" && behaviour.hangsUp) {
          socket->Close();
        } else {
          Answer(*socket, Handle(*socket, command, hasTLS));
        }
      }
    }
  }

  void Answer(PISocket& socket, const std::string& text) { socket.WriteString(ctx, text + "\r\n"); }

  std::string Handle(PISocket& socket, const std::string& command, bool hasTLS) {
    const std::string word = command.substr(0, command.find(' '));
    if (word == "EHLO") {
      return std::string("250-mail.test\r\n") + (behaviour.certificate.empty() || hasTLS ? "" : "250-STARTTLS\r\n") +
             (behaviour.login.empty() ? "" : "250-AUTH " + behaviour.login + "\r\n") + "250 8BITMIME";
    }
    if (command == "AUTH LOGIN") {
      Answer(socket, "334 VXNlcm5hbWU6");
      const std::string user = socket.ReadLine(ctx);
      Answer(socket, "334 UGFzc3dvcmQ6");
      const std::string password = socket.ReadLine(ctx);
      commands.push_back(user + " " + password);
      return CheckPassword(password);
    }
    if (command.starts_with("AUTH PLAIN ")) return CheckPassword(command.substr(11));
    if (command.starts_with("RCPT") && !behaviour.refused.empty() && Contains(command, behaviour.refused)) {
      return "550 5.1.1 nobody has this name";
    }
    if (command != "DATA") return "250 2.0.0 fine";
    Answer(socket, "354 go on");
    std::string mail;
    for (std::string line; (line = socket.ReadLine(ctx)) != "." && socket.IsOpen();) {
      mail += (line.starts_with('.') ? line.substr(1) : line) + "\n";
    }
    mails.push_back(mail);
    return "250 2.0.0 taken";
  }

  static std::string CheckPassword(const std::string& given) {
    return Contains(given, "d3Jvbmc") ? "535 5.7.8 not " + given : "235 2.7.0 welcome";  // "wrong..."
  }

  Behaviour behaviour;
  PlainContext ctx;
  LoopbackSocket listener{SOCK_STREAM};
  std::atomic<bool> isStopping = false;
  std::thread thread;
};
