#pragma once

#include <functional>
#include <string>
#include <string_view>

class ConfigNode;
struct LogFormatOptions;

enum class AfterLine { GoOn, NextFile, Enough };

// Reads the log that the answers name once more, for a new profile whose sample has left something open: `use` gets
// line by line of its files. Not of commands and the like, which may go on for ever.
void ReadFilesAgain(ConfigNode* answers, const LogFormatOptions& format,
                    const std::function<AfterLine(const std::string& pathname, std::string_view line)>& use);
