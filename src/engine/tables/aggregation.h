#pragma once

// How the values of a field become one. They stand in stored files: never renumber them.
enum class Aggregation {
  IntSum = 1,  // sum and average are stored alike
  IntMax = 2,
  IntMin = 3,
  Sum = 4,
  Max = 5,
  Min = 6,
  SessionEnd = 7,    // maximum of "ssession_end"
  SessionBegin = 8,  // minimum of "ssession_begin"
  Unique = 9,
  Count = 10,
  None = 11,
};
