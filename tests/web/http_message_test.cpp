/*
 * Feeds request heads to the parser and compares a one-line result. Read turns a readable head
 * into wire format, parses it, and asks for the body length only if the head was accepted, so the
 * first refusal decides the status.
 */
#include "web/http_message.h"

#include <gtest/gtest.h>

// The status with which a request is refused, or the length of its body.
static std::string Read(std::string head) {
  // Stepping by 2 passes the inserted pair; otherwise the same line feed would be found again
  // without end.
  for (size_t at = 0; (at = head.find('\n', at)) != head.npos; at += 2) head.replace(at, 1, "\r\n");
  HttpRequest request;
  uint64_t length = 0;
  // The added line break is the empty line that ends a head.
  int status = ParseRequestHead(head + "\r\n", request);
  if (status == 0) status = GetBodyLength(request, length);
  return status != 0 ? "refused: " + std::to_string(status)
                     : request.method + " " + request.target + " " + std::to_string(length);
}

TEST(RequestHead, IsRefusedWhenItIsNotSound) {
  // An absolute target is reduced to its path. Host is required once in HTTP/1.1 but may be
  // missing in 1.0. Two equal Content-Length headers pass, two different ones do not, as the end
  // of the body would be ambiguous. The length of twenty nines exceeds 64 bits, whose largest
  // value is about 1.8 * 10^19. An empty Transfer-Encoding must not hide the second one.
  const std::pair<std::string, const char*> cases[] = {
      {"GET /?a=b HTTP/1.1\nHost: x\n", "GET /?a=b 0"},
      {"GET http://x/?a HTTP/1.1\nhost:x\n", "GET /?a 0"},
      {"GET / HTTP/1.0\n", "GET / 0"},
      {"POST / HTTP/1.1\nHost: x\ncontent-length: 12\nContent-Length: 12\n", "POST / 12"},
      {"GET / HTTP/1.1\n", "refused: 400"},
      {"GET / HTTP/1.1\nHost: x\nhost: y\n", "refused: 400"},
      {"GET /\n", "refused: 400"},
      {"GET / HTTP/2.0\nHost: x\n", "refused: 505"},
      {"GET x HTTP/1.1\nHost: x\n", "refused: 400"},
      {"GET /\x01 HTTP/1.1\nHost: x\n", "refused: 400"},
      {"G\"T / HTTP/1.1\nHost: x\n", "refused: 400"},
      {"GET / HTTP/1.1\nHost: x\n folded\n", "refused: 400"},
      {"GET / HTTP/1.1\nHost : x\n", "refused: 400"},
      {"POST / HTTP/1.1\nHost: x\nContent-Length: -1\n", "refused: 400"},
      {"POST / HTTP/1.1\nHost: x\nContent-Length: 99999999999999999999\n", "refused: 400"},
      {"POST / HTTP/1.1\nHost: x\nContent-Length: 1\nContent-Length: 2\n", "refused: 400"},
      {"POST / HTTP/1.1\nHost: x\nTransfer-Encoding: chunked\n", "refused: 501"},
      {"POST / HTTP/1.1\nHost: x\nTransfer-Encoding:\nTransfer-Encoding: chunked\n", "refused: 501"},
      {"GET /" + std::string(8'000, 'x') + " HTTP/1.1\nHost: x\n", "refused: 414"},
  };
  for (const auto& [head, result] : cases) EXPECT_EQ(Read(head), result) << head.substr(0, 100);
}
