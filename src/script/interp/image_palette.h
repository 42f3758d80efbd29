#pragma once

#include <gd.h>

#include <memory>

// The same picture with few colours, whose file is a third as large; null when it would look different, as photographs
// do. Graphs consist of some colours and, at the edges of lines and letters, of mixtures that nobody tells apart.
std::unique_ptr<gdImage, decltype(&gdImageDestroy)> CopyWithPalette(gdImage* image);
