#pragma once

#include <string>

// The name by which the resolver and the servers know a host: xn--mller-kva.example for müller.example (RFC 3492).
std::string ToNetworkName(const std::string& host);
