#include "logs/recognition/geoip.h"

#include <GeoIP.h>
#include <GeoIPCity.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <utility>

#include "base/errors.h"
#include "base/ip_address.h"
#include "config/installation.h"
#include "logs/recognition/item_descriptions.h"
#include "logs/recognition/recognition_state.h"
#include "logs/recognition/region_names.h"

namespace {

struct DatabaseFiles {
  const char* first;
  const char* second;  // looked for when there is no first one
};
constexpr DatabaseFiles cityFiles = {"GeoIPCity-532.dat", "GeoIPCity.dat"};
constexpr DatabaseFiles nameFiles[] = {
    // in the order of GeoName
    {"GeoIPDomain-173.dat", "GeoIPDomain.dat"},
    {"GeoIPISP-121.dat", "GeoIPISP.dat"},
    {"GeoIPOrg-111.dat", "GeoIPOrg.dat"},
};

// Null when the database is not there.
GeoIP* Open(GeoIPDatabase& database, const DatabaseFiles& files) {
  if (database.unavailable) return nullptr;
  if (database.handle) return database.handle.get();

  for (const char* name : {files.first, files.second}) {
    sstring path = GetLogAnalysisInfoDirectory() + name;
    if (access(path.c_str(), F_OK) != 0) continue;
    database.handle.reset(GeoIP_open(path.c_str(), GEOIP_MEMORY_CACHE));
    if (!database.handle) throw Error("$lang_messages.ERROR_OPEN_GEOIP", {path});
    GeoIP_set_charset(database.handle.get(), GEOIP_CHARSET_UTF8);
    return database.handle.get();
  }
  database.unavailable = true;
  return nullptr;
}

sstring TextOr(const char* text, const sstring& whenMissing) {
  return text ? sstring(text) : whenMissing;
}

// By number: given a text, the library would ask the name server for what is no proper address.
unsigned long ToNumber(std::string_view address) {
  return GeoIP_addr_to_num(std::string(address).c_str());
}

GeoLocation Describe(RunContext& ctx, const GeoIPRecord* record) {
  const ItemDescriptions& texts = GetItemDescriptions(ctx);
  const char* region = record ? record->region : nullptr;
  bool isRegionKnown = region && std::string_view(region) != "00";
  if (region && record->country_code && std::string_view(region).size() == 2) {
    if (const char* name = FindRegionName(record->country_code, region)) region = name;
  }

  GeoLocation found;
  found.country = TextOr(record ? record->country_name : nullptr, texts.unknownCountry);
  found.region = TextOr(region, texts.unknownRegion);
  found.city = TextOr(record ? record->city : nullptr, texts.unknownCity);
  found.location = found.country + "/" + (isRegionKnown ? found.region + "/" : sstring()) + found.city;
  return found;
}

GeoLocation Locate(RunContext& ctx, GeoIP* database, std::string_view address) {
  if (!IsNumericIPAddress(address)) {
    const sstring& text = GetItemDescriptions(ctx).notAnIp;
    return {text, text, text, text + "/" + text + "/" + text};
  }
  std::unique_ptr<GeoIPRecord, void (*)(GeoIPRecord*)> record(GeoIP_record_by_ipnum(database, ToNumber(address)),
                                                              GeoIPRecord_delete);
  return Describe(ctx, record.get());
}

const sstring& UnknownName(RunContext& ctx, GeoName kind) {
  const ItemDescriptions& texts = GetItemDescriptions(ctx);
  if (kind == GeoName::Domain) return texts.unknownDomain;
  return kind == GeoName::Isp ? texts.unknownIsp : texts.unknownOrganization;
}

}  // namespace

void GeoIPCloser::operator()(GeoIPTag* database) const {
  GeoIP_delete(database);
}

const GeoLocation& LookUpLocation(RunContext& ctx, std::string_view address, bool isWanted) {
  RecognitionState& state = ctx.State<RecognitionState>();
  GeoIP* database = isWanted ? Open(state.cities, cityFiles) : nullptr;
  if (!database) {
    if (!state.unknownLocation) state.unknownLocation = std::make_unique<GeoLocation>(Describe(ctx, nullptr));
    return *state.unknownLocation;
  }
  if (const GeoLocation* known = state.locations.Find(address)) return *known;
  return state.locations.Insert(address, Locate(ctx, database, address));
}

const char* LookUpGeoName(RunContext& ctx, GeoName kind, std::string_view address, bool isWanted) {
  RecognitionState& state = ctx.State<RecognitionState>();
  size_t number = static_cast<size_t>(kind);
  GeoIP* database = isWanted ? Open(state.nameDatabases[number], nameFiles[number]) : nullptr;
  if (!database || !IsNumericIPAddress(address)) return UnknownName(ctx, kind).c_str();

  TextCache<sstring>& known = state.geoNames[number];
  if (const sstring* found = known.Find(address)) return found->c_str();
  std::unique_ptr<char, void (*)(void*)> name(GeoIP_name_by_ipnum(database, ToNumber(address)), free);
  return known.Insert(address, TextOr(name.get(), UnknownName(ctx, kind))).c_str();
}

sstring LookUpNetworkRange(RunContext& ctx, const char* address, bool isWanted) {
  size_t number = static_cast<size_t>(GeoName::Organization);
  GeoIPDatabase& names = ctx.State<RecognitionState>().nameDatabases[number];
  GeoIP* database = isWanted ? Open(names, nameFiles[number]) : nullptr;
  char** range = database ? GeoIP_range_by_ip(database, address) : nullptr;
  if (!range) return "unknown-unknown";
  sstring text = sstring(range[0]) + "-" + range[1];
  GeoIP_range_by_ip_delete(range);
  return text;
}
