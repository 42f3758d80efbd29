#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The messages of the domain name system that it takes to find the name of an IPv4 address.

// The question for a dotted address; empty when the text is none.
std::string MakeDNSQuestion(uint16_t id, std::string_view address);

// The number in the first two of these bytes, as messages write it. A message itself begins with its own number.
inline uint16_t ReadDNSNumber(std::string_view bytes) {
  return static_cast<uint16_t>(static_cast<unsigned char>(bytes[0]) << 8 | static_cast<unsigned char>(bytes[1]));
}

// Whether a message answers this question: it must repeat its number and its text. Others were not sent by the server
// that was asked.
bool IsDNSAnswer(std::string_view message, std::string_view question);
// Whether the server only says that it does not answer: many are that short when they have too much to do.
bool IsDNSRefusal(std::string_view answer);
// The name in an answer, whatever state it is in; empty when it has none.
std::string ReadDNSHostName(std::string_view answer);
