#pragma once

#include <string_view>

class ConfigNode;
class RunContext;

// Hands the finished page of a background request to the web server process that waits for it.
void WriteTaskResultPage(RunContext& ctx, std::string_view page, bool withHeaders = true);

// Loads the progress of a task into the node, with "exists" saying whether there is any. When the task has failed,
// the error page is shown instead and the run ends.
void ShowTaskError(RunContext& ctx, const char* taskId, ConfigNode* result);

// Replaces the subnodes of `list` by one for each task of the installation, named by its id, with what its task
// files say and "active" while its process lives.
void BuildTaskList(RunContext& ctx, ConfigNode* list);
