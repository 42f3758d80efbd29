#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <new>

// Puts large tables on large pages of memory, because the processor finds its way to any place in them faster.
template <class T>
struct LargePageAllocator {
  using value_type = T;
  static constexpr size_t pageSize = 2 << 20;

  T* allocate(size_t count) {
    size_t bytes = count * sizeof(T);
    if (bytes < pageSize) return static_cast<T*>(operator new(bytes));
    void* block = operator new(bytes, std::align_val_t(pageSize));
    madvise(block, bytes, MADV_HUGEPAGE);
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t count) {
    if (count * sizeof(T) < pageSize) return operator delete(block);
    operator delete(block, std::align_val_t(pageSize));
  }
  bool operator==(const LargePageAllocator&) const { return true; }
};
