#pragma once

#include <string_view>

// Whose request a line is. The client of a line is who has sent the request. If that may be a proxy, and the line names
// an address that is none, for which it asks, that one is the visitor.
//
// Proxies name him first, and behind him each other: "203.0.113.7, 10.0.0.6". Anybody can send the beginning of such a
// list, so that it may hold anything.

// The client, where a log may have such a list in his place, and ports: "203.0.113.7:4711, 10.0.0.6" is 203.0.113.7.
std::string_view GetFirstClient(std::string_view list);

// The first address in the list that is no proxy's, or "". Between its parts stands any one of the separators; some
// servers write "+" for a blank.
std::string_view FindNamedVisitor(std::string_view list, std::string_view separators = ",+");

// The same for the lists that stand in quotes in this part of a line.
std::string_view FindNamedVisitorInQuotes(std::string_view columns);
