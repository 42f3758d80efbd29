#include "foundation/errors.h"
#include "script/interp/builtin.h"

// Built-ins whose part of the program isn't there yet, by the numbers of their kinds. That part brings the built-ins,
// and takes its rows away.
static constexpr struct {
  int first;
  int last;
  const char* part;
} missingParts[] = {
    {81, 81, "tables"},
    {85, 85, "databases"},
    {86, 87, "reports"},
    {95, 95, "reports"},
    {99, 99, "remote folders"},
    {117, 126, "databases"},
    {129, 129, "e-mail"},
    {160, 160, "databases"},
    {161, 170, "tables"},
    {171, 171, "databases"},
    {184, 186, "reports"},
    {201, 207, "reports"},
    {211, 214, "databases"},
    {218, 221, "network connections"},
    {239, 239, "tables"},
    {240, 240, "reports"},
};

Value RaiseMissingBuiltin(Call& call) {
  for (const auto& [first, last, part] : missingParts) {
    if (call.Kind() < first || call.Kind() > last) continue;
    RaiseText(call.ctx, std::string(call.Name()) + "() is for " + part + ", which this program doesn't have yet");
  }
  RaiseText(call.ctx, std::string("This program has no built-in ") + call.Name() + "()");
}
