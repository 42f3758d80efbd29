#include "support/plain_context.h"
using TestContext = PlainContext;
