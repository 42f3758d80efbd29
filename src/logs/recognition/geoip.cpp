/*
 * Finds the place, the names and the network range of an address, and keeps databases and answers
 * in the RecognitionState of the context. The first look-up that needs a database opens it; from
 * then on the state holds either the handle or the fact that there is none. For places the
 * visitor's text is first reduced to a plain address, then the place found is turned into texts
 * and cached. Places and names that are not found get their texts from the item descriptions.
 */
#include "logs/recognition/geoip.h"

#include <GeoIP.h>

#include <cstdlib>
#include <memory>
#include <utility>

#include "base/ip_address.h"
#include "logs/recognition/item_descriptions.h"
#include "logs/recognition/recognition_state.h"

namespace {

// Null when the database is not there.
GeoIP* OpenNames(RunContext& ctx, GeoName kind) {
  static constexpr std::initializer_list<const char*> files[] = {
      // in the order of GeoName
      {"GeoIPDomain-173.dat", "GeoIPDomain.dat"},
      {"GeoIPISP-121.dat", "GeoIPISP.dat"},
      {"GeoIPOrg-111.dat", "GeoIPOrg.dat"},
  };
  // The values of GeoName serve as indexes here and in geoNames, so a new kind needs its place in
  // the list of files and in both arrays of the state.
  const size_t number = static_cast<size_t>(kind);
  // Two levels of emptiness: an empty optional means that nobody has looked yet, a null handle
  // inside it that no file was there. So a missing database is searched for once, not for each log
  // entry.
  std::optional<GeoIPHandle>& database = ctx.State<RecognitionState>().nameDatabases[number];
  if (!database) database = OpenGeoIP(files[number]);
  return database->get();
}

// Null when there is none.
const PlaceData* GetPlaceData(RunContext& ctx) {
  std::optional<std::unique_ptr<const PlaceData>>& places = ctx.State<RecognitionState>().places;
  if (!places) places = OpenPlaceData();
  return places->get();
}

GeoLocation Describe(RunContext& ctx, const Place& place) {
  const ItemDescriptions& texts = GetItemDescriptions(ctx);
  auto textOr = [](const std::string& text, const sstring& whenEmpty) { return text.empty() ? whenEmpty : text; };
  GeoLocation found;
  found.country = textOr(place.country, texts.unknownCountry);
  found.region = textOr(place.region, texts.unknownRegion);
  found.city = textOr(place.city, texts.unknownCity);
  // Without a region, or with "00", the path has two parts: "Germany/Munich" instead of
  // "Germany/Bavaria/Munich".
  const bool isRegionKnown = !place.region.empty() && place.region != "00";
  found.location = found.country + "/" + (isRegionKnown ? found.region + "/" : sstring()) + found.city;
  return found;
}

// Many visitors come from the same place.
const GeoLocation& Locate(RunContext& ctx, const PlaceData& data, std::string_view visitor) {
  const std::string address = GetPlainAddress(visitor);
  if (address.empty()) {
    const sstring& text = GetItemDescriptions(ctx).notAnIp;
    std::unique_ptr<GeoLocation>& location = ctx.State<RecognitionState>().notAnAddress;
    if (!location) location.reset(new GeoLocation{text, text, text, text + "/" + text + "/" + text});
    return *location;
  }
  const Place place = data.Find(address);
  // The line breaks keep the three parts apart, so that different places do not run together into
  // one key.
  const std::string name = place.country + '\n' + place.region + '\n' + place.city;
  auto& described = ctx.State<RecognitionState>().describedPlaces;
  if (const auto* known = described.Find(name)) return *known;
  return described.Insert(name, Describe(ctx, place));
}

const sstring& UnknownName(RunContext& ctx, GeoName kind) {
  const ItemDescriptions& texts = GetItemDescriptions(ctx);
  if (kind == GeoName::Domain) return texts.unknownDomain;
  return kind == GeoName::Isp ? texts.unknownIsp : texts.unknownOrganization;
}

}  // namespace

const GeoLocation& LookUpLocation(RunContext& ctx, std::string_view address, bool isWanted) {
  RecognitionState& state = ctx.State<RecognitionState>();
  const PlaceData* places = isWanted ? GetPlaceData(ctx) : nullptr;
  if (!places) {
    // An empty place makes Describe choose the unknown text for each part.
    if (!state.unknownLocation) state.unknownLocation = std::make_unique<GeoLocation>(Describe(ctx, {}));
    return *state.unknownLocation;
  }
  return Locate(ctx, *places, address);
}

// Opens the data anew instead of using that of a context, and closes it on return.
std::vector<const char*> GetKnownPlaceFields() {
  const std::unique_ptr<const PlaceData> places = OpenPlaceData();
  if (!places) return {};
  if (places->detail == PlaceDetail::Countries) return {"country"};
  return {"country", "region", "city"};
}

const char* LookUpGeoName(RunContext& ctx, GeoName kind, std::string_view address, bool isWanted) {
  RecognitionState& state = ctx.State<RecognitionState>();
  GeoIP* database = isWanted ? OpenNames(ctx, kind) : nullptr;
  if (!database || !IsNumericIPAddress(address)) return UnknownName(ctx, kind).c_str();

  TextCache<sstring>& known = state.geoNames[static_cast<size_t>(kind)];
  if (const sstring* found = known.Find(address)) return found->c_str();
  // By number: given a text, the library would ask the name server for what is no proper address.
  const unsigned long number = GeoIP_addr_to_num(std::string(address).c_str());
  // The library allocates the name with malloc, so it has to go back through free.
  std::unique_ptr<char, void (*)(void*)> name(GeoIP_name_by_ipnum(database, number), free);
  // The unknown text is cached as well, which spares a second search for addresses that the
  // database lacks.
  return known.Insert(address, name ? sstring(name.get()) : UnknownName(ctx, kind)).c_str();
}

sstring LookUpNetworkRange(RunContext& ctx, const char* address, bool isWanted) {
  GeoIP* database = isWanted ? OpenNames(ctx, GeoName::Organization) : nullptr;
  char** range = database ? GeoIP_range_by_ip(database, address) : nullptr;
  if (!range) return "unknown-unknown";
  // Both ends must be copied before the library's array is deleted.
  sstring text = sstring(range[0]) + "-" + range[1];
  GeoIP_range_by_ip_delete(range);
  return text;
}
