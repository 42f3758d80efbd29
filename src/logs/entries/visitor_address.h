#pragma once

#include <string_view>

// Whose request a line is. The client of a line is who has sent the request. If that is an address of the own network,
// and the line names one outside of it for which it asks, a proxy has sent the request, and that one is the visitor.
//
// Proxies name him first, and behind him each other: "203.0.113.7, 10.0.0.6". Anybody can send the beginning of such a
// list, so that it may hold anything.

// The client, where a log may have such a list in his place, and ports: "203.0.113.7:4711, 10.0.0.6" is 203.0.113.7.
std::string_view GetFirstClient(std::string_view list);

// The first address in the list that is outside of the own network, or "". Between its parts stands any one of the
// separators; some servers write "+" for a blank.
std::string_view FindOutsideAddress(std::string_view list, std::string_view separators = ",+");

// The same for the lists that stand in quotes in this part of a line.
std::string_view FindOutsideAddressInQuotes(std::string_view columns);
