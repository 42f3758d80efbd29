#include "logs/entries/visitor_address.h"

#include <algorithm>

#include "base/ip_address.h"
#include "base/sstring.h"

namespace {

// "203.0.113.7:4711", "[2001:db8::7]:4711"
std::string_view WithoutPort(std::string_view address) {
  if (const size_t end = address.find("]:"); address.starts_with('[') && end != address.npos) {
    const std::string_view inside = address.substr(1, end - 1);
    return IsIPAddress(inside) ? inside : address;
  }
  const std::string_view start = address.substr(0, address.find(':'));
  return IsNumericIPAddress(start) ? start : address;
}

// Behind an address "203.0.113.7:443" a server listens.
bool IsPortOfServer(std::string_view port) {
  constexpr std::string_view ports[] = {":80", ":443", ":8080", ":8443"};
  return std::ranges::find(ports, port) != std::end(ports);
}

// Takes the part in front of the next separator off the list.
std::string_view TakePart(std::string_view& list, std::string_view separators) {
  const std::string_view part = list.substr(0, list.find_first_of(separators));
  list.remove_prefix(std::min(part.size() + 1, list.size()));
  return TrimLeadingWhitespace(TrimTrailingWhitespace(part));
}

// The first address in the list that is no proxy's, or "". Between its parts stands any one of the separators; some
// servers write "+" for a blank.
std::string_view FindAddress(std::string_view list, std::string_view separators = ",+") {
  while (!list.empty()) {
    const std::string_view part = TakePart(list, separators);
    const std::string_view address = WithoutPort(part);
    std::string_view port(address.end(), part.end());
    if (port.starts_with(']')) port.remove_prefix(1);
    if (!MayBeProxy(address) && IsIPAddress(address) && !IsPortOfServer(port)) return address;
  }
  return {};
}

// The same for the lists that stand in quotes.
std::string_view FindAddressInQuotes(std::string_view columns) {
  for (size_t start = columns.find('"'); start != columns.npos; start = columns.find('"', start)) {
    size_t end = ++start;
    while (end < columns.size() && columns[end] != '"') end += columns[end] == '\\' ? 2 : 1;
    if (end >= columns.size()) return {};
    const std::string_view address = FindAddress(columns.substr(start, end - start));
    if (!address.empty()) return address;
    start = end + 1;
  }
  return {};
}

}  // namespace

std::string_view GetFirstClient(std::string_view list) {
  if (!Contains(list, ',') && !Contains(list, ':')) return list;
  std::string_view rest = list;
  while (!rest.empty()) {
    const std::string_view client = TakePart(rest, ",");
    // Proxies that keep their clients secret say so.
    if (!client.empty() && client != "unknown") return WithoutPort(client);
  }
  return list;
}

std::string_view FindNamedVisitor(std::string_view client, std::string_view clients, std::string_view forwardedFor,
                                  std::string_view furtherColumns) {
  const bool isAlone = clients.size() == client.size();
  // Most lines name nobody else. An address has a digit.
  const auto hasDigit = [](std::string_view text) { return std::ranges::any_of(text, IsDigit); };
  if (isAlone && !hasDigit(forwardedFor) && !hasDigit(furtherColumns)) return {};
  if (!MayBeProxy(client)) return {};
  std::string_view visitor = isAlone ? std::string_view() : FindAddress(clients, ", \"()");
  if (visitor.empty()) visitor = FindAddress(forwardedFor);
  return visitor.empty() ? FindAddressInQuotes(furtherColumns) : visitor;
}
