#pragma once

#include <dlfcn.h>

#include <string>

#include "base/errors.h"

// Libraries that few runs need, and that take longer to load than most runs last, are not linked. A file that defines
// their functions anew loads them with the first call:
//
//   static void* FindFunction(const char* name) {
//     return FindLateFunction("libgd.so.3", name, "Pictures cannot be drawn: install the package libgd3.");
//   }
//   void gdFree(void* data) {
//     CALL_LATE_LIBRARY(gdFree, data);
//   }
//
// A function that is missing there shows as an undefined symbol.

// Raises the help when there is no such library or function.
inline void* FindLateFunction(const char* library, const char* name, const char* help) {
  void* handle = dlopen(library, RTLD_LAZY | RTLD_LOCAL);  // the same one for each call
  void* function = handle ? dlsym(handle, name) : nullptr;
  if (!function) throw PlainError(std::string(help) + " (" + dlerror() + ")");
  return function;
}

#define CALL_LATE_LIBRARY(name, ...)                                                   \
  static const auto function = reinterpret_cast<decltype(&name)>(FindFunction(#name)); \
  return function(__VA_ARGS__)
