#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

struct GeoIPTag;
struct GeoIPCloser {
  void operator()(GeoIPTag* database) const;
};
using GeoIPHandle = std::unique_ptr<GeoIPTag, GeoIPCloser>;

// The database in the older format with the first of these names that is there in LogAnalysisInfo, or null. Raises when
// it cannot be read.
GeoIPHandle OpenGeoIP(std::initializer_list<const char*> names);

// Where an address is; a part is empty where the data has nothing on it.
struct Place {
  std::string country;
  std::string region;
  std::string city;
};

enum class PlaceDetail : uint8_t { Countries, Cities };

class PlaceData {
 public:
  explicit PlaceData(PlaceDetail detail) : detail(detail) {}
  virtual ~PlaceData() = default;
  // The address is a numeric one, of either kind.
  virtual Place Find(const std::string& address) const = 0;

  const PlaceDetail detail;
};

// The most exact data that there is, in LogAnalysisInfo or where the system keeps it; null without any.
std::unique_ptr<const PlaceData> OpenPlaceData();

// The address in "192.0.2.1", "::ffff:192.0.2.1" or "mail.example.com[192.0.2.1]"; empty for what has no numeric one.
std::string GetPlainAddress(std::string_view text);
