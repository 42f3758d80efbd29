/*
 * Checks what is found for an address, its place, organization, provider and network, in small
 * databases that the tests build themselves. The fixture writes a city file and an organization
 * file of the older format into the installation before each test, and one test puts files of the
 * current format beside them. The lookups get the context and, as their last argument, whether to
 * look at all; a value that is not found comes back as a text in parentheses from the language
 * module.
 */
#include "logs/recognition/geoip.h"

#include <gtest/gtest.h>

#include "logs/geoip_file.h"
#include "logs/item_texts.h"
#include "logs/mmdb_file.h"

namespace {

class GeoIPFields : public testing::Test, protected ItemTextsContext {
 protected:
  GeoIPFields() {
    // The numbers in the tree take three bytes in a city file and four in the organization file
    // below, as the GeoIP library expects for these editions.
    GeoIPFile cities(GEOIP_CITY_EDITION_REV1, 3);
    // The older files hold Latin-1, where \xFC is one letter. The lookup has to give UTF-8, so
    // Locations expects \xC3\xBC for it.
    cities.AddCity("198.51.100.1", "DE", "02", "M\xFCnchen");
    cities.AddCity("198.51.100.2", "US", "06", "Oakland");
    cities.AddCity("198.51.100.3", "US", "CA", "Oakland");
    cities.AddCity("198.51.100.4", "FR", "00", "Lyon");
    installation.Write("GeoIPCity.dat", cities.Bytes());
    GeoIPFile organizations(GEOIP_ORG_EDITION, 4);
    organizations.AddName("198.51.100.1", "Example Ltd");
    installation.Write("GeoIPOrg-111.dat", organizations.Bytes());
  }
};

TEST_F(GeoIPFields, Locations) {
  struct Case {
    const char* address;
    const char* region;
    const char* location;
  };
  for (const Case& c : {
           Case{"198.51.100.1", "Bayern", "Germany/Bayern/M\xC3\xBCnchen"},
           Case{"198.51.100.2", "California", "United States/California/Oakland"},
           Case{"198.51.100.3", "CA", "United States/CA/Oakland"},
           Case{"198.51.100.4", "00", "France/Lyon"},
           Case{"192.0.2.1", "(unknown_region)", "(unknown_country)/(unknown_city)"},
           Case{"999.0.2.1", "(unknown_region)", "(unknown_country)/(unknown_city)"},
           Case{"www.example.org", "(not_an_ip)", "(not_an_ip)/(not_an_ip)/(not_an_ip)"},
       }) {
    const GeoLocation& found = LookUpLocation(ctx, c.address, true);
    EXPECT_STREQ(found.region.c_str(), c.region) << c.address;
    EXPECT_STREQ(found.location.c_str(), c.location) << c.address;
  }
}

// Countries have the same names as in the older files, the newest file counts, and visitors may have either kind of
// address.
TEST_F(GeoIPFields, LocationsInCurrentFiles) {
  using F = MmdbFile;
  // The code decides about the name, not the file: RU gives Russian Federation below, although the
  // file says Russia.
  const std::string russia =
      F::Object({{"iso_code", F::Text("RU")}, {"names", F::Object({{"en", F::Text("Russia")}})}});
  const std::string kosovo =
      F::Object({{"iso_code", F::Text("XK")}, {"names", F::Object({{"en", F::Text("Kosovo")}})}});
  MmdbFile file;
  file.Add("198.51.100.1", F::Object({{"country", russia},
                                      {"subdivisions", F::List({F::Named("Moscow Oblast")})},
                                      {"city", F::Named("Khimki")}}));
  file.Add("2001:db8::7", F::Object({{"country", kosovo}}));
  installation.Write("dbip-city-lite-2026-12.mmdb", file.Bytes());
  // The file of the older month is empty and is written last. Choosing by time of writing instead
  // of by name would make the addresses below unknown.
  installation.Write("dbip-city-lite-2026-11.mmdb", MmdbFile().Bytes());

  // An IPv4 address is found as well when it is written as IPv6 or stands in brackets behind a
  // host name. The word cafe has only hexadecimal digits and still is no address.
  for (const auto& [address, location] : std::vector<std::pair<const char*, const char*>>{
           {"198.51.100.1", "Russian Federation/Moscow Oblast/Khimki"},
           {"::ffff:198.51.100.1", "Russian Federation/Moscow Oblast/Khimki"},
           {"mail.example.com[198.51.100.1]", "Russian Federation/Moscow Oblast/Khimki"},
           {"2001:db8::7", "Kosovo/(unknown_city)"},
           {"2001:db8::8", "(unknown_country)/(unknown_city)"},
           {"999.0.2.1", "(unknown_country)/(unknown_city)"},
           {"cafe", "(not_an_ip)/(not_an_ip)/(not_an_ip)"},
       }) {
    EXPECT_STREQ(LookUpLocation(ctx, address, true).location.c_str(), location) << address;
  }
  EXPECT_EQ(GetKnownPlaceFields().size(), 3u);
}

TEST_F(GeoIPFields, NamesAndNetworks) {
  EXPECT_STREQ(LookUpGeoName(ctx, GeoName::Organization, "198.51.100.1", true), "Example Ltd");
  EXPECT_STREQ(LookUpGeoName(ctx, GeoName::Organization, "192.0.2.1", true), "(unknown_organization)");
  // The fixture writes no file for providers, so even a known address gets the text for a missing
  // value.
  EXPECT_STREQ(LookUpGeoName(ctx, GeoName::Isp, "198.51.100.1", true), "(unknown_isp)");
  // The record hangs at the last of the 32 levels of the tree, so the network consists of this one
  // address.
  EXPECT_EQ(LookUpNetworkRange(ctx, "198.51.100.1", true), "198.51.100.1-198.51.100.1");
}

TEST_F(GeoIPFields, NothingIsLookedUpUnlessTheProfileWantsIt) {
  // The address is in the city file, so the unknown values can only come from the last argument.
  EXPECT_STREQ(LookUpLocation(ctx, "198.51.100.1", false).location.c_str(), "(unknown_country)/(unknown_city)");
  EXPECT_EQ(LookUpNetworkRange(ctx, "198.51.100.1", false), "unknown-unknown");
}

}  // namespace
