#pragma once

#include <string>

#include "config/run_context.h"
#include "web/page_request.h"
#include "web/settings.h"
#include "web/view_address.h"

class SignInGuard;

// What web/ keeps for each context: the web request that the run answers, and the answer.
struct WebState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Web;

  const PageRequest* request = nullptr;  // null on the command line
  SignInGuard* guard = nullptr;          // of the server that received it
  AddressFields address;                 // of the page
  PageAnswer answer;                     // as far as it is made
  std::string picture;                   // is its body, in place of the page
  SettingsForm settings;

  // URLs and directories of the files that pages refer to; ComputeServerURLs fills them in.
  std::string temporaryDirectoryURL;
  std::string temporaryDirectoryPathname;
  std::string pictsDirectoryURL;
  std::string pictsDirectoryPathname;
};
