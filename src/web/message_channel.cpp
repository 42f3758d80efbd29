#include "web/message_channel.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdint>
#include <cstring>

// A message: the length of what follows, then for each text its length and the text. Lengths have 8 bytes.

namespace {

using Length = uint64_t;

void AppendLength(std::string& bytes, Length length) {
  bytes.append(reinterpret_cast<const char*>(&length), sizeof length);
}

Length ReadLength(std::string_view bytes) {
  Length length;
  memcpy(&length, bytes.data(), sizeof length);
  return length;
}

}  // namespace

void MessageChannel::Send(const std::vector<std::string_view>& parts, Descriptor file) {
  Length length = 0;
  for (std::string_view part : parts) length += sizeof(Length) + part.size();
  AppendLength(output, length);
  for (std::string_view part : parts) {
    AppendLength(output, part.size());
    output += part;
  }
  outputFile = std::move(file);
  Flush();
}

bool MessageChannel::Flush() {
  size_t sent = 0;
  while (sent < output.size()) {
    iovec bytes = {output.data() + sent, output.size() - sent};
    msghdr message = {};
    message.msg_iov = &bytes;
    message.msg_iovlen = 1;
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    const int file = outputFile.Get();
    if (outputFile.IsOpen()) {
      message.msg_control = control;
      message.msg_controllen = sizeof control;
      cmsghdr* header = CMSG_FIRSTHDR(&message);
      header->cmsg_level = SOL_SOCKET;
      header->cmsg_type = SCM_RIGHTS;
      header->cmsg_len = CMSG_LEN(sizeof(int));
      memcpy(CMSG_DATA(header), &file, sizeof file);
    }
    const ssize_t n = sendmsg(descriptor.Get(), &message, MSG_NOSIGNAL);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0 && errno != EAGAIN) output.clear();  // the other process has gone, which Receive will tell
    if (n < 0) break;
    sent += static_cast<size_t>(n);
    outputFile.Close();
  }
  output.erase(0, sent);
  return !output.empty();
}

bool MessageChannel::Receive() {
  char buffer[64 << 10];
  iovec bytes = {buffer, sizeof buffer};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr message = {};
  message.msg_iov = &bytes;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  const ssize_t n = recvmsg(descriptor.Get(), &message, MSG_CMSG_CLOEXEC);
  if (n < 0) return errno == EAGAIN || errno == EINTR;
  const cmsghdr* header = CMSG_FIRSTHDR(&message);
  if (header && header->cmsg_type == SCM_RIGHTS) {
    int file;
    memcpy(&file, CMSG_DATA(header), sizeof file);
    inputFile = Descriptor(file);
  }
  input.append(buffer, static_cast<size_t>(n));
  return n > 0;
}

std::optional<std::vector<std::string>> MessageChannel::Take() {
  if (input.size() < sizeof(Length)) return std::nullopt;
  const Length length = ReadLength(input);
  if (input.size() - sizeof(Length) < length) return std::nullopt;
  std::string_view rest = std::string_view(input).substr(sizeof(Length), length);
  std::vector<std::string> parts;
  while (!rest.empty()) {
    const Length partLength = ReadLength(rest);
    parts.emplace_back(rest.substr(sizeof(Length), partLength));
    rest.remove_prefix(sizeof(Length) + partLength);
  }
  input.erase(0, sizeof(Length) + length);
  return parts;
}

std::optional<std::vector<std::string>> MessageChannel::Wait() {
  for (;;) {
    if (auto message = Take()) return message;
    if (!Receive()) return std::nullopt;
  }
}

bool MessageChannel::HasInput(std::chrono::milliseconds longest) const {
  pollfd state = {descriptor.Get(), POLLIN, 0};
  return !input.empty() || poll(&state, 1, static_cast<int>(longest.count())) != 0;
}
