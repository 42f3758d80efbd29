#include "foundation/ip_address.h"

bool IsNumericIPAddress(std::string_view text) {
  int dots = 0;
  char previous = '\0';
  for (char c : text) {
    if (c == '.') {
      if (previous == '.') return false;
      dots++;
    } else if (c < '0' || c > '9') {
      return false;
    }
    previous = c;
  }
  return dots == 3;
}
