/*
 * Redraws a true colour image with a palette of at most 16 colours. The colours are counted and
 * sorted by frequency, and the copy is made only if the leading ones cover nearly the whole
 * picture. They get the palette's places, the rest share the nearest of these, and then each pixel
 * is translated. A null result tells the caller to keep the original.
 */
#include "script/interp/image_palette.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

namespace {

constexpr size_t mostColors = 16;    // half a byte for each pixel of the file
constexpr double leastShare = 0.97;  // of the pixels that have these colours

struct CountedColor {
  int color;
  size_t pixels;
};

// The most frequent colours first.
std::vector<CountedColor> CountColors(gdImage* image) {
  std::unordered_map<int, size_t> counts;
  for (int y = 0; y < gdImageSY(image); y++) {
    for (int x = 0; x < gdImageSX(image);) {
      // Counts a run of equal pixels at once; the inner loop is what moves x on.
      const int color = gdImageTrueColorPixel(image, x, y), start = x;
      while (x < gdImageSX(image) && gdImageTrueColorPixel(image, x, y) == color) x++;
      counts[color] += static_cast<size_t>(x - start);
    }
  }
  std::vector<CountedColor> colors;
  for (const auto& [color, pixels] : counts) colors.push_back({color, pixels});
  std::ranges::sort(colors, [](const CountedColor& a, const CountedColor& b) {
    // Equal counts are ordered by colour, so that the palette does not depend on the order of the
    // hash map.
    return a.pixels != b.pixels ? a.pixels > b.pixels : a.color < b.color;
  });
  return colors;
}

// Of 10,000 pixels, 9,800 in the leading 16 colours are enough and 9,600 are not.
bool IsTold(const std::vector<CountedColor>& colors, size_t allPixels) {
  size_t pixels = 0;
  for (size_t i = 0; i < std::min(mostColors, colors.size()); i++) pixels += colors[i].pixels;
  return static_cast<double>(pixels) >= leastShare * static_cast<double>(allPixels);
}

}  // namespace

std::unique_ptr<gdImage, decltype(&gdImageDestroy)> CopyWithPalette(gdImage* image) {
  std::unique_ptr<gdImage, decltype(&gdImageDestroy)> copy(nullptr, gdImageDestroy);
  if (!gdImageTrueColor(image)) return copy;
  const int width = gdImageSX(image), height = gdImageSY(image);
  const std::vector<CountedColor> colors = CountColors(image);
  if (!IsTold(colors, static_cast<size_t>(width) * static_cast<size_t>(height))) return copy;

  copy.reset(gdImageCreate(width, height));
  if (!copy) return copy;
  std::unordered_map<int, int> places;  // in the palette
  for (const auto& [color, pixels] : colors) {
    const int red = gdTrueColorGetRed(color), green = gdTrueColorGetGreen(color), blue = gdTrueColorGetBlue(color);
    // The size is taken before the new key goes in: the 16th colour sees 15 and is allocated, the
    // 17th sees 16 and gets the closest.
    places[color] = places.size() < mostColors ? gdImageColorAllocate(copy.get(), red, green, blue)
                                               : gdImageColorClosest(copy.get(), red, green, blue);
    // Only a colour with its own place may become transparent, otherwise the opaque pixels sharing
    // that place would vanish too.
    if (color == gdImageGetTransparent(image) && places.size() <= mostColors) {
      gdImageColorTransparent(copy.get(), places[color]);
    }
  }
  for (int y = 0; y < height; y++) {
    int color = -1, place = 0;
    for (int x = 0; x < width; x++) {
      const int next = gdImageTrueColorPixel(image, x, y);
      // Looks a colour up only where it changes; -1 equals no pixel, so each row starts with a
      // lookup.
      if (next != color) place = places[color = next];
      gdImagePalettePixel(copy.get(), x, y) = static_cast<unsigned char>(place);
    }
  }
  return copy;
}
