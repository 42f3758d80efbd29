/*
 * Defines the hooks, null before any static object can set them.
 */
#include "config/hooks.h"

Hooks hooks;
