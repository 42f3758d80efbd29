/*
 * Retries mails that could not be delivered at once, in a thread beside the job's steps. A step
 * calls SendForJob, which tries once at most and otherwise writes the mail to a file in the job's
 * directory. The thread renames and loads that file, makes one attempt after each pause, and ends
 * with NoteEnd, which deletes the file and records the outcome. Steps leave mails only while the
 * lock file there seems locked. The list of mails belongs to the thread alone.
 */
#include "reports/mail/waiting_mails.h"

#include <filesystem>
#include <utility>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "tasks/safe_points.h"
#include "tasks/task_log.h"

namespace {

constexpr const char* directoryOption = "waiting_mails";  // below volatile
constexpr const char* lockFile = "lock";
constexpr std::string_view newMail = ".cfg";
constexpr std::string_view takenMail = ".taken";
constexpr const char* lateMail = "send_late_mail";  // in the task log

MailDelivery LoadMail(RunContext& ctx, const std::string& file, std::string& profile) {
  const OwnedNode mail(NewNode(ctx, nullptr, "mail"));
  ReadConfigFromString(mail.get(), ReadWholeFile(file), file);
  profile = OptionText(mail.get(), "profile");
  return MailDelivery::Load(ctx, mail.get());
}

}  // namespace

std::string GetWaitingMailsDirectory(long process) {
  return GetLogAnalysisInfoDirectory() + "WaitingMails/" + std::to_string(process) + "/";
}

std::vector<WaitingMail> ListWaitingMails(RunContext& ctx, long process) {
  std::vector<WaitingMail> mails;
  for (const DirectoryEntry& file : ListDirectoryEntries(GetWaitingMailsDirectory(process))) {
    const std::string text = ReadFileIfExists(file.path).value_or("");
    if (text.empty() || file.name.starts_with('.')) continue;
    const OwnedNode mail(NewNode(ctx, nullptr, "mail"));
    ReadConfigFromString(mail.get(), text, file.path);
    mails.push_back({std::string(OptionText(mail.get(), "profile")), std::string(OptionText(mail.get(), "waiting"))});
  }
  return mails;
}

std::string SaveWaitingMail(RunContext& ctx, const MailDelivery& delivery, const std::string& directory) {
  const OwnedNode mail(NewNode(ctx, nullptr, "mail"));
  SetNodeString(mail.get(), "profile", GetProfileName(ctx));
  delivery.Save(mail.get());
  // The process id keeps apart the steps that run at the same time, and the counter the mails of
  // one process: 4711-1.cfg, then 4711-2.cfg.
  static int number = 0;
  const std::string file =
      directory + std::to_string(GetProcessId()) + "-" + std::to_string(++number) + std::string(newMail);
  CreateParentDirectories(file);
  WriteStringToFile(ToConfigText(mail.get()), file);
  return file;
}

MailDelivery TakeWaitingMail(RunContext& ctx, const std::string& file) {
  std::string profile;
  MailDelivery delivery = LoadMail(ctx, file, profile);
  DeleteFileRetry(file);
  return delivery;
}

WaitingMails::WaitingMails(RunContext& ctx, std::span<const std::chrono::seconds> itsPauses)
    : pauses(itsPauses),
      directory(GetWaitingMailsDirectory(GetProcessId())),
      lock(FileLock::LockLater, directory + lockFile) {
  try {
    DeleteDirectoryTree(directory);  // of an earlier process with this id
    CreateParentDirectories(directory + lockFile);
    // Taken before the directory is made known below, so a step that finds the directory also
    // finds the lock held. When this fails, no thread starts and SendForJob finds no directory.
    lock.Acquire();
  } catch (const Error&) {  // the disk is full: each step waits itself
    return;
  }
  SetNodeString(ctx.processState.volatileNode, directoryOption, directory);
  thread = StartThread([this] { Work(); });
}

// The destructor calls this too; a second call finds no thread to join and returns an empty list.
// The join must come before the exchange, because the thread adds failures without the mutex,
// which guards only isEnding.
std::vector<FailedStep> WaitingMails::Finish() {
  {
    const std::lock_guard guard(mutex);
    isEnding = true;
  }
  ending.notify_all();
  if (thread.joinable()) thread.join();
  return std::exchange(failed, {});
}

void WaitingMails::Work() {
  ProcessState state;
  RunContext own(state);
  // A pass with isLast set can still find a file that a step wrote just before the lock file went.
  // Its mail then keeps the loop going through its pauses, unless the job is cancelled.
  for (bool isLast = false; !isLast || !(mails.empty() || IsCancelRequested());) {
    LookForTaskRequests(GetProcessId());
    {
      std::unique_lock guard(mutex);
      ending.wait_for(guard, std::chrono::seconds(1), [&] { return isEnding && mails.empty(); });
      isLast = isEnding && (mails.empty() || IsCancelRequested());
    }
    if (isLast) DeleteFileRetry(directory + lockFile);  // nobody leaves anything from now on
    try {
      TranslateExceptions([&] {
        TakeNewMails(own);
        NoticeServersThatAreBack();
        TryThoseWhoseTimeHasCome(own);
      });
    } catch (const Error& error) {
      failed.push_back({"", error.what()});
    }
  }
  for (const Mail& mail : mails) NoteEnd(own, mail);  // whose job was cancelled
  DeleteDirectoryTree(directory);
}

void WaitingMails::TakeNewMails(RunContext& own) {
  for (const DirectoryEntry& file : ListDirectoryEntries(directory)) {
    if (!file.name.ends_with(newMail) || file.name.starts_with('.')) continue;
    if (!own.processState.root) own.processState.SetUpRoot(own);
    const std::string taken = file.path + std::string(takenMail);
    // The new name, such as 4711-1.cfg.taken, no longer ends with .cfg, so the next look does not
    // take the mail twice. ListWaitingMails still shows it.
    std::filesystem::rename(file.path, taken);
    std::string profile;
    MailDelivery delivery = LoadMail(own, taken, profile);
    mails.push_back({std::move(profile), std::move(delivery), taken});
    Postpone(mails.back());
  }
}

// With pauses of 1, 5 and 20 minutes, a new mail waits 1 minute, and failures lead to 5 and then
// 20, which leaves attempts at 3. The caller must give up there, since pauses[3] does not exist.
void WaitingMails::Postpone(Mail& mail) {
  mail.due = Clock::now() + pauses[mail.attempts];
  mail.attempts++;
}

void WaitingMails::TryThoseWhoseTimeHasCome(RunContext& own) {
  for (auto mail = mails.begin(); mail != mails.end();) {
    if (mail->due > Clock::now()) {
      ++mail;
    } else if (Try(own, *mail) || mail->attempts == pauses.size()) {
      NoteEnd(own, *mail);
      mail = mails.erase(mail);
    } else {
      Postpone(*mail++);
    }
  }
}

// Who waits for a server that has just been found away need not try it himself.
bool WaitingMails::Try(RunContext& own, Mail& mail) const {
  const std::optional<Absence> absence = FindAbsence(mail.delivery.GetServer());
  // With a first pause of 60 seconds, a vain try 20 seconds ago, by whomever, counts for this mail
  // too: it uses up its turn without a connection.
  const bool wasJustAway = absence && absence->secondsSinceTry < pauses.front().count();
  return !wasJustAway && mail.delivery.Attempt(own);
}

// Nobody goes on waiting for them. A server that has just started may want to be asked twice: this attempt is one more.
void WaitingMails::NoticeServersThatAreBack() {
  std::set<std::string> away;
  for (Mail& mail : mails) {
    const std::string place = GetPlace(mail.delivery.GetServer());
    if (FindAbsence(mail.delivery.GetServer())) {
      away.insert(place);
    } else if (awayServers.contains(place)) {
      mail.due = Clock::now();
      // A mail with attempts 2 goes back to 1 and is tried in this same round; if that fails,
      // Postpone gives it pauses[1] once more.
      mail.attempts--;
    }
  }
  awayServers = std::move(away);
}

void WaitingMails::NoteEnd(RunContext& own, const Mail& mail) {
  DeleteFileRetry(mail.file, false);
  try {
    // Raises when anyone went without the mail, so one that reached only some of its people counts
    // as failed, not as late.
    mail.delivery.Finish();
    numLate++;
    WriteTaskLogLine("RESULT", lateMail, mail.profile, {}, {}, {},
                     GetMessageText(own, "$lang_messages.MSG_LATE_MAIL", {mail.delivery.GetDelivered()}));
  } catch (const Error& error) {
    const std::string reason = GetErrorText(own, error);
    failed.push_back({mail.profile, (mail.profile.empty() ? "" : mail.profile + ": ") + reason});
    WriteTaskLogLine("ERROR", lateMail, mail.profile, {}, {}, reason);
  }
}

// False leaves the mail to the caller, because no job takes it or its file could not be written. A
// refusal raises from Finish instead, since waiting would not help.
bool SendForJob(RunContext& ctx, MailDelivery& delivery) {
  const std::string directory(OptionText(ctx.processState.volatileNode, directoryOption));
  if (directory.empty() || !FileLock::SeemsLocked(directory + lockFile)) return false;
  constexpr int64_t recently = 180;  // while mails wait, the job itself asks again every minute or two
  const std::optional<Absence> absence = FindAbsence(delivery.GetServer());
  if (absence && absence->secondsSinceTry < recently) {
    const Error isAway("$lang_messages.ERROR_SMTP_SERVER_REFUSED_CONNECTION", {GetPlace(delivery.GetServer())});
    delivery.PutOff(GetErrorText(ctx, isAway));
  } else if (delivery.Attempt(ctx)) {
    delivery.Finish();
    return true;
  }
  try {
    SaveWaitingMail(ctx, delivery, directory);
    ReportWarning(ctx, "$lang_messages.MSG_MAIL_WAITS_BESIDE", {delivery.DescribeDelay()});
    return true;
  } catch (const Error&) {
    return false;
  }
}
