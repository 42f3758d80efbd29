#pragma once

#include <memory>

#include "logs/sources/log_source.h"

// A "type" that an entry of "log.source" can have. Each kind of source registers its own with a static object.
struct LogSourceType {
  using Create = std::unique_ptr<LogSource> (*)(ConfigNode* entry, ReadMode mode);
  LogSourceType(const char* name, Create create);
};

// For sources that wait for data: reads from a descriptor as soon as something is there, and calls `whenIdle` several
// times a second until then. 0 at the end.
size_t ReadWhenReady(int descriptor, char* buffer, size_t size, const std::function<void()>& whenIdle);
