#include <sys/mman.h>

#include <cstdlib>
#include <new>

// Puts large arrays on large pages of memory, which makes the build of a large database a third faster: the system
// hands out fewer pages, and the processor finds its way to any place in them sooner. All containers get their memory
// here. The sanitizers have functions of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

static void* Allocate(size_t size) {
  constexpr size_t largePage = 2 << 20;
  if (size < largePage) return malloc(size == 0 ? 1 : size);
  void* block = aligned_alloc(largePage, size);
  if (block) madvise(block, size / largePage * largePage, MADV_HUGEPAGE);  // the rest needs no whole one
  return block;
}

void* operator new(size_t size) {
  while (true) {
    if (void* block = Allocate(size)) return block;
    const std::new_handler handler = std::get_new_handler();
    if (!handler) throw std::bad_alloc();
    handler();
  }
}

void operator delete(void* block) noexcept {
  free(block);
}

void operator delete(void* block, size_t) noexcept {
  free(block);
}

#endif
