#include "web/page_request.h"

#include <algorithm>
#include <utility>

static std::string_view TakeLastEntry(std::string_view list) {
  list.remove_prefix(std::min(list.rfind(',') + 1, list.size()));
  list.remove_prefix(std::min(list.find_first_not_of(' '), list.size()));
  return list;
}

void PageRequest::SetClient(std::string_view connectionAddress, bool isNearby) {
  clientAddress = connectionAddress;
  const std::string_view forwardedFor = http.Header("x-forwarded-for");
  isForwarded = !forwardedFor.empty();
  if (!isNearby) return;
  if (isForwarded) clientAddress = CleanHeaderValue(TakeLastEntry(forwardedFor));
  if (http.Header("x-forwarded-proto") == "https") isSecure = true;
}

std::vector<std::string> PageRequest::Pack() const {
  std::vector<std::string> texts = {clientAddress,       isForwarded ? "t" : "",
                                    isSecure ? "t" : "", std::to_string(port),
                                    pageInstead,         http.method,
                                    http.target,         http.body};
  for (const auto& [name, value] : http.headers) texts.insert(texts.end(), {name, value});
  return texts;
}

PageRequest PageRequest::Unpack(std::vector<std::string> texts) {
  auto next = texts.begin();
  const auto take = [&] { return std::move(*next++); };
  PageRequest request;
  request.clientAddress = take();
  request.isForwarded = !take().empty();
  request.isSecure = !take().empty();
  request.port = std::stoi(take());
  request.pageInstead = take();
  request.http.method = take();
  request.http.target = take();
  request.http.body = take();
  while (next != texts.end()) {
    std::string name = take();
    request.http.headers.emplace_back(std::move(name), take());
  }
  return request;
}
