#include "net/server_address.h"

#include <gtest/gtest.h>

#include "config/config_node.h"
#include "config/node_access.h"
#include "net/host_names.h"
#include "support/error_of.h"
#include "support/shipped_data.h"
#include "support/test_context.h"

class ServerAddressTest : public testing::Test, protected TestContext {
 protected:
  // How the server, user, password and path of an entry are understood.
  std::string Describe(const std::string& type, const std::string& hostname) {
    ConfigNode* entry = state.volatileNode->GetSubnodeByPath("entry", IfMissing::Create);
    SetNodeString(entry, "type", type);
    SetNodeString(entry, "hostname", hostname);
    SetNodeString(entry, "username", "me");
    SetNodeString(entry, "password", "own");
    SetNodeString(entry, "pathname", "a.log");
    const ServerAddress address = ReadServerAddress(entry);
    return address.GetServerName() + " " + address.username + " " + address.password + " " + address.pathname;
  }
};

TEST_F(ServerAddressTest, KnowsHostsAndAddresses) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"ftp", "example.com", "ftp://example.com me own a.log"},
      {"ftp", "example.com:2121", "ftp://example.com:2121 me own a.log"},
      {"http", "[2001:db8::1]:80", "http://[2001:db8::1] me own /a.log"},
      {"sftp", "2001:db8::1", "sftp://[2001:db8::1] me own a.log"},
      {"ftp", "ftps://example.com", "ftps://example.com me own a.log"},
      {"ftp", "ftp://user@example.com/logs/b.log", "ftp://example.com user own logs/b.log"},
      {"ftp", "ftp://user:p%40ss%2F@example.com/%2Fvar/b%20b.log", "ftp://example.com user p@ss/ /var/b b.log"},
      {"ftp", "ftp://user:p/a@ss@example.com/b.log", "ftp://example.com user p/a@ss b.log"},
      {"ftp", "ftp://user:p:a/ss@example.com/b.log", "ftp://example.com user p:a/ss b.log"},
      {"http", "http://www.example.com:8080/a@b/x.log?y=%20", "http://www.example.com:8080 me own /a@b/x.log?y=%20"},
      {"http", "https://www.example.com", "https://www.example.com me own /a.log"},
      {"http", "müller.例え.example", "http://xn--mller-kva.xn--r8jz45g.example me own /a.log"},
      {"http", "http://MÜLLER.example", "http://xn--mller-kva.example me own /a.log"},
      {"http", "http://bücher-für-größe.example/", "http://xn--bcher-fr-gre-v9a53avcg.example me own /a.log"},
  };
  for (const auto& [type, hostname, expected] : cases) EXPECT_EQ(Describe(type, hostname), expected) << hostname;

  AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  for (const char* hostname :
       {"", "example.com:x", "gopher://me:secret@example.com/", "ftp://me:secret@/a", "ftp://me:secret\r@a/b"}) {
    const std::string error = ErrorOf(ctx, [&] { Describe("ftp", hostname); });
    EXPECT_NE(error.find("is not a valid server"), std::string::npos) << error;
    EXPECT_EQ(error.find("secret"), std::string::npos) << error;
  }
}

TEST_F(ServerAddressTest, KnowsByWhichNamesOthersFindAHost) {
  const std::pair<const char*, const char*> names[] = {
      {"10.0.0.1", "10.0.0.1"}, {"www.example.com.", "www.example.com"}, {"www.example.de.", "www.example.de."}};
  for (const auto& [name, qualified] : names) EXPECT_EQ(QualifyHostName(name), qualified);
  EXPECT_EQ(ResolveHostIfUnqualified("www.example.com"), "www.example.com");
  EXPECT_EQ(ResolveHostIfUnqualified("localhost"), "127.0.0.1");
  EXPECT_EQ(GetShortHostName("www.example.com"), "www");
  EXPECT_EQ(ReverseLookUpWithResolver(ctx, "no address"), "no address");
}

TEST_F(ServerAddressTest, APathMayBeAnAddress) {
  const std::pair<const char*, const char*> cases[] = {
      {"/var/log/a.log", "local - - /var/log/a.log"},
      {"https://me:secret@example.com:81/a.log", "http https://example.com:81 me /a.log"},
      {"sftp://example.com/logs/*.log", "sftp sftp://example.com  logs/*.log"},
      {"odbc://me:secret@shop/weblog", "odbc - - "},
  };
  for (const auto& [path, expected] : cases) {
    ConfigNode* entry = AddSubnode(state.volatileNode, "entry");
    SetNodeString(entry, "type", "local");
    SetNodeString(entry, "pathname", path);
    SplitLogAddress(entry);
    std::string found(OptionText(entry, "type"));
    for (const char* option : {"hostname", "username"}) found.append(" ").append(OptionText(entry, option, "-"));
    EXPECT_EQ(found + " " + GetNodeString(entry, "pathname"), expected);
    state.volatileNode->DeleteSubnode(entry);
  }
}
