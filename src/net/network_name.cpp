#include "net/network_name.h"

#include <idn2.h>

#include <algorithm>

#include "base/late_library.h"

static void* FindFunction(const char* name) {
  return FindLateFunction("libidn2.so.0", name, "No host can be found by a name with accents: install libidn2-0.");
}

int idn2_lookup_u8(const uint8_t* name, uint8_t** networkName, int flags) {
  CALL_LATE_LIBRARY(idn2_lookup_u8, name, networkName, flags);
}
void idn2_free(void* text) {
  CALL_LATE_LIBRARY(idn2_free, text);
}

std::string ToNetworkName(const std::string& host) {
  // The rules for such names would refuse some that others have.
  if (std::ranges::all_of(host, [](unsigned char c) { return c < 0x80; })) return host;
  uint8_t* name = nullptr;
  const auto* text = reinterpret_cast<const uint8_t*>(host.c_str());
  if (idn2_lookup_u8(text, &name, IDN2_NFC_INPUT | IDN2_NONTRANSITIONAL) != IDN2_OK) return host;
  const std::string found = reinterpret_cast<const char*>(name);
  idn2_free(name);
  return found;
}
