/*
 * Send appends a message to the output and Flush passes on as much as the socket takes; the rest
 * waits for the next Flush. In the other direction Receive appends whatever bytes arrive to the
 * input, and Take cuts a message off its front once it is complete, since pieces on a stream need
 * not match messages. An open file travels beside the bytes as a control message, with room for
 * one file in each direction.
 */
#include "web/message_channel.h"

#include <sys/socket.h>

#include <cerrno>
#include <cstdint>
#include <cstring>

// A message: the length of what follows, then for each text its length and the text. Lengths have 8 bytes.

namespace {

using Length = uint64_t;

// The bytes are in the order of this machine, on which both processes run.
void AppendLength(std::string& bytes, Length length) {
  bytes.append(reinterpret_cast<const char*>(&length), sizeof length);
}

// The text must have at least 8 bytes. They are copied because they may stand at an address that
// is not aligned for a number.
Length ReadLength(std::string_view bytes) {
  Length length;
  memcpy(&length, bytes.data(), sizeof length);
  return length;
}

// Bytes on their way, and room for a file that goes along.
struct Transfer {
  Transfer(char* data, size_t size) : bytes{data, size} {
    header.msg_iov = &bytes;
    header.msg_iovlen = 1;
    header.msg_control = control;
    header.msg_controllen = sizeof control;
  }
  // The header points to the other members of the same object; in a copy it would still point to
  // those of the old one.
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  // -1 for none.
  void SetFile(int file) {
    // With a length of 0 the system sees no control message. The length must be set before
    // CMSG_FIRSTHDR, which returns null when there is no room.
    header.msg_controllen = file < 0 ? 0 : sizeof control;
    if (file < 0) return;
    cmsghdr* place = CMSG_FIRSTHDR(&header);
    place->cmsg_level = SOL_SOCKET;
    place->cmsg_type = SCM_RIGHTS;
    place->cmsg_len = CMSG_LEN(sizeof file);
    memcpy(CMSG_DATA(place), &file, sizeof file);
  }
  int GetFile() const {
    const cmsghdr* place = CMSG_FIRSTHDR(&header);
    int file = -1;
    if (place && place->cmsg_type == SCM_RIGHTS) memcpy(&file, CMSG_DATA(place), sizeof file);
    return file;
  }

  iovec bytes;
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr header = {};
};

}  // namespace

void MessageChannel::Send(const std::vector<std::string_view>& parts, Descriptor file) {
  Length length = 0;
  // For the one text "ready" this is 8 + 5 = 13, and 21 bytes are sent in all.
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
    Transfer rest(output.data() + sent, output.size() - sent);
    rest.SetFile(outputFile.Get());
    const ssize_t n = sendmsg(descriptor.Get(), &rest.header, MSG_NOSIGNAL);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0 && errno != EAGAIN) output.clear();  // the other process has gone, which Receive will tell
    if (n < 0) break;
    sent += static_cast<size_t>(n);
    // The system has given the other process a descriptor of its own along with these bytes. Ours
    // is closed, so the next round does not send the file again.
    outputFile.Close();
  }
  output.erase(0, sent);
  return !output.empty();
}

bool MessageChannel::Receive() {
  char buffer[64 << 10];
  Transfer next(buffer, sizeof buffer);
  const ssize_t n = recvmsg(descriptor.Get(), &next.header, MSG_CMSG_CLOEXEC);
  // Nothing to read yet, or a signal, is no end of the connection; only a real failure or 0 bytes
  // is.
  if (n < 0) return errno == EAGAIN || errno == EINTR;
  if (const int file = next.GetFile(); file >= 0) inputFile = Descriptor(file);
  input.append(buffer, static_cast<size_t>(n));
  return n > 0;
}

std::optional<std::vector<std::string>> MessageChannel::Take() {
  if (input.size() < sizeof(Length)) return std::nullopt;
  const Length length = ReadLength(input);
  // The 8 bytes are subtracted on the left, where they are known to be there; added to a very
  // large length they could overflow.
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
    // One Receive may have brought several messages, so those already here are taken before
    // waiting for more.
    if (auto message = Take()) return message;
    if (!Receive()) return std::nullopt;
  }
}
