/*
 * Turns a number with a unit into bytes: the digits give the number, the end of the text gives a
 * power, and the number is multiplied by the unit base that many times. Sums and products stop at
 * the largest number instead of wrapping around.
 */
#include "config/size_units.h"

#include <limits>

#include "config/node_access.h"

namespace {

struct Unit {
  std::string_view suffix;
  int power;
};

// The end of the text is compared in this order.
constexpr Unit units[] = {
    {"k", 1},   {"kb", 1}, {"K", 1},   {"KiB", 1}, {"KB", 1},    {"M", 2},     {"Mb", 2},    {"MB", 2},
    {"MiB", 2}, {"m", 2},  {"Meg", 2}, {"MEG", 2}, {"meg", 2},   {"G", 3},     {"Gb", 3},    {"GB", 3},
    {"GiB", 3}, {"g", 3},  {"Gig", 3}, {"GIG", 3}, {"gig", 3},   {"T", 4},     {"Tb", 4},    {"TB", 4},
    {"TiB", 4}, {"t", 4},  {"B", 0},   {"b", 0},   {"Bytes", 0}, {"BYTES", 0}, {"bytes", 0},
};

// "kb" has to stand before "b", or "5 kb" would be taken for bytes. An ending that is not in the
// table counts as kilobytes.
int UnitPower(std::string_view text) {
  for (const Unit& unit : units) {
    if (text.ends_with(unit.suffix)) return unit.power;
  }
  return 1;
}

uint64_t Multiply(uint64_t a, uint64_t b) {
  uint64_t product;
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

}  // namespace

unsigned GetByteUnitBase(RunContext& ctx) {
  return GetOptionBool(ctx, "output.use_base_ten_for_byte_display", false) ? 1000 : 1024;
}

// "500 MB" has power 2: 500 * 1024 * 1024 = 524288000. "8" gives 8192.
uint64_t ParseSizeWithUnits(RunContext& ctx, std::string_view text) {
  size_t i = text.find_first_not_of(" \t");
  uint64_t size = 0;
  for (; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i) {
    uint64_t digit = text[i] - '0';
    size = Multiply(size, 10);
    size = size > std::numeric_limits<uint64_t>::max() - digit ? std::numeric_limits<uint64_t>::max() : size + digit;
  }
  // Also the way out for text that is blank or does not begin with a digit.
  if (size == 0) return 0;
  int power = UnitPower(text);
  unsigned base = power == 0 ? 1 : GetByteUnitBase(ctx);
  for (; power > 0; --power) size = Multiply(size, base);
  return size;
}
