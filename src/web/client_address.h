#pragma once

#include <string>
#include <string_view>

// Addresses of clients as texts, which may come from anybody.

// Whether a preference lists the address. Blanks stand between its entries; "192.168.1.5" names one machine and
// "192.168." a network.
bool ListsAddress(std::string_view list, std::string_view address);

// What stands for one visitor: an IPv6 address without its last half, which he can choose as he likes, or a whole one.
std::string GetNetwork(const std::string& address);
