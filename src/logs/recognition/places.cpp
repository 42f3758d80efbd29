/*
 * Finds country, region and city of an address in whichever database is installed, behind the
 * common interface PlaceData. OpenPlaceData chooses the file and with it the class that reads it;
 * each class owns its open files and closes them when it is destroyed. Find expects a plain
 * numeric address, as GetPlainAddress makes it, and answers with empty texts for what it does not
 * find. A file that is missing is passed over, but one that is there and cannot be opened raises
 * an error.
 */
#include "logs/recognition/places.h"

#include <GeoIP.h>
#include <GeoIPCity.h>
#include <arpa/inet.h>
#include <maxminddb.h>
#include <unistd.h>

#include <algorithm>

#include "base/directories.h"
#include "base/errors.h"
#include "base/ip_address.h"
#include "config/installation.h"
#include "logs/recognition/region_names.h"

namespace {

constexpr const char* systemFolder = "/usr/share/GeoIP/";

// The C library returns null for missing texts, and a std::string must not be made from null.
std::string TextOr(const char* text, const char* whenMissing = "") {
  return text ? text : whenMissing;
}

bool IsVersion6(std::string_view address) {
  return address.find(':') != address.npos;
}

// Null means only that there is no file, so that callers can try the next one.
GeoIPHandle OpenFile(const std::string& path, int mode) {
  if (access(path.c_str(), F_OK) != 0) return nullptr;
  GeoIPHandle handle(GeoIP_open(path.c_str(), mode));
  if (!handle) throw Error("$lang_messages.ERROR_OPEN_GEOIP", {path});
  GeoIP_set_charset(handle.get(), GEOIP_CHARSET_UTF8);
  return handle;
}

// Files that end with ".mmdb".
class CurrentFormat : public PlaceData {
 public:
  CurrentFormat(const std::string& path, PlaceDetail detail) : PlaceData(detail) {
    // When this throws, the destructor does not run, so MMDB_close never sees a file that was not
    // opened.
    if (MMDB_open(path.c_str(), MMDB_MODE_MMAP, &file) != MMDB_SUCCESS) {
      throw Error("$lang_messages.ERROR_OPEN_GEOIP", {path});
    }
  }
  ~CurrentFormat() override { MMDB_close(&file); }

  Place Find(const std::string& address) const override {
    sockaddr_in version4{.sin_family = AF_INET};
    sockaddr_in6 version6{.sin6_family = AF_INET6};
    const bool is6 = IsVersion6(address);
    // Points into the one of the two structures that fits the address; the same choice must be
    // made for inet_pton and for the look-up below.
    void* number = is6 ? static_cast<void*>(&version6.sin6_addr) : &version4.sin_addr;
    if (inet_pton(is6 ? AF_INET6 : AF_INET, address.c_str(), number) != 1) return {};
    int error = 0;
    auto* socketAddress = is6 ? reinterpret_cast<sockaddr*>(&version6) : reinterpret_cast<sockaddr*>(&version4);
    MMDB_lookup_result_s found = MMDB_lookup_sockaddr(&file, socketAddress, &error);
    if (error != MMDB_SUCCESS || !found.found_entry) return {};
    return {Country(found.entry), Text(found.entry, "subdivisions", "0", "names", "en"),
            Text(found.entry, "city", "names", "en")};
  }

 private:
  // The keys lead down through the nested data, and a number such as "0" picks an element of an
  // array: here the first, widest subdivision. The list must end with a null pointer.
  template <class... Keys>
  static std::string Text(MMDB_entry_s& entry, Keys... path) {
    MMDB_entry_data_s data;
    const bool isThere = MMDB_get_value(&entry, &data, path..., nullptr) == MMDB_SUCCESS && data.has_data &&
                         data.type == MMDB_DATA_TYPE_UTF8_STRING;
    // The text lies in the mapped file without a zero at its end, so its size has to be given.
    return isThere ? std::string(data.utf8_string, data.data_size) : std::string();
  }

  // By the names of the older format, so that a database that grows has each country once.
  static std::string Country(MMDB_entry_s& entry) {
    // The code "DE" leads to the name "Germany" in the library's own table. Only where the table
    // does not know the code does the name in the file count.
    const int number = GeoIP_id_by_code(Text(entry, "country", "iso_code").c_str());
    return number > 0 ? GeoIP_name_by_id(number) : Text(entry, "country", "names", "en");
  }

  MMDB_s file;
};

class OlderCities : public PlaceData {
 public:
  explicit OlderCities(GeoIPHandle file) : PlaceData(PlaceDetail::Cities), file(std::move(file)) {}

  Place Find(const std::string& address) const override {
    if (IsVersion6(address)) return {};
    // By number: given a text, the library would ask the name server for what is no proper address.
    std::unique_ptr<GeoIPRecord, void (*)(GeoIPRecord*)> record(
        GeoIP_record_by_ipnum(file.get(), GeoIP_addr_to_num(address.c_str())), GeoIPRecord_delete);
    if (!record) return {};
    Place place{TextOr(record->country_name), TextOr(record->region), TextOr(record->city)};
    // The older files give regions as codes of two characters, which mean something only together
    // with the country. A code without a known name stays as it is.
    if (record->country_code && place.region.size() == 2) {
      place.region = TextOr(FindRegionName(record->country_code, place.region), place.region.c_str());
    }
    return place;
  }

 private:
  GeoIPHandle file;
};

// What Debian's package geoip-database has.
class SystemCountries : public PlaceData {
 public:
  // The file for version 6 is optional: without it such addresses simply have no country.
  explicit SystemCountries(GeoIPHandle version4)
      : PlaceData(PlaceDetail::Countries),
        version4(std::move(version4)),
        version6(OpenFile(std::string(systemFolder) + "GeoIPv6.dat", GEOIP_MMAP_CACHE)) {}

  Place Find(const std::string& address) const override {
    geoipv6_t number;
    if (!IsVersion6(address)) {
      return {TextOr(GeoIP_country_name_by_ipnum(version4.get(), GeoIP_addr_to_num(address.c_str()))), "", ""};
    }
    if (!version6 || inet_pton(AF_INET6, address.c_str(), &number) != 1) return {};
    return {TextOr(GeoIP_country_name_by_ipnum_v6(version6.get(), number)), "", ""};
  }

 private:
  GeoIPHandle version4;
  GeoIPHandle version6;
};

// The newest file of this kind: "GeoLite2-City.mmdb", "dbip-city-lite-2026-12.mmdb".
std::string FindCurrentFile(std::string_view kind) {
  // The first folder with a match decides, even if a later one has a newer file. Within a folder
  // the last match stays, so the choice depends on the order in which ListDirectory gives the
  // names.
  for (const std::string& folder :
       {std::string(GetLogAnalysisInfoDirectory()), std::string("/var/lib/GeoIP/"), std::string(systemFolder)}) {
    std::string newest;
    for (const std::string& name : ListDirectory(folder)) {
      // Only the letters of the file name are lowered, so `kind` must be given in lower case:
      // "city" is then found in "GeoLite2-City.mmdb".
      auto isSame = [](unsigned char a, unsigned char b) { return std::tolower(a) == b; };
      const bool isOfKind = std::search(name.begin(), name.end(), kind.begin(), kind.end(), isSame) != name.end();
      if (isOfKind && name.ends_with(".mmdb")) newest = folder + name;
    }
    if (!newest.empty()) return newest;
  }
  return "";
}

}  // namespace

void GeoIPCloser::operator()(GeoIPTag* database) const {
  GeoIP_delete(database);
}

GeoIPHandle OpenGeoIP(std::initializer_list<const char*> names) {
  for (const char* name : names) {
    // The folder and the name are joined as they are, so the folder has to end with a slash. The
    // first name that exists wins, which is why callers put the preferred file first.
    if (GeoIPHandle handle = OpenFile(GetLogAnalysisInfoDirectory() + name, GEOIP_MEMORY_CACHE)) return handle;
  }
  return nullptr;
}

// Data with cities goes before data with countries alone, even if the cities are in the older
// format. The order of these steps is thus the order of preference.
std::unique_ptr<const PlaceData> OpenPlaceData() {
  if (std::string path = FindCurrentFile("city"); !path.empty()) {
    return std::make_unique<CurrentFormat>(path, PlaceDetail::Cities);
  }
  if (GeoIPHandle cities = OpenGeoIP({"GeoIPCity-532.dat", "GeoIPCity.dat"})) {
    return std::make_unique<OlderCities>(std::move(cities));
  }
  if (std::string path = FindCurrentFile("country"); !path.empty()) {
    return std::make_unique<CurrentFormat>(path, PlaceDetail::Countries);
  }
  if (GeoIPHandle countries = OpenFile(std::string(systemFolder) + "GeoIP.dat", GEOIP_MMAP_CACHE)) {
    return std::make_unique<SystemCountries>(std::move(countries));
  }
  return nullptr;
}

std::string GetPlainAddress(std::string_view text) {
  constexpr std::string_view version4InVersion6 = "::ffff:";
  if (text.ends_with(']')) text = text.substr(0, text.size() - 1).substr(text.rfind('[') + 1);
  if (text.starts_with(version4InVersion6)) text.remove_prefix(version4InVersion6.size());
  const std::string address(text);
  in6_addr number;
  // inet_pton needs a text that ends with a zero, which a string_view does not promise; hence the
  // copy. Whatever is no address in either version gives an empty text.
  return IsNumericIPAddress(text) || inet_pton(AF_INET6, address.c_str(), &number) == 1 ? address : "";
}
