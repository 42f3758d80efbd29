/*
 * SetClient works out who is asking from the connection and the headers of proxies, walking back
 * from the nearest sender as long as each is a listed proxy. Pack and Unpack carry the finished
 * request to another process as a plain list of texts: ten fixed ones, then a name and a value for
 * each header. Both must keep the same order.
 */
#include "web/page_request.h"

#include <algorithm>
#include <utility>

#include "base/ip_address.h"
#include "web/client_address.h"

// What proxies say about who is behind them. Each appends the sender of what it has received, to the last of these
// headers or in one of its own; what stands before that may be invented.
static std::string GetForwardingPath(const HttpRequest& request) {
  std::string path;
  for (const auto& [name, value] : request.headers) {
    // Several such headers are joined in their order. Each entry gets a comma in front, so the
    // path is either empty or begins with one.
    if (name == "x-forwarded-for") path += "," + value;
  }
  std::erase(path, ' ');
  return path;
}

static bool IsFromProxy(const HttpRequest& request) {
  return std::ranges::any_of(request.headers, [](const auto& header) {
    const std::string_view name = header.first;
    return name.starts_with("x-forwarded") || name == "forwarded" || name == "via" || name == "x-real-ip";
  });
}

void PageRequest::SetClient(std::string_view connectionAddress, bool isNearby, std::string_view trustedProxies) {
  clientAddress = connectionAddress;
  std::string path = GetForwardingPath(http);
  isForwarded = IsFromProxy(http);
  // Whoever is not believed keeps the address of the connection, though isForwarded already tells
  // that a proxy was named.
  if (!isNearby && !ListsAddress(trustedProxies, connectionAddress)) return;
  if (http.Header("x-forwarded-proto") == "https") isSecure = true;
  // With the path ",A,B" and B a listed proxy, the first round takes B and leaves ",A"; the second
  // takes A and ends, as A is not listed. An entry that is no address, or an empty path, ends the
  // walk with the last address that was believed.
  do {
    const size_t lastEntry = path.rfind(',') + 1;
    const std::string sender = path.substr(lastEntry);
    if (!IsIPAddress(sender)) return;
    clientAddress = sender;
    path.resize(lastEntry - 1);
  } while (ListsAddress(trustedProxies, clientAddress));
}

std::vector<std::string> PageRequest::Pack() const {
  std::vector<std::string> texts = {
      clientAddress, isForwarded ? "t" : "",   isSecure ? "t" : "", std::to_string(port), std::to_string(pagesAtOnce),
      pageInstead,   http.isHttp11 ? "t" : "", http.method,         http.target,          http.body};
  for (const auto& [name, value] : http.headers) texts.insert(texts.end(), {name, value});
  return texts;
}

PageRequest PageRequest::Unpack(std::vector<std::string> texts) {
  auto next = texts.begin();
  // Each call moves one text out and steps on, so the calls below must stand in the order of Pack.
  const auto take = [&] { return std::move(*next++); };
  PageRequest request;
  request.clientAddress = take();
  request.isForwarded = !take().empty();
  request.isSecure = !take().empty();
  request.port = std::stoi(take());
  request.pagesAtOnce = std::stoul(take());
  request.pageInstead = take();
  request.http.isHttp11 = !take().empty();
  request.http.method = take();
  request.http.target = take();
  request.http.body = take();
  while (next != texts.end()) {
    // The name is taken in a statement of its own, because C++ does not fix the order in which the
    // arguments of a call are evaluated.
    std::string name = take();
    request.http.headers.emplace_back(std::move(name), take());
  }
  return request;
}
