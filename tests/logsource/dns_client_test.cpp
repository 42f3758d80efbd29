/*
 * Feeds hand-made DNS answers to ReadDNSResponse() through a pair of local datagram sockets and
 * checks the host name it reads. Each answer is the question, marked as a response, with records
 * behind it, so references can point back into the question.
 */
#include "logsource/dns_client.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "support/test_context.h"

using namespace std::string_literals;

class DNSClientTest : public testing::Test, protected TestContext {
 protected:
  // What the client reads from these records, which a server appends to the question.
  std::string Read(const std::string& records, char recordCount) {
    std::string answer = question + records;
    // Sets the response bit, and below it the low byte of the number of records.
    answer[2] = '\x81';
    answer[7] = recordCount;
    return ReadMessage(answer);
  }
  std::string ReadMessage(const std::string& answer) {
    int sockets[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_DGRAM, 0, sockets), 0);
    DNSQuery query(sockets[0], false, question);
    EXPECT_EQ(send(sockets[1], answer.data(), answer.size(), 0), static_cast<ssize_t>(answer.size()));
    close(sockets[1]);
    sstring name;
    return ReadDNSResponse(ctx, query, name) ? std::string(name.view()) : "(no answer)";
  }

  // The name of 1.2.3.4; its "in-addr.arpa" begins at byte 20.
  const std::string question = "\x12\x34\1\0\0\1\0\0\0\0\0\0"s +
                               "\1"
                               "4\1"
                               "3\1"
                               "2\1"
                               "1\7in-addr\4arpa\0"s +
                               "\0\x0c\0\1"s;
  const std::string ptr = "\xc0\x0c\0\x0c\0\1\0\0\0\0"s;  // the head of a record; its length and data follow
  const std::string cname = "\xc0\x0c\0\x05\0\1\0\0\0\0"s;
};

TEST_F(DNSClientTest, FindsTheNameInTheRecords) {
  EXPECT_EQ(Read(ptr + "\0\x0b\1a\7example\0"s, 1), "a.example");
  // 0x1c is byte 28: "in-addr" and its length take bytes 20 to 27, so the reference reaches
  // "arpa".
  EXPECT_EQ(Read(ptr + "\0\4\1a\xc0\x1c"s, 1), "a.arpa") << "a name may end with a reference";
  // The CNAME record must be passed over to reach the PTR record.
  EXPECT_EQ(Read(cname + "\0\3\1x\0"s + ptr + "\0\3\1b\0"s, 2), "b");
  EXPECT_EQ(Read(cname + "\0\3\1x\0"s, 1), "");
  EXPECT_EQ(Read("", 0), "");
}

TEST_F(DNSClientTest, SurvivesDamagedAnswers) {
  EXPECT_EQ(Read(ptr + "\0\2\xc0\x2f"s, 1), "") << "a reference to itself";
  EXPECT_EQ(Read(ptr + "\0\x03\1\x1b\0"s, 1), "") << "a control character";
  EXPECT_EQ(Read(ptr + "\xff\xff\x3f"
                       "a"s,
                 1),
            "")
      << "a length beyond the end";

  std::string whole = question + cname + "\0\3\1x\0"s + ptr + "\0\x0b\1a\7example\0"s;
  whole[2] = '\x81';
  whole[7] = 2;
  // The answer must be good before it is damaged, or the loop would prove nothing.
  ASSERT_EQ(ReadMessage(whole), "a.example");
  // Cuts the answer at each byte behind the question and puts other values there; the names do not
  // matter, only that reading comes to an end.
  for (size_t i = question.size(); i < whole.size(); i++) {
    ReadMessage(whole.substr(0, i));
    for (int value : {0, 0x3f, 0x40, 0xc0, 0xff}) {
      std::string damaged = whole;
      damaged[i] = static_cast<char>(value);
      ReadMessage(damaged);
    }
  }
}
