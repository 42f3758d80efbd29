/*
 * Sends a report by mail from what was prepared beforehand: texts in the volatile node of the
 * process and pictures in a directory that this node names. SendReportMail gathers all of it in
 * memory and hands it to SendMail with the pauses.
 */
#include "reports/report_mail.h"

#include <utility>

#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/directories.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "reports/mail_sending.h"

static std::vector<MailPicture> TakePictures(RunContext& ctx, const std::string& directory) {
  std::vector<MailPicture> pictures;
  const std::string folder = "pictures/";
  for (const std::string& name : ListDirectory(directory + "/" + folder)) {
    pictures.push_back({folder + name, ReadWholeFile(ctx, directory + "/" + folder + name)});
  }
  // Comes last, since the pictures must be in memory before the whole report directory goes. A
  // second call would not find them.
  DeleteDirectoryTree(ctx, directory);
  return pictures;
}

void SendReportMail(RunContext& ctx, std::string_view recipients, std::span<const std::chrono::seconds> pauses) {
  ConfigNode* scratch = ctx.processState.volatileNode;
  MailContent mail;
  mail.pictures = TakePictures(ctx, GetNodeString(ctx, scratch, "report_directory"));
  mail.subject = GetNodeString(ctx, scratch, "mail.subject");
  mail.text = GetNodeString(ctx, scratch, "mail.text");
  mail.html = GetNodeString(ctx, scratch, "mail.html");
  mail.recipients = recipients;
  SendMail(ctx, std::move(mail), pauses);
}
