// The functions of the picture library (gd.h) that the program uses. The library brings sixty others with it, and
// loading them takes longer than most runs of the program last: it is loaded by the first picture that is drawn.
// A function that is missing here shows as an undefined symbol.

#include <dlfcn.h>
#include <gd.h>
#include <gdfonts.h>

#include "foundation/errors.h"

static void* FindFunction(const char* name) {
  static void* const library = dlopen("libgd.so.3", RTLD_LAZY | RTLD_LOCAL);
  void* function = library ? dlsym(library, name) : nullptr;
  if (!function) throw Error("Pictures cannot be drawn: install the package libgd3. (" + std::string(dlerror()) + ")");
  return function;
}

#define CALL_LIBRARY(name, ...)                                                        \
  static const auto function = reinterpret_cast<decltype(&name)>(FindFunction(#name)); \
  return function(__VA_ARGS__)

// --- Images and files
gdImagePtr gdImageCreateTrueColor(int width, int height) {
  CALL_LIBRARY(gdImageCreateTrueColor, width, height);
}
gdImagePtr gdImageCreateFromPng(FILE* file) {
  CALL_LIBRARY(gdImageCreateFromPng, file);
}
gdImagePtr gdImageCreateFromGif(FILE* file) {
  CALL_LIBRARY(gdImageCreateFromGif, file);
}
gdImagePtr gdImageCreateFromGifPtr(int size, void* data) {
  CALL_LIBRARY(gdImageCreateFromGifPtr, size, data);
}
void* gdImageGifPtr(gdImagePtr image, int* size) {
  CALL_LIBRARY(gdImageGifPtr, image, size);
}
void* gdImagePngPtr(gdImagePtr image, int* size) {
  CALL_LIBRARY(gdImagePngPtr, image, size);
}
void gdFree(void* data) {
  CALL_LIBRARY(gdFree, data);
}
void gdImagePng(gdImagePtr image, FILE* file) {
  CALL_LIBRARY(gdImagePng, image, file);
}
void gdImageGif(gdImagePtr image, FILE* file) {
  CALL_LIBRARY(gdImageGif, image, file);
}
void gdImageDestroy(gdImagePtr image) {
  CALL_LIBRARY(gdImageDestroy, image);
}
void gdImageCopyResampled(gdImagePtr target, gdImagePtr source, int targetX, int targetY, int sourceX, int sourceY,
                          int targetWidth, int targetHeight, int sourceWidth, int sourceHeight) {
  CALL_LIBRARY(gdImageCopyResampled, target, source, targetX, targetY, sourceX, sourceY, targetWidth, targetHeight,
               sourceWidth, sourceHeight);
}

// --- Colors
int gdImageColorAllocate(gdImagePtr image, int red, int green, int blue) {
  CALL_LIBRARY(gdImageColorAllocate, image, red, green, blue);
}
void gdImageColorTransparent(gdImagePtr image, int color) {
  CALL_LIBRARY(gdImageColorTransparent, image, color);
}
int gdImageGetTrueColorPixel(gdImagePtr image, int x, int y) {
  CALL_LIBRARY(gdImageGetTrueColorPixel, image, x, y);
}
void gdImageSetAntiAliased(gdImagePtr image, int color) {
  CALL_LIBRARY(gdImageSetAntiAliased, image, color);
}

void gdImageAlphaBlending(gdImagePtr image, int blending) {
  CALL_LIBRARY(gdImageAlphaBlending, image, blending);
}
void gdImageSaveAlpha(gdImagePtr image, int save) {
  CALL_LIBRARY(gdImageSaveAlpha, image, save);
}

// --- Shapes
void gdImageSetPixel(gdImagePtr image, int x, int y, int color) {
  CALL_LIBRARY(gdImageSetPixel, image, x, y, color);
}
void gdImageLine(gdImagePtr image, int x1, int y1, int x2, int y2, int color) {
  CALL_LIBRARY(gdImageLine, image, x1, y1, x2, y2, color);
}
void gdImageRectangle(gdImagePtr image, int x1, int y1, int x2, int y2, int color) {
  CALL_LIBRARY(gdImageRectangle, image, x1, y1, x2, y2, color);
}
void gdImageFilledRectangle(gdImagePtr image, int x1, int y1, int x2, int y2, int color) {
  CALL_LIBRARY(gdImageFilledRectangle, image, x1, y1, x2, y2, color);
}
void gdImagePolygon(gdImagePtr image, gdPointPtr points, int count, int color) {
  CALL_LIBRARY(gdImagePolygon, image, points, count, color);
}
void gdImageFilledPolygon(gdImagePtr image, gdPointPtr points, int count, int color) {
  CALL_LIBRARY(gdImageFilledPolygon, image, points, count, color);
}
void gdImageFilledArc(gdImagePtr image, int x, int y, int width, int height, int start, int end, int color, int style) {
  CALL_LIBRARY(gdImageFilledArc, image, x, y, width, height, start, end, color, style);
}

// --- Texts
gdFontPtr gdFontGetSmall() {
  CALL_LIBRARY(gdFontGetSmall);
}
void gdImageString(gdImagePtr image, gdFontPtr font, int x, int y, unsigned char* text, int color) {
  CALL_LIBRARY(gdImageString, image, font, x, y, text, color);
}
void gdImageStringUp(gdImagePtr image, gdFontPtr font, int x, int y, unsigned char* text, int color) {
  CALL_LIBRARY(gdImageStringUp, image, font, x, y, text, color);
}
int gdFTUseFontConfig(int use) {
  CALL_LIBRARY(gdFTUseFontConfig, use);
}
char* gdImageStringFT(gdImagePtr image, int* box, int color, const char* font, double size, double angle, int x, int y,
                      const char* text) {
  CALL_LIBRARY(gdImageStringFT, image, box, color, font, size, angle, x, y, text);
}
