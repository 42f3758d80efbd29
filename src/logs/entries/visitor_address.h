#pragma once

#include <string_view>

// Whose request a line is. The client of a line is who has sent the request. If that may be a proxy, and the line names
// an address that is none, for which it asks, that one is the visitor.
//
// Proxies name him first, and behind him each other: "203.0.113.7, 10.0.0.6". Anybody can send the beginning of such a
// list, so that it may hold anything.

// The client, where a log may have such a list in his place, and ports: "203.0.113.7:4711, 10.0.0.6" is 203.0.113.7.
std::string_view GetFirstClient(std::string_view list);

// For whom the client asks, or "" where the line names nobody. Such lists may stand in several places of the line: with
// the client, in a field of their own, and in quotes in further columns.
std::string_view FindNamedVisitor(std::string_view client, std::string_view clients, std::string_view forwardedFor,
                                  std::string_view furtherColumns);
