/*
 * Defines the one table of callbacks, whose pointers start out null.
 */
#include "foundation/hooks.h"

Hooks hooks;
