#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <string_view>

class FileLock;

// Where a user has signed in, he does not wait among strangers when he does so again, however many of them guess
// passwords. A place is remembered for so many seconds.
constexpr int64_t signInMemory = 90 * 86'400;

// Whether the user has signed in from this network, which is named as GetNetwork does.
bool HasSignedInFrom(const std::string& network, std::string_view username);
void NoteSignInFrom(const std::string& network, std::string_view username);

// What a browser keeps when the user has signed in with it. Only this installation can make it, or tell whose it is.
std::string MakeBrowserMark(std::string_view username);
// Whether this is the mark of any user.
bool IsBrowserMark(std::string_view mark);

// Keeps people from guessing passwords. Whoever checks one asks here first.
class SignInGuard {
 public:
  virtual ~SignInGuard() = default;
  // 0 when the password may be checked now; End must follow. Else the number of seconds in which it may not. Ends the
  // run when the whole request has to wait for its turn; IsPutOff is true then. `isKnown`: the user has signed in from
  // this network or with this browser before, and does not wait for others.
  virtual int Begin(std::string_view username, bool isKnown) = 0;
  virtual void End(bool isRight) = 0;
  virtual bool IsPutOff() const { return false; }
};

// How often an address has given wrong passwords, for one name and for all together. A name alone is never locked, or
// anybody could lock out its owner. A browser that a user has signed in with counts as an address of its own.
class FailedSignIns {
 public:
  using Clock = std::chrono::steady_clock;

  // Seconds, as in SignInGuard::Begin: 2, 4, 8 ... 60 after each failure, from the fifth one for the name on, and from
  // the fiftieth one of the address unless the user is known there. One is forgotten each minute.
  int GetWait(const std::string& address, const std::string& username, bool isKnown, Clock::time_point now) const;
  void Note(const std::string& address, const std::string& username, bool isRight, Clock::time_point now);

 private:
  struct Failures {
    int count = 0;
    Clock::time_point last;
  };
  using Visitors = std::map<std::string, Failures>;

  static int GetWaitOf(const Visitors& visitors, const std::string& visitor, int free, Clock::time_point now);
  static void Add(Visitors& visitors, const std::string& visitor, Clock::time_point now);

  Visitors addresses;
  Visitors names;  // each with its address before it
};

// For processes that answer one request each. A wrong password takes two seconds, and for a network only one password
// is checked at a time. All networks share a few places, so that whoever has many of them gains little; only users who
// are known there have places of their own.
class SlowSignInGuard : public SignInGuard {
 public:
  explicit SlowSignInGuard(const std::string& network);  // of the visitor, as GetNetwork gives it
  ~SlowSignInGuard() override;
  int Begin(std::string_view username, bool isKnown) override;
  void End(bool isRight) override;

 private:
  const std::string network;
  std::unique_ptr<FileLock> lock;
};
