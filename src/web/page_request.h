#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "web/http_message.h"

// A request for a page, with what only the server knows about it. Every page is made from one of these, whichever
// server received it.
struct PageRequest {
  HttpRequest http;
  std::string clientAddress;
  bool isForwarded = false;  // a proxy stands in between, and every visitor has its address
  bool isSecure = false;     // the browser speaks HTTPS, with this server or with the proxy
  int port = 0;              // of the server
  size_t pagesAtOnce = 1;    // that the server is having made now, with this one
  // The page to show in place of the one that was asked for, because that one took too long; "" otherwise.
  std::string pageInstead;

  // Who asks, from the address of the connection and the headers of proxies. Those on this machine (`isNearby`) and
  // those that the preference "security.trusted_proxies" lists are believed what they say about their clients.
  void SetClient(std::string_view connectionAddress, bool isNearby, std::string_view trustedProxies);

  // Enough for its page as long as nobody knows who asks: the sign-in page repeats the form.
  uint64_t MemoryForStrangers() const { return std::max<uint64_t>(64 << 20, 16 * http.body.size()); }

  // As texts for another process, and back.
  std::vector<std::string> Pack() const;
  static PageRequest Unpack(std::vector<std::string> texts);
};

struct PageAnswer : HttpAnswer {
  std::string user;     // who has signed in; "" without a user
  std::string session;  // the id of the one that has just begun, if any
};

class SignInGuard;

// Makes the page. Nothing of the request stays in the process: each has a node tree of its own. Never raises.
// Whoever calls it has limited the memory of the process; that ends as soon as it is known who asks.
PageAnswer AnswerPageRequest(const PageRequest& request, SignInGuard& guard);
