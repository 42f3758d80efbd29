#pragma once

#include <cstdint>
#include <map>
#include <string>

// Something that clients share, such as memory: each network may take half of what the others leave. So there is always
// some for one more, whatever somebody does with his share.
class Shares {
 public:
  explicit Shares(uint64_t most = 0) : most(most) {}

  // How much there is for all of them together.
  void SetMost(uint64_t amount) { most = amount; }
  uint64_t Taken() const { return taken; }

  // What a client of this network holds becomes another amount. False, and nothing changes, when that is too much.
  bool Change(const std::string& network, uint64_t& held, uint64_t amount) {
    if (held == amount) return true;
    const auto own = takenByNetwork.try_emplace(network, 0).first;
    const bool isTooMuch = amount > held && taken + own->second + amount - held > most;
    if (!isTooMuch) {
      taken += amount - held;
      own->second += amount - held;
      held = amount;
    }
    if (own->second == 0) takenByNetwork.erase(own);
    return !isTooMuch;
  }

 private:
  uint64_t most;
  uint64_t taken = 0;
  std::map<std::string, uint64_t> takenByNetwork;
};
