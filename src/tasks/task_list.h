#pragma once

#include <string_view>

class ConfigNode;

// What one task tells about others, for the pages that show them.

// Replaces the subnodes of `list` by one for each task of the installation, named by its id, with what its task
// files say and "active" while its process lives.
void BuildTaskList(ConfigNode* list);

// How many there are whose process lives.
size_t CountRunningTasks();

// Loads the progress of a task into the node, with "exists" saying whether there is any. That of a failed task has an
// "error_message".
void ReadTaskProgress(std::string_view taskId, ConfigNode* result);

// Asks a task or a job to end. It does so at its next safe point; until then BuildTaskList says "cancelling".
void CancelTask(std::string_view taskId);
