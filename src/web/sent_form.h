#pragma once

#include <functional>
#include <string_view>

class RunContext;

// Answers a form that was sent, and only once, however often somebody has clicked: further posts of the same wait and
// get the answer of the first, when that has done something. `once` is the field of this name, a random text that each
// page gives its forms; without it every post counts.
void AnswerOnce(RunContext& ctx, std::string_view once, const std::function<void()>& answer);
