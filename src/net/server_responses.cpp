#include "net/server_responses.h"

#include <string_view>

#include "net/sockets.h"

constexpr size_t codeLength = 3;
constexpr size_t longestAnswer = 1 << 20;  // a server that never ends must not fill the memory

static bool HasCode(std::string_view line) {
  return line.size() >= codeLength && IsAllDigits(line.substr(0, codeLength));
}

// An answer of several lines has a "-" behind the number of the first one, and a blank behind that of the last one.
std::string ReadFTPResponse(PISocket& socket) {
  std::string answer;
  while (answer.size() < longestAnswer) {
    const std::string line = socket.ReadLine();
    if (line.empty() && (socket.timedOut || !socket.IsOpen())) return "";
    const bool isFirst = answer.empty();
    if (!isFirst) answer += ' ';
    answer += line;
    const char mark = line.size() > codeLength ? line[codeLength] : ' ';
    if (isFirst ? mark != '-' : HasCode(line) && mark == ' ') return answer;
  }
  return "";
}
