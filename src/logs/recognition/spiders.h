#pragma once

#include <string_view>

class RunContext;

// Robots and worm attacks are recognised by texts that occur in a user agent or in a requested
// page, listed in spiders.cfg and worms.cfg of the installation; the first listed one wins.

// The label of the robot that the user agent belongs to, or null. Lives as long as the context.
const char* DetectSpider(RunContext& ctx, std::string_view userAgent);
// The label of the worm that asks for this page, or null. Lives as long as the context.
const char* DetectWorm(RunContext& ctx, std::string_view page);
