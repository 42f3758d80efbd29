/*
 * Reads a small log with a fake DNS server at hand and checks which addresses give way to names,
 * which stay as they are, and how often the server is asked.
 */
#include "loading/log_run_fixture.h"
#include "net/fake_dns_server.h"

using testing::UnorderedElementsAre;

TEST_F(LogRunTest, PutsHostNamesInThePlaceOfAddresses) {
  FakeDNSServer server([](std::string question, const std::string& address) -> std::vector<std::string> {
    if (address == "10.0.0.1") return {MakeDNSAnswer(question, "a.example")};
    if (address == "10.0.0.2") return {MakeDNSAnswer(question, "\n.example")};
    std::string longLabel(63, 'x');
    if (address == "10.0.0.4")
      return {MakeDNSAnswer(question, longLabel + "." + longLabel + "." + longLabel + ".example.org")};
    // The query goes back as its own answer: bytes 2 and 3 of a DNS header hold flags, and 0x81
    // marks a response that keeps the wish for recursion.
    question[2] = '\x81';
    question[3] = 3;  // there is no such name
    return {question};
  });
  SetUpProfile({{"log.fields.host.type", "host"},
                {"log.fields.host.index", "1"},
                {"log.fields.number.index", "2"},
                {"log.filters.a", "if (host eq 'a.example' and number eq '5') then 'reject'"},
                {"network.look_up_ip_numbers", "true"},
                {"network.look_up_ip_numbers_before_filtering", "true"},
                {"network.dns_timeout", "240"},
                {"network.dns_server", server.Address()},
                {"database.fields.host.type", "string"},
                {"database.fields.number.type", "string"}});
  directory.Write("a.log", "10.0.0.1 1\n10.0.0.2 2\n10.0.0.3 3\nname 4\n10.0.0.1 5\n10.0.0.1 6\n10.0.0.4 7\n");
  EXPECT_THAT(Run(),
              UnorderedElementsAre("a.example 1", "10.0.0.2 2", "10.0.0.3 3", "name 4", "a.example 6", "(mint) 7"));
  EXPECT_EQ(counts.accepted, 6u);
  EXPECT_EQ(counts.rejectedByFilter, 1u);
  server.Stop();
  // Three lines have this address, but one answer serves them.
  EXPECT_EQ(server.questions["10.0.0.1"], 1);
}
