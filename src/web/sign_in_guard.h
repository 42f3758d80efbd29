#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <string_view>

class FileLock;
class RunContext;

// Keeps people from guessing passwords. Whoever checks one asks here first.
class SignInGuard {
 public:
  virtual ~SignInGuard() = default;
  // 0 when the password may be checked now; End must follow. Else the number of seconds in which it may not.
  virtual int Begin(std::string_view username, std::string_view address) = 0;
  virtual void End(bool isRight) = 0;
};

// How often the same address has given wrong passwords for the same name. A name alone is never locked, or anybody
// could lock out its owner.
class FailedSignIns {
 public:
  using Clock = std::chrono::steady_clock;

  // Seconds, as in SignInGuard::Begin: from the fifth failure on 2, 4, 8 ... 60 after each one.
  int GetWait(const std::string& visitor, Clock::time_point now) const;
  void Note(const std::string& visitor, bool isRight, Clock::time_point now);

 private:
  struct Failures {
    int count = 0;
    Clock::time_point last;
  };
  std::map<std::string, Failures> failures;
};

// For a process that answers one request and ends: only one password is checked at a time, and one that is wrong takes
// two seconds.
class SlowSignInGuard : public SignInGuard {
 public:
  explicit SlowSignInGuard(RunContext& ctx);
  ~SlowSignInGuard() override;
  int Begin(std::string_view username, std::string_view address) override;
  void End(bool isRight) override;

 private:
  RunContext& ctx;
  std::unique_ptr<FileLock> lock;
};
