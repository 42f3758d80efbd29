#pragma once

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// The node tree of one thread of program logic, with direct pointers to the nodes that are used most.
// Every RunContext has its own; nothing of a tree is shared between threads.
class ProcessState {
 public:
  ProcessState();

  // In a web request: what the run does, it does for a visitor, who may do what his user may.
  bool servesVisitor = false;
  bool visitorSentForm = false;  // and not only followed a link

  // Builds the root tree from the data of the installation, which must have been located. The groups below it are read
  // when they are first used.
  void SetUpRoot(RunContext& ctx);
  // Whether the program needs the node, or one below it, until it ends: one that is kept here, but for profile and
  // user.
  bool Needs(const ConfigNode* node) const;

  RunContext* context = nullptr;
  ConfigNode* root = nullptr;
  ConfigNode* profile = nullptr;   // the current profile, "profiles.<name>"; null without one
  ConfigNode* userNode = nullptr;  // of the user who has logged in, "users.<name>"; null without one
  ConfigNode* profiles = nullptr;
  ConfigNode* preferences = nullptr;
  ConfigNode* language = nullptr;  // all language modules
  ConfigNode* currentLanguage = nullptr;
  ConfigNode* fallbackLanguage = nullptr;  // language.english
  ConfigNode* docs = nullptr;
  ConfigNode* currentDocs = nullptr;
  ConfigNode* fallbackDocs = nullptr;
  ConfigNode* databaseNode = nullptr;
  ConfigNode* schedule = nullptr;
  ConfigNode* commandLine = nullptr;
  ConfigNode* internal = nullptr;
  ConfigNode* templates = nullptr;
  ConfigNode* progressTemplates = nullptr;
  ConfigNode* volatileNode = nullptr;  // values of this run only: message parameters, page parameters
  ConfigNode* actionParameters = nullptr;
  ConfigNode* local = nullptr;           // volatile.local: the subroutines
  ConfigNode* currentContext = nullptr;  // volatile.current_context: the innermost frame of local variables
};

// The name of the current profile; "" without one.
sstring GetProfileName(RunContext& ctx);
