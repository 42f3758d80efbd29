/*
 * Keeps the list of steps and two indices into it, for the running step and for the one that
 * finished last. Begin finishes the running step, finds or inserts the next one and starts it. A
 * startTime of 0 marks an entry that has not run, by which Find tells repeated names apart.
 */
#include "tasks/progress_steps.h"

#include <algorithm>

void ProgressSteps::Define(std::string_view name, std::string_view label) {
  steps.push_back({.name = std::string(name), .label = std::string(label)});
}

void ProgressSteps::Replace(std::vector<ProgressStep> newSteps) {
  steps = std::move(newSteps);
  defined = true;
  const int count = static_cast<int>(steps.size());
  // The place is kept as an index, not by name; index 4 means nothing in a list of 3.
  if (current >= count) current = -1;
  if (lastFinished >= count) lastFinished = -1;
}

void ProgressSteps::Begin(std::string_view name, std::string_view label, double maximum, time_t now) {
  if (!defined) Define(name, label);
  // Must come before the insertion, which goes right behind lastFinished: with no step running, no
  // index in use is shifted.
  FinishCurrent(now);
  size_t index = Find(name);
  if (index == steps.size()) {
    index = static_cast<size_t>(lastFinished + 1);
    steps.insert(steps.begin() + lastFinished + 1, {.name = std::string(name), .label = std::string(label)});
  }
  current = static_cast<int>(index);
  ProgressStep& step = steps[index];
  step.startTime = step.endTime = now;
  step.value = 0;
  if (maximum != -1 && maximum != 0) step.maximum = maximum;
  step.description = "-";
}

void ProgressSteps::FinishCurrent(time_t now) {
  ProgressStep* step = Current();
  if (!step) return;
  step->value = step->maximum;
  step->endTime = now;
  lastFinished = current;
  current = -1;
}

size_t ProgressSteps::Find(std::string_view name) const {
  const auto hasName = [&](const ProgressStep& step) { return step.name == name; };
  // An operation that runs several times is declared several times: each run takes the next of its entries.
  if (defined) {
    const auto next = std::find_if(steps.begin(), steps.end(),
                                   [&](const ProgressStep& step) { return hasName(step) && step.startTime == 0; });
    if (next != steps.end()) return static_cast<size_t>(next - steps.begin());
  }
  // When all entries of the name have run, the first one is used again; an unknown name gives the
  // size of the list.
  return static_cast<size_t>(std::find_if(steps.begin(), steps.end(), hasName) - steps.begin());
}
