// Servers that give each other log entries.

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <ctime>

#include "program/program_test.h"
#include "program/running_server.h"

using testing::HasSubstr;

namespace {

constexpr const char* password = "shared_password";
constexpr const char* allRows = "select%20*%20from%20main_table";

std::string MakeProof(const std::string& key, const std::string& target, time_t time) {
  const std::string seconds = std::to_string(time);
  const std::string text = "ksqlquery " + seconds + " " + target;
  unsigned char signature[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), reinterpret_cast<const unsigned char*>(text.data()),
       text.size(), signature, &length);
  std::string proof = seconds + " ";
  for (unsigned i = 0; i < length; i++) {
    char digits[3];
    snprintf(digits, sizeof digits, "%02x", signature[i]);
    proof += digits;
  }
  return proof;
}

class MergedProfilesTest : public ProgramTest {
 protected:
  MergedProfilesTest() {
    Output({"-a", "new_profile", "-name", "web", "-log", KORVANE_SOURCE "/samples/apache_combined.log"});
    Output({"-p", "web", "-a", "build_database"});
    SetPreference("password", password);
  }
};

TEST_F(MergedProfilesTest, OnlyServersThatKnowThePasswordGetEntries) {
  const auto countRows = [&] { return Output({"-p", "web", "-a", "esq", "-sq", "select count(*) from main_table"}); };
  const std::string rowsBefore = countRows();
  RunningServer server(logAnalysisInfo);
  const time_t now = time(nullptr);
  const std::string good = std::string("/ksqlquery?p=web&q=") + allRows;
  const struct {
    std::string target, proof;
    int status;
    const char* answer;
  } cases[] = {
      {good, MakeProof(password, good, now), 200, "HEADER:"},
      {good, "", 403, "password"},
      {good, MakeProof("another", good, now), 403, "password"},
      {good, MakeProof(password, good + "%20", now), 403, "password"},
      {good, MakeProof(password, good, now - 3600), 403, "clocks"},
      {"/ksqlquery?p=web&q=drop%20table%20main_table", "", 400, "Only 'select"},
      {"/ksqlquery?p=web&q=delete%20from%20main_table%20where%20hits>0", "", 400, "Only 'select"},
      {std::string("/ksqlquery?p=../web&q=") + allRows, "", 400, "no such profile"},
      {std::string("/ksqlquery?p=&q=") + allRows, "", 400, "no such profile"},
  };
  for (const auto& [target, proof, status, answer] : cases) {
    HttpConnection connection(server.port);
    const std::string sent = proof.empty() && status == 400 ? MakeProof(password, target, now) : proof;
    connection.Send("GET " + target + " HTTP/1.0\r\n" + (sent.empty() ? "" : "Korvane-Proof: " + sent + "\r\n") +
                    "\r\n");
    const HttpResponse response = connection.Receive();
    EXPECT_EQ(response.status, status) << target;
    EXPECT_THAT(response.body, HasSubstr(answer)) << target;
  }
  EXPECT_EQ(countRows(), rowsBefore);
}

}  // namespace
