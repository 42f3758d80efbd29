/*
 * Maps the column names that programs write into their headers to log fields with a type, a layout
 * and sometimes date formats. A name is looked up in one of two constant tables: `columns` for
 * columns that become one field, `requestColumns` for those that are split into three. Both
 * lookups go from the top and return the first match, or null, and ignore case. The results point
 * into the tables and stay valid for the whole run.
 */
#include "logs/formats/known_columns.h"

#include <algorithm>

namespace {

constexpr const char* epoch = "seconds_since_jan1_1970";
// Rows without formats keep those that the header line has set: "date" leaves them alone, while
// "date-local" puts "auto" in their place.
constexpr KnownColumn columns[] = {
    {"date", "date", dateLayout},
    {"time", "time", timeLayout},
    {"date-local", "date", dateLayout, "date", "auto", "auto"},
    {"time-local", "time", timeLayout, "time", "auto", "auto"},
    {"x-timestamp|timestamp|date-time", "date_time", {}, "date_time", epoch, epoch},
    {"datetime|date time|date/time|date_time", "date_time", {}, "date_time"},
    {"x-event-datetime", "date_time", {}, "date_time", "yyyy/mm/dd hh:mm:ss", "yyyy/mm/dd hh:mm:ss"},
    {"localtime|x-localtime", "date_time", {}, "date_time", "dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss"},
    {"endtime", "date_time", {.subindex = 1}, "date_time", "mm/dd/yyyy:hh:mm:ss", "mm/dd/yyyy:hh:mm:ss"},
    {"[%SYSDATE%]", "date_time", {.subindex = 1, .leftToRight = true, .leadingDivider = true}, "date_time"},
    {"TIME]", "time", {.subindex = 2, .hierarchyDividers = ":", .leftToRight = true}, "time"},
    {"URL|cs-uri|cs-uri-path|target|cs-uri-stem", "page", pageLayout},
    {"c-ip|c-dns|%Ses->client.ip%|hostname", "host", {.hierarchyDividers = "."}},
    {"cs-status|sc-status|c-status", "response", {}},
    {"%Req->srvhdrs.clf-status%", "response", sizeLayout},
    {"cs-username|cs-method|s-operation|cs-version|cs-protocol", "flat", {}},
    {"sc-bytes|x-bytes-received|BYTES_SENT|BYTES|len|Acct-Output-Octets|total-bytes|%Req->vars.p2c-cl%|"
     "%Req->srvhdrs.content-length%|filesize",
     "size", sizeLayout},
    {"cs(User-Agent)|c-agent|agent|%Req->headers.user-agent%|browser", "agent", {}},
    {"cs(Referer)|cs(Referrer)|cs-referred|cs-referer|referrer|referer|%Req->headers.referer%", "referrer", dateLayout,
     "referrer"},
};

// The subindex picks a word of the request: in "GET /index.html HTTP/1.1", 1 is "GET", 2 is
// "/index.html" and 3 is "HTTP/1.1".
constexpr LogFieldLayout firstWord{.subindex = 1}, lastWord{.subindex = 3};
constexpr LogFieldLayout requestedPage{
    .subindex = 2, .hierarchyDividers = "/?", .leftToRight = true, .leadingDivider = true, .caseSensitive = true};
constexpr LogFieldLayout requestedAddress{.subindex = 2, .hierarchyDividers = "/", .leftToRight = true};
constexpr RequestColumn requestColumns[] = {
    {"%Req->reqpb.clf-request%",
     {{"operation", "flat", firstWord}, {"page", "page", requestedPage}, {"protocol", "flat", lastWord}}},
    {"%Req->reqpb.proxy-request%",
     {{"operation", "flat", firstWord}, {"page", "page", requestedAddress}, {"protocol", "flat", lastWord}}},
    {"x-request-line",
     {{"cs_method", "flat", firstWord}, {"cs_uri", "page", requestedPage}, {"cs_version", "flat", lastWord}}},
};

}  // namespace

// Compares whole names, not parts. For "COMMON_LOG_FORMAT|CLF" the first round tests 17
// characters, then drops them with the "|" and tests "CLF"; behind the last name the limit leaves
// an empty list, which ends the loop.
bool IsNamed(std::string_view names, std::string_view name) {
  while (!names.empty()) {
    size_t end = std::min(names.find('|'), names.size());
    if (EqualsIgnoreCase(names.substr(0, end), name)) return true;
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return false;
}

const KnownColumn* FindKnownColumn(std::string_view name) {
  const auto found = std::ranges::find_if(columns, [&](const KnownColumn& c) { return IsNamed(c.names, name); });
  return found == std::end(columns) ? nullptr : found;
}

const RequestColumn* FindRequestColumn(std::string_view name) {
  const auto found =
      std::ranges::find_if(requestColumns, [&](const RequestColumn& c) { return EqualsIgnoreCase(c.name, name); });
  return found == std::end(requestColumns) ? nullptr : found;
}
