/*
 * Holds a constant table that pairs each derived log field with the field it is worked out from.
 * Both are pointers to members of LogFieldNumbers, so one table serves every object of that type.
 * A row gives dividers only where the field is hierarchical; one that sets isStored to false has
 * to write nullptr for them first.
 */
#include "config/derived_log_fields.h"

using N = LogFieldNumbers;

// In the order in which profiles get them.
constexpr DerivedLogField derivedLogFields[] = {
    {"query", &N::pageQuery, &N::page, nullptr, false},
    {"file_type", &N::fileType, &N::page},
    {"screen_dimensions", &N::screenDimensions, &N::page},
    {"screen_depth", &N::screenDepth, &N::page},
    {"worm", &N::worm, &N::page},
    {"web_browser", &N::webBrowser, &N::agent, "/."},
    {"operating_system", &N::operatingSystem, &N::agent},
    {"spider", &N::spider, &N::agent},
    {"domain_description", &N::domainDescription, &N::host},
    {"location", &N::location, &N::host, "/"},
    {"organization", &N::organization, &N::host},
    {"domain", &N::domain, &N::host},
    {"isp", &N::isp, &N::host},
    {"country", &N::country, &N::host, nullptr, false},
    {"region", &N::region, &N::host, nullptr, false},
    {"city", &N::city, &N::host, nullptr, false},
    {"search_engine", &N::searchEngine, &N::url},
    {"search_phrase", &N::searchPhrase, &N::url},
    {"referrer_description", &N::referrerDescription, &N::url},
    {"day_of_week", &N::dayOfWeek, &N::dateTime},
    {"hour_of_day", &N::hourOfDay, &N::dateTime},
    {"day_of_year", &N::dayOfYear, &N::dateTime, nullptr, false},
    {"week_of_year", &N::weekOfYear, &N::dateTime, nullptr, false},
};

// The span points into the constant table, which lives as long as the process, so callers may keep
// it.
std::span<const DerivedLogField> GetDerivedLogFields() {
  return derivedLogFields;
}
