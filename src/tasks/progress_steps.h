#pragma once

#include <ctime>
#include <string_view>
#include <vector>

#include "base/sstring.h"

// One step of a long task.
struct ProgressStep {
  sstring name;               // such as "reading_log_data", or "building_xref_tables__part_2" for the third of several
  sstring label;              // shown to the user
  sstring description = "-";  // what the step is doing at the moment; "-" when the label says it all
  double value = 0;           // how far the step has come
  double maximum = 0;         // the value at which it is complete; 0 when nobody knows
  time_t startTime = 0;       // 0 until the step begins
  time_t endTime = 0;
};

// The steps of one task in their order. At most one of them is current.
class ProgressSteps {
 public:
  // Declares a further step before the task gets there.
  void Define(std::string_view name, std::string_view label);
  // From now on steps that were not declared are inserted where the task is, not appended.
  void SetDefined() { defined = true; }
  bool IsDefined() const { return defined; }
  // Declares a whole new list; the task stays where it is in it.
  void Replace(std::vector<ProgressStep> newSteps);

  // Finishes the current step and makes the named one current, which is added when it is not in the list.
  // A maximum of 0 or -1 leaves the one the step has.
  void Begin(std::string_view name, std::string_view label, double maximum, time_t now);
  // Completes the current step.
  void FinishCurrent(time_t now);

  ProgressStep* Current() { return current < 0 ? nullptr : &steps[current]; }
  // The step that the meter shows: the current one, else the one that finished last, else -1.
  int ReportedIndex() const { return current >= 0 ? current : lastFinished; }
  const std::vector<ProgressStep>& All() const { return steps; }

 private:
  size_t Find(std::string_view name) const;

  std::vector<ProgressStep> steps;
  int current = -1;       // index of the running step; -1 when none runs
  int lastFinished = -1;  // index of the step that finished last
  bool defined = false;
};
