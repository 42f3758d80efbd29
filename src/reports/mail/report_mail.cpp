/*
 * Gathers a mail from what a script has left in the volatile node, and reads its pictures into
 * memory before their directory is deleted, so that a second call would find none.
 */
#include "reports/mail/report_mail.h"

#include <filesystem>

#include "base/file_trees.h"
#include "base/files.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"

static std::vector<MailPicture> TakePictures(RunContext& ctx, const std::string& directory) {
  std::vector<MailPicture> pictures;
  std::error_code ignored;  // a report without pictures has no directory
  for (const auto& file : std::filesystem::recursive_directory_iterator(directory, ignored)) {
    if (!file.is_regular_file()) continue;
    const std::string ending = file.path().extension().string();
    // The ending keeps its dot, which continues the path of the option: ".png" leads to
    // "miscellaneous.mime_types.png".
    const std::string_view type =
        OptionText(ctx.processState.preferences, "miscellaneous.mime_types" + ending, "application/octet-stream");
    // The name is the path below the directory, folders included, because ComposeMail makes from
    // it the digest by which the HTML finds the picture.
    pictures.push_back(
        {file.path().lexically_relative(directory).string(), std::string(type), ReadWholeFile(file.path().string())});
  }
  DeleteDirectoryTree(directory);
  return pictures;
}

MailContent TakeReportMail(RunContext& ctx, std::string_view recipients) {
  ConfigNode* scratch = ctx.processState.volatileNode;
  MailContent mail;
  mail.pictures = TakePictures(ctx, GetNodeString(scratch, "report_directory"));
  mail.subject = GetNodeString(scratch, "mail.subject");
  mail.text = GetNodeString(scratch, "mail.text");
  mail.html = GetNodeString(scratch, "mail.html");
  mail.recipients = recipients;
  return mail;
}
