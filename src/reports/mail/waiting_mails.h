#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "base/file_lock.h"
#include "reports/mail/smtp_client.h"
#include "tasks/jobs.h"

// Where the mails lie that have to wait, for the process with this id: that of a job, or one that makes pages.
std::string GetWaitingMailsDirectory(long process);
// The mails that lie there, and who has not got them yet.
struct WaitingMail {
  std::string profile;
  std::string recipients;  // "anna@example.com, bob@example.com"
};
std::vector<WaitingMail> ListWaitingMails(RunContext& ctx, long process);

// Puts a mail for which somebody must wait into a file, from which another process takes it. Returns its path. Raises
// on a full disk.
std::string SaveWaitingMail(RunContext& ctx, const MailDelivery& delivery, const std::string& directory);
MailDelivery TakeWaitingMail(RunContext& ctx, const std::string& file);

// A job does not stop where a mail has to wait: for a server that is away or has had enough for this minute, or for a
// mailbox that is full. Its steps leave such mails as files in a directory of the job. From there a thread takes them
// and tries again, beside the steps that follow. A file stays until its mail has come to an end: so people can be told
// what was lost when the machine went off.
class WaitingMails {
 public:
  // The steps of the job find the directory in volatile.waiting_mails.
  WaitingMails(RunContext& ctx, std::span<const std::chrono::seconds> pauses);
  ~WaitingMails() { Finish(); }
  WaitingMails(const WaitingMails&) = delete;

  // Waits until each mail has reached its people or was given up. Returns why some were given up.
  std::vector<FailedStep> Finish();
  // How many have reached their people after they had to wait.
  size_t CountLateMails() const { return numLate; }

 private:
  using Clock = std::chrono::steady_clock;
  struct Mail {
    std::string profile;
    MailDelivery delivery;
    std::string file;
    size_t attempts = 0;  // for which it has waited
    Clock::time_point due{};
  };

  void Work();
  void TakeNewMails(RunContext& own);
  void Postpone(Mail& mail);
  void NoticeServersThatAreBack();
  void TryThoseWhoseTimeHasCome(RunContext& own);
  bool Try(RunContext& own, Mail& mail) const;
  void NoteEnd(RunContext& own, const Mail& mail);

  const std::span<const std::chrono::seconds> pauses;
  std::string directory;  // ends with a slash
  FileLock lock;          // tells the steps that somebody takes their mails
  std::list<Mail> mails;
  std::set<std::string> awayServers;  // at the last look
  std::vector<FailedStep> failed;
  size_t numLate = 0;

  std::mutex mutex;
  std::condition_variable ending;
  bool isEnding = false;  // no step runs any more
  std::thread thread;
};

// For a step of a job: sends the mail, and leaves it to the job when somebody must wait. False when no job takes it.
bool SendForJob(RunContext& ctx, MailDelivery& delivery);
