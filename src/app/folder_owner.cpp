#include "app/folder_owner.h"

#include <grp.h>
#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <pwd.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstdlib>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/installation.h"

namespace {

// Of the folder in which all processes of the installation write, or else of the data that was unpacked. Whoever may
// write there could have put a link to a folder of root in that place, or have given its name to another folder.
bool FindOwner(struct stat& folder) {
  const std::string data = GetLogAnalysisInfoDirectory();
  const bool isUsed = lstat((data + "IPC").c_str(), &folder) == 0 && S_ISDIR(folder.st_mode);
  return (isUsed && folder.st_uid != 0) || stat(data.c_str(), &folder) == 0;
}

// Programs that this one starts look for their settings there.
void SetVariablesOfUser(const passwd& user) {
  setenv("HOME", user.pw_dir, 1);
  setenv("USER", user.pw_name, 1);
  setenv("LOGNAME", user.pw_name, 1);
}

// A process that gives up being root loses all rights but those that it has asked to keep. The programs that it starts
// get this one, too: the web server is one of them. Where root does not have it there is nothing to keep.
void KeepRightToOpenPorts() {
  constexpr uint32_t right = 1 << CAP_NET_BIND_SERVICE;
  __user_cap_header_struct header = {.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
  const __user_cap_data_struct rights[2] = {{.effective = right, .permitted = right, .inheritable = right}, {}};
  constexpr __user_cap_data_struct none[2] = {};
  if (syscall(SYS_capset, &header, rights) == 0) {
    prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_RAISE, CAP_NET_BIND_SERVICE, 0, 0);
  } else {
    syscall(SYS_capset, &header, none);
  }
}

// The process keeps root's terminal, and runs scripts that the owner may have written. From now on neither it nor what
// it starts can type there, or a command would wait for root's shell.
void ForbidTyping() {
  constexpr uint32_t ioctlOf32Bits = 54, ioctlOfX32 = 514, markOfX32 = 1 << 30;  // other ways to call the same
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_STMT(BPF_ALU | BPF_AND | BPF_K, ~markOfX32),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_ioctl, 2, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, ioctlOf32Bits, 1, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, ioctlOfX32, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[1])),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, TIOCSTI, 2, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, TIOCLINUX, 1, 0),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
  };
  const sock_fprog filter = {.len = std::size(steps), .filter = steps};
  if (prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) == 0) return;
  // In a container root may do so only when nothing that he starts gains rights, as by sudo.
  prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
  prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter);
}

}  // namespace

void TakePlaceOfOwner() {
  struct stat folder {};
  if (geteuid() != 0 || !FindOwner(folder) || folder.st_uid == 0) return;
  const passwd* user = getpwuid(folder.st_uid);
  const gid_t group = user ? user->pw_gid : folder.st_gid;
  if (user) SetVariablesOfUser(*user);
  ForbidTyping();

  prctl(PR_SET_KEEPCAPS, 1);
  const bool hasGroups = (user ? initgroups(user->pw_name, group) : setgroups(1, &group)) == 0;
  if (!hasGroups || setresgid(group, group, group) != 0 ||
      setresuid(folder.st_uid, folder.st_uid, folder.st_uid) != 0) {
    throw PlainError("Cannot go on as the owner of " + GetLogAnalysisInfoDirectory() + ": " + SystemErrorText(errno));
  }
  KeepRightToOpenPorts();
  prctl(PR_SET_DUMPABLE, 1);  // else /proc/self belongs to root
}

std::string DescribeForeignOwner() {
  const std::string profiles = GetLogAnalysisInfoDirectory() + "profiles";
  struct stat folder {};
  if (access(profiles.c_str(), R_OK | X_OK) == 0 || errno != EACCES || !FindOwner(folder)) return "";
  const passwd* owner = getpwuid(folder.st_uid);
  return owner ? "; begin the command with: sudo -u " + std::string(owner->pw_name) : "";
}
