/*
 * Runs DNSClient against small DNS servers on this machine that may answer late, wrongly or not at
 * all, and tests ReadDNSHostName() on hand-made messages without any socket. A test sets the
 * server in the profile first, since the client is made from it, and then LookUp() or the test
 * itself sends questions and gathers answers until each address has a result. The handlers given
 * to FakeDNSServer return the messages to send back for one question, so an empty list means
 * silence.
 */
#include "net/dns_client.h"

#include <gmock/gmock.h>

#include "net/dns_message.h"
#include "net/fake_dns_server.h"
#include "support/server_process.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using namespace std::string_literals;
using testing::HasSubstr;
using testing::Pair;
using testing::UnorderedElementsAre;

static std::string ToAddress(int number) {
  return "10." + std::to_string(number >> 16) + "." + std::to_string(number >> 8 & 255) + "." +
         std::to_string(number & 255);
}
static std::vector<std::string> NameOf(const std::string& question, const std::string& address) {
  return {MakeDNSAnswer(question, "host-" + address + ".example")};
}

class DNSClientTest : public testing::Test, protected TestContext {
 protected:
  DNSClientTest() { SetUpTestProfile(ctx, {{"network.dns_timeout", "8"}}); }
  void Set(const char* option, const std::string& value) { SetNodeString(state.profile, option, value); }

  // The names found for these addresses, of which so many are looked up at a time.
  std::map<std::string, std::string> LookUp(const std::vector<std::string>& addresses, size_t atOnce = SIZE_MAX) {
    DNSClient client(GetCurrentProfile(ctx));
    std::map<std::string, std::string> names;
    size_t asked = 0;
    // Ends when each address has an entry, so the addresses must differ: a duplicate would leave
    // the map too small for ever.
    while (names.size() < addresses.size()) {
      // The difference is the number of questions still open.
      for (; asked < addresses.size() && asked - names.size() < atOnce; asked++) {
        if (!client.SendDNSQuery(addresses[asked])) names[addresses[asked]] = "(not asked)";
      }
      // With no question open there is nothing to wait for, as when none of the addresses could be
      // asked.
      if (names.size() == asked) continue;
      for (const DNSAnswer& answer : client.ReadDNSResponses(ctx, true)) {
        names[answer.address] = answer.isCertain ? answer.hostName.c_str() : "(no answer)";
      }
    }
    return names;
  }
};

TEST_F(DNSClientTest, AsksForThousandsOfNamesAtOnce) {
  std::vector<std::string> held;
  FakeDNSServer server([&](const std::string& question, const std::string& address) -> std::vector<std::string> {
    if (address.ends_with("7") && server.questions[address] == 1) return {};  // lost on the way
    // The others come in bursts, the last one first.
    held.insert(held.begin(), NameOf(question, address)[0]);
    // Fewer than 50 may be left at the end, so the last address and each repeated question send
    // out what is held; otherwise those answers might never be sent.
    bool isLast = address == ToAddress(4999) || server.questions[address] > 1;
    return held.size() == 50 || isLast ? std::exchange(held, {}) : std::vector<std::string>();
  });
  Set("network.dns_server", server.Address());
  std::vector<std::string> addresses;
  for (int i = 0; i < 5000; i++) addresses.push_back(ToAddress(i));
  auto names = LookUp(addresses);
  EXPECT_EQ(names.size(), 5000U);
  for (auto& [address, name] : names) EXPECT_EQ(name, "host-" + address + ".example");
}

TEST_F(DNSClientTest, BelievesOnlyTheServerThatWasAsked) {
  LoopbackSocket stranger(SOCK_DGRAM);
  FakeDNSServer server([&](const std::string& question, const std::string& address) -> std::vector<std::string> {
    std::string wrongNumber = MakeDNSAnswer(question, "forged"), wrongQuestion = wrongNumber;
    // The first byte belongs to the message number; byte 13 is the first character of the name,
    // behind its length.
    wrongNumber[0] ^= 1;
    wrongQuestion[13] ^= 1;
    std::string noAnswer = question, cut = question.substr(0, 5), refusal = question;
    refusal[2] = '\x81';
    refusal[3] = 5;
    // The true answer comes last, so the client must pass over each of the others, even the
    // refusal from the right server, and keep waiting.
    return {wrongNumber, wrongQuestion, noAnswer, cut, refusal, "", NameOf(question, address)[0]};
  });
  Set("network.dns_server", server.Address());
  EXPECT_THAT(LookUp({"10.0.0.1", "0.0.0.0", "10.0.0", "10.0.0.1.2"}),
              UnorderedElementsAre(Pair("10.0.0.1", "host-10.0.0.1.example"), Pair("0.0.0.0", "(not asked)"),
                                   Pair("10.0.0", "(not asked)"), Pair("10.0.0.1.2", "(not asked)")));
}

TEST_F(DNSClientTest, TurnsToTheSecondServer) {
  FakeDNSServer silent([](auto&, auto&) { return std::vector<std::string>(); });
  FakeDNSServer refusing([](std::string question, auto&) {
    question[2] = '\x81';
    question[3] = 5;
    return std::vector<std::string>{question};
  });
  // No server is expected on port 1.
  const std::string nobody = GetOwnAddress() + ":1";
  std::vector<std::string> addresses;
  for (int i = 1; i <= 50; i++) addresses.push_back(ToAddress(i));
  for (const std::string& first : {silent.Address(), refusing.Address(), nobody}) {
    FakeDNSServer second(NameOf);
    const bool isSilent = first == silent.Address();
    // With 240 a repeat would come after 60 s, so there the change of server must come from the
    // refusal or the closed port, not from the clock.
    Set("network.dns_timeout", isSilent ? "8" : "240");  // after a quarter of it a question is asked again
    Set("network.dns_server", first);
    Set("network.secondary_dns_server", second.Address());
    for (auto& [address, name] : LookUp(addresses, 5)) EXPECT_EQ(name, "host-" + address + ".example") << first;
    // Stops the server before its counts are read, so that they no longer change.
    second.Stop();
    for (auto& [address, count] : second.questions) EXPECT_TRUE(count == 1 || isSilent) << address;
  }
}

TEST_F(DNSClientTest, StopsAskingWhenNobodyAnswers) {
  FakeDNSServer silent([](auto&, auto&) { return std::vector<std::string>(); });
  Set("network.dns_server", silent.Address());
  Set("network.dns_timeout", "1");
  testing::internal::CaptureStderr();
  DNSClient client(GetCurrentProfile(ctx));
  for (int i = 1; i <= 5; i++) EXPECT_TRUE(client.SendDNSQuery(ToAddress(i)));
  // Questions without an answer are handed back, too, once they are given up, so the sum reaches
  // 5.
  for (size_t answers = 0; answers < 5;) answers += client.ReadDNSResponses(ctx, true).size();
  EXPECT_FALSE(client.SendDNSQuery("10.0.0.6"));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("MSG_NO_DNS_ANSWERS"));
}

TEST_F(DNSClientTest, AsksByTCP) {
  // Server and client must both be set to TCP.
  FakeDNSServer server(NameOf, SOCK_STREAM);
  Set("network.dns_server", server.Address());
  Set("network.use_tcp_for_dns", "true");
  EXPECT_THAT(LookUp({"10.0.0.1", "10.0.0.2"}), UnorderedElementsAre(Pair("10.0.0.1", "host-10.0.0.1.example"),
                                                                     Pair("10.0.0.2", "host-10.0.0.2.example")));
}

class DNSMessageTest : public testing::Test {
 protected:
  // The name in an answer with these records.
  std::string Read(const std::string& records, char recordCount) {
    std::string answer = question + records;
    // The response bit stays unset: ReadDNSHostName() is expected to find the name without it.
    answer[7] = recordCount;
    return ReadDNSHostName(answer);
  }

  const std::string question = MakeDNSQuestion(17, "1.2.3.4");  // its "in-addr.arpa" begins at byte 20
  const std::string ptr = "\xc0\x0c\0\x0c\0\1\0\0\0\0"s;        // the head of a record; its length and data follow
  const std::string cname = "\xc0\x0c\0\x05\0\1\0\0\0\0"s;
};

TEST_F(DNSMessageTest, FindsTheNameInTheRecords) {
  EXPECT_EQ(Read(ptr + "\0\x0b\1a\7example\0"s, 1), "a.example");
  // The reference 0x1c is byte 28, just behind the eight bytes of "in-addr" and its length.
  EXPECT_EQ(Read(ptr + "\0\4\1a\xc0\x1c"s, 1), "a.arpa") << "a name may end with a reference";
  EXPECT_EQ(Read(cname + "\0\3\1x\0"s + ptr + "\0\3\1b\0"s, 2), "b");
  EXPECT_EQ(Read(cname + "\0\3\1x\0"s, 1), "");
  EXPECT_EQ(Read("", 0), "");
}

TEST_F(DNSMessageTest, SurvivesDamagedAnswers) {
  EXPECT_EQ(Read(ptr + "\0\2\xc0\x2f"s, 1), "") << "a reference to itself";
  EXPECT_EQ(Read(ptr + "\0\x03\1\x1b\0"s, 1), "") << "a control character";
  EXPECT_EQ(Read(ptr + "\xff\xff\x3f" + "a", 1), "") << "a length beyond the end";

  std::string whole = question + cname + "\0\3\1x\0"s + ptr + "\0\x0b\1a\7example\0"s;
  whole[7] = 2;
  ASSERT_EQ(ReadDNSHostName(whole), "a.example");
  for (size_t i = question.size(); i < whole.size(); i++) {
    ReadDNSHostName(whole.substr(0, i));
    // Among the values are 63, the longest length of a label, and 0xc0, the start of a reference.
    for (int value : {0, 0x3f, 0x40, 0xc0, 0xff}) {
      std::string damaged = whole;
      damaged[i] = static_cast<char>(value);
      ReadDNSHostName(damaged);
    }
  }
}
