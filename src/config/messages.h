#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

class Error;
class RunContext;

// What an error says, in the language of the context.
std::string GetErrorText(RunContext& ctx, const Error& error);

// The text of a message that is not an error ("$lang_messages.MSG_X", plain text around it allowed). The parameters
// become param1 to param5 and appear in it as they stand.
std::string GetMessageText(RunContext& ctx, std::string_view key,
                           std::initializer_list<std::string_view> parameters = {});

// Tells the user of something that the work goes on in spite of: on the standard error stream and in the message log.
void ReportWarning(RunContext& ctx, std::string_view key, std::initializer_list<std::string_view> parameters = {});
