#include "engine/items/compared_blocks.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <array>
#include <ctime>

#include "engine/items/text_hash.h"

namespace {

constexpr size_t numPlaces = 4 << 20;  // for 256 GB of files
using Places = std::array<std::atomic<uint64_t>, numPlaces>;
static_assert(std::atomic<uint64_t>::is_always_lock_free);
Places* places = nullptr;

template <size_t count>
uint64_t Hash(const std::array<uint64_t, count>& numbers) {
  constexpr HashSeeds seeds = {0x5B1C'93E7'20F4'A86D, 0xC62F'0D8A'71B9'4E35};
  const std::string_view bytes(reinterpret_cast<const char*>(numbers.data()), sizeof numbers);
  return HashText64(bytes, std::array<HashSeeds, 1>{seeds})[0];
}

}  // namespace

// Two files with one place on the disk differ in the time when they were made, or, where a clock does not tell them
// apart, in the version that most file systems give them.
uint64_t GetFileNumber(int descriptor) {
  struct statx info {};
  if (statx(descriptor, "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &info) != 0) return 0;
  int version = 0;
  ioctl(descriptor, FS_IOC_GETVERSION, &version);
  return Hash<6>({info.stx_dev_major, info.stx_dev_minor, info.stx_ino, static_cast<uint64_t>(info.stx_btime.tv_sec),
                  info.stx_btime.tv_nsec, static_cast<uint32_t>(version)});
}

// Those of a file lie side by side.
std::atomic<uint64_t>& ComparedBlocks::GetPlace(uint64_t block) const {
  return (*places)[(file + block) % numPlaces];
}

uint64_t ComparedBlocks::GetNumber(uint64_t block, uint64_t sum) const {
  constexpr time_t secondsPerDay = 86'400;
  return Hash<4>({file, block, sum, static_cast<uint64_t>(time(nullptr) / secondsPerDay)});
}

bool ComparedBlocks::Contains(uint64_t block, uint64_t sum) const {
  return places && file != 0 && GetPlace(block).load(std::memory_order_relaxed) == GetNumber(block, sum);
}

void ComparedBlocks::Add(uint64_t block, uint64_t sum) const {
  if (places && file != 0) GetPlace(block).store(GetNumber(block, sum), std::memory_order_relaxed);
}

Descriptor ComparedBlocks::MakeMemory() {
  Descriptor memory(memfd_create("compared_blocks", MFD_CLOEXEC));
  if (memory.IsOpen() && ftruncate(memory.Get(), sizeof(Places)) != 0) memory.Close();
  return memory;
}

void ComparedBlocks::UseMemory(const Descriptor& memory) {
  if (places || !memory.IsOpen()) return;
  void* start = mmap(nullptr, sizeof(Places), PROT_READ | PROT_WRITE, MAP_SHARED, memory.Get(), 0);
  if (start != MAP_FAILED) places = static_cast<Places*>(start);
}
