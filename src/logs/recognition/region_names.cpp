/*
 * Turns a country code and a region code into the name of the region. Two countries are answered
 * from constant tables with numeric codes, the rest by the GeoIP library. A name from the tables
 * is a string literal, so a caller may keep the pointer.
 */
#include "logs/recognition/region_names.h"

#include <GeoIP.h>

#include <algorithm>
#include <string>

namespace {

struct Region {
  std::string_view code;
  const char* name;
};

// The library knows these two countries by their postal codes only.
constexpr Region unitedStates[] = {
    {"01", "Alabama"},        {"02", "Alaska"},         {"04", "Arizona"},
    {"05", "Arkansas"},       {"06", "California"},     {"08", "Colorado"},
    {"09", "Connecticut"},    {"10", "Delaware"},       {"11", "District of Columbia"},
    {"12", "Florida"},        {"13", "Georgia"},        {"15", "Hawaii"},
    {"16", "Idaho"},          {"17", "Illinois"},       {"18", "Indiana"},
    {"19", "Iowa"},           {"20", "Kansas"},         {"21", "Kentucky"},
    {"22", "Louisiana"},      {"23", "Maine"},          {"24", "Maryland"},
    {"25", "Massachusetts"},  {"26", "Michigan"},       {"27", "Minnesota"},
    {"28", "Mississippi"},    {"29", "Missouri"},       {"30", "Montana"},
    {"31", "Nebraska"},       {"32", "Nevada"},         {"33", "New Hampshire"},
    {"34", "New Jersey"},     {"35", "New Mexico"},     {"36", "New York"},
    {"37", "North Carolina"}, {"38", "North Dakota"},   {"39", "Ohio"},
    {"40", "Oklahoma"},       {"41", "Oregon"},         {"42", "Pennsylvania"},
    {"44", "Rhode Island"},   {"45", "South Carolina"}, {"46", "South Dakota"},
    {"47", "Tennessee"},      {"48", "Texas"},          {"49", "Utah"},
    {"50", "Vermont"},        {"51", "Virginia"},       {"53", "Washington"},
    {"54", "West Virginia"},  {"55", "Wisconsin"},      {"56", "Wyoming"},
};
// The numbers have gaps: "06" is not in this table and therefore gives null.
constexpr Region canada[] = {
    {"01", "Alberta"},      {"02", "British Columbia"}, {"03", "Manitoba"},        {"04", "New Brunswick"},
    {"05", "Newfoundland"}, {"07", "Nova Scotia"},      {"08", "Ontario"},         {"09", "Prince Edward Island"},
    {"10", "Quebec"},       {"11", "Saskatchewan"},     {"12", "Yukon Territory"}, {"13", "Northwest Territories"},
    {"14", "Nunavut"},
};

// Compares whole codes, the leading zero included: "1" does not find "01".
const char* Find(const auto& regions, std::string_view code) {
  auto found = std::find_if(std::begin(regions), std::end(regions), [&](const Region& r) { return r.code == code; });
  return found == std::end(regions) ? nullptr : found->name;
}

}  // namespace

// Country codes must be in capitals to reach the tables. A region that a table lacks gives null
// and is not tried with the library, so "US" with the postal code "TX" finds nothing.
const char* FindRegionName(std::string_view countryCode, std::string_view regionCode) {
  if (countryCode == "US") return Find(unitedStates, regionCode);
  if (countryCode == "CA") return Find(canada, regionCode);
  // The library takes zero-terminated strings, which a string_view does not promise, hence the
  // copies.
  return GeoIP_region_name_by_code(std::string(countryCode).c_str(), std::string(regionCode).c_str());
}
