#pragma once

#include <string>
#include <string_view>

#include "base/errors.h"

class RunContext;

// Evaluates a page of the installation, "templates.<name>" (the name may stand without "templates."), and makes its
// text the answer of the run. On the command line it is printed. In a web request a page that fails gives way to the
// page "alert", and that one, if it fails too, to a short page of the program's own.
void DisplayCgiPage(RunContext& ctx, std::string_view name);

// Makes the page "alert" the answer, and reports the error unless the visitor can put it right.
void DisplayAlert(RunContext& ctx, const Error& error);
