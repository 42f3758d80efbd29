#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// Reverse look-ups by a DNS client of the program's own, because the system's asks one question at a time.

// A question for the name of an address that is on its way.
class DNSQuery {
 public:
  DNSQuery(int socket, bool tcp, std::string message);
  ~DNSQuery();
  DNSQuery(const DNSQuery&) = delete;
  DNSQuery& operator=(const DNSQuery&) = delete;

  // Readable when ReadDNSResponse has something to look at.
  int Socket() const { return socket; }

 private:
  friend bool ReadDNSResponse(RunContext& ctx, DNSQuery& query, sstring& hostName);

  int socket;
  bool tcp;
  std::string message;   // as it was sent, without the length that TCP puts in front
  std::string received;  // by TCP an answer may come in pieces
};

// Asks for the name of a dotted IPv4 address. Null when no DNS server can be reached.
std::unique_ptr<DNSQuery> SendDNSQuery(RunContext& ctx, std::string_view address);
// Reads what has arrived. False while it is not the whole answer to this question. The name is empty when there is
// none.
bool ReadDNSResponse(RunContext& ctx, DNSQuery& query, sstring& hostName);
