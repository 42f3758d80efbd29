/*
 * Reads a zip archive through minizip on a descriptor that is already open, one member after
 * another. The constructor opens the first member that is not a directory; Read delivers its data
 * until it ends, and OpenNextMember moves on. Failures do not throw: they leave a text in
 * `damage`, and with no member open Read returns 0, so the next member can still be tried.
 */
#include <unzip.h>

#include <algorithm>
#include <climits>
#include <cstdio>

#include "logsource/log_file.h"

namespace {

// Each file in the archive is a log file of its own.
class ZipArchive : public LogFile {
 public:
  explicit ZipArchive(int descriptor) : descriptor(descriptor) {
    zlib_filefunc64_def functions;
    fill_fopen64_filefunc(&functions);
    // Only opening is replaced: it ignores the file name and wraps the descriptor. The other
    // functions work on that FILE, so unzClose closes the descriptor too.
    functions.zopen64_file = [](void* self, const void*, int) -> void* {
      return fdopen(static_cast<ZipArchive*>(self)->descriptor, "rb");
    };
    functions.opaque = this;
    archive = unzOpen2_64("", &functions);
    bool hasMember = archive && unzGoToFirstFile(archive) == UNZ_OK;
    if (archive && !hasMember && IsEmpty()) return;
    if (!hasMember) {
      damage = "no list of its files";
    } else if (IsDirectory()) {
      OpenNextMember();
    } else {
      OpenMember();
    }
  }
  ~ZipArchive() override {
    if (archive) unzClose(archive);
  }

  size_t Read(char* buffer, size_t size) override {
    if (!memberOpen) return 0;
    ZPOS64_T before = unztell64(archive);
    int n = unzReadCurrentFile(archive, buffer, static_cast<unsigned>(std::min<size_t>(size, INT_MAX)));
    position = unzGetCurrentFileZStreamPos64(archive);
    if (n > 0) return static_cast<size_t>(n);
    if (n < 0) damage = "damaged data";
    // The error code hides how much was unpacked before the damage. The difference of the two
    // positions gives those bytes to the caller.
    size_t beforeDamage = n < 0 ? unztell64(archive) - before : 0;
    CloseMember();
    return beforeDamage;
  }

  bool OpenNextMember() override {
    CloseMember();
    // Cleared after CloseMember, which may have noted a wrong checksum for the member that is
    // left.
    damage = "";
    do {
      if (!archive || unzGoToNextFile(archive) != UNZ_OK) return false;
    } while (IsDirectory());
    OpenMember();
    return true;
  }

  uint64_t GetPosition() const override { return position; }

 private:
  bool IsEmpty() {
    unz_global_info64 info;
    return unzGetGlobalInfo64(archive, &info) == UNZ_OK && info.number_entry == 0;
  }

  bool IsDirectory() {
    char name[1024] = "";
    unz_file_info64 info;
    unzGetCurrentFileInfo64(archive, &info, name, sizeof name - 1, nullptr, 0, nullptr, 0);
    return std::string_view(name).ends_with('/');
  }

  void OpenMember() {
    constexpr unsigned long encrypted = 1;
    unz_file_info64 info{};
    unzGetCurrentFileInfo64(archive, &info, nullptr, 0, nullptr, 0, nullptr, 0);
    // Checked before opening, so that encrypted data is not reported as damaged.
    if (info.flag & encrypted) {
      damage = "it is encrypted";
    } else if (unzOpenCurrentFile(archive) != UNZ_OK) {
      damage = "unknown kind of compression, or damaged data";
    } else {
      memberOpen = true;
    }
  }

  void CloseMember() {
    if (memberOpen && unzCloseCurrentFile(archive) == UNZ_CRCERROR) damage = "wrong checksum";
    memberOpen = false;
  }

  int descriptor;
  unzFile archive = nullptr;
  bool memberOpen = false;
  uint64_t position = 0;
};

}  // namespace

std::unique_ptr<LogFile> OpenZipArchive(int descriptor) {
  return std::make_unique<ZipArchive>(descriptor);
}
