#pragma once

#include <string>

class Call;

// The PNG file of the image that an argument of a built-in names. The image is gone afterwards.
std::string TakeImageAsPng(Call& call, size_t argument);
