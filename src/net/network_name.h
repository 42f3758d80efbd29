#pragma once

#include <string>

// The name by which the resolver and the servers know a host: xn--mller-kva.example for Müller.example (RFC 5891).
std::string ToNetworkName(const std::string& host);
