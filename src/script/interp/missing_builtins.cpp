#include "foundation/errors.h"
#include "script/interp/builtin.h"

// Built-ins whose part of the program isn't there yet, by the numbers of their kinds. That part brings the built-ins,
// and takes its rows away.
static constexpr struct {
  int first;
  int last;
  const char* part;
} missingParts[] = {
    {95, 95, "reports"},
    {99, 99, "remote folders"},
    {121, 121, "database servers"},
    {212, 212, "database servers"},
};

Value RaiseMissingBuiltin(Call& call) {
  for (const auto& [first, last, part] : missingParts) {
    if (call.Kind() < first || call.Kind() > last) continue;
    RaiseText(call.ctx, std::string(call.Name()) + "() is for " + part + ", which this program doesn't have yet");
  }
  RaiseText(call.ctx, std::string("This program has no built-in ") + call.Name() + "()");
}
