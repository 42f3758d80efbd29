#pragma once

#include <cmath>
#include <limits>

// The whole number in front of the point, and the nearest limit for what does not fit: a plain cast of that is
// undefined.
template <class Integer>
Integer Truncate(double x) {
  if (std::isnan(x)) return 0;
  if (x <= static_cast<double>(std::numeric_limits<Integer>::min())) return std::numeric_limits<Integer>::min();
  if (x >= static_cast<double>(std::numeric_limits<Integer>::max())) return std::numeric_limits<Integer>::max();
  return static_cast<Integer>(x);
}
