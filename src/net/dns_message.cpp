#include "net/dns_message.h"

namespace {

enum RecordType : uint16_t { typeA = 1, typePTR = 12 };
constexpr size_t headerSize = 12;
constexpr size_t longestName = 255;

void AppendNumber(std::string& message, unsigned number) {
  message += static_cast<char>(number >> 8);
  message += static_cast<char>(number);
}

void AppendDNSLabel(std::string& message, std::string_view label) {
  message += static_cast<char>(label.size());
  message += label;
}

// Reads the records of an answer. Every position that comes from the message is checked against its end.
class AnswerReader {
 public:
  explicit AnswerReader(std::string_view message) : message(message) {}

  // The name that the first A or PTR record gives; empty without one.
  std::string ReadHostName() {
    unsigned answers = NumberAt(6);
    size_t at = headerSize;
    ReadName(at);
    at += 4;  // type and class of the question
    std::string owner;
    for (unsigned i = 0; i < answers && at < message.size(); i++) {
      std::string name = ReadName(at);
      if (i == 0) owner = name;
      unsigned type = NumberAt(at);
      size_t data = at + 10;
      if (data > message.size()) return {};
      if (type == typeA) return owner;
      at = data + NumberAt(at + 8);
      if (type == typePTR) return ReadName(data);
    }
    return {};
  }

 private:
  unsigned NumberAt(size_t at) const { return at + 2 > message.size() ? 0 : ReadDNSNumber(message.substr(at)); }

  // Moves behind the name. Names may end with a reference to an earlier place in the message. Empty for one that is
  // damaged or has other than printable characters.
  std::string ReadName(size_t& at) const {
    std::string name;
    size_t place = at;
    bool moved = false;
    while (place < message.size()) {
      auto length = static_cast<unsigned char>(message[place]);
      if (length > 63 && length < 0xC0) return {};
      if (length >= 0xC0) {
        size_t target = NumberAt(place) & 0x3FFF;
        if (!moved) at = place + 2;
        moved = true;
        if (target >= place) return {};  // references lead back, so they come to an end
        place = target;
        continue;
      }
      std::string_view label = message.substr(place + 1, length);
      place += 1 + length;
      if (length == 0) {
        if (!moved) at = place;
        if (!name.empty()) name.pop_back();
        return name;
      }
      for (char c : label) {
        if (c <= ' ' || c > '~') return {};
      }
      name.append(label) += '.';
      if (name.size() > longestName) return {};
    }
    at = message.size();
    return {};
  }

  std::string_view message;
};

}  // namespace

// 10.1.2.3 is asked for as 3.2.1.10.in-addr.arpa.
std::string MakeDNSQuestion(uint16_t id, std::string_view address) {
  std::string message;
  AppendNumber(message, id);
  AppendNumber(message, 0x0100);  // a standard query; the server is to ask others
  AppendNumber(message, 1);       // one question, and no records
  message.append(6, '\0');
  for (int group = 0; group < 4; group++) {
    size_t dot = address.rfind('.');
    std::string_view label = dot == std::string_view::npos ? address : address.substr(dot + 1);
    if (label.empty() || label.size() > 3 || (dot == std::string_view::npos) != (group == 3)) return {};
    AppendDNSLabel(message, label);
    address = address.substr(0, dot == std::string_view::npos ? 0 : dot);
  }
  AppendDNSLabel(message, "in-addr");
  AppendDNSLabel(message, "arpa");
  message += '\0';
  AppendNumber(message, typePTR);
  AppendNumber(message, 1);  // Internet
  return message;
}

bool IsDNSAnswer(std::string_view message, std::string_view question) {
  constexpr char isResponse = '\x80';
  return message.size() >= question.size() && (message[2] & isResponse) &&
         message.substr(0, 2) == question.substr(0, 2) &&
         message.substr(headerSize, question.size() - headerSize) == question.substr(headerSize);
}

bool IsDNSRefusal(std::string_view answer) {
  constexpr int refused = 5;
  return (answer[3] & 0x0f) == refused;
}

std::string ReadDNSHostName(std::string_view answer) {
  return AnswerReader(answer).ReadHostName();
}
