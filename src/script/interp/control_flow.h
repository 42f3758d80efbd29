#pragma once

#include "script/interp/builtin.h"

// Handlers that evaluation treats in a cheaper way when only their text is wanted; see AppendValue.
Value Concatenate(Call& call);
Value VariableValue(Call& call);
