// The functions of the picture library (gd.h) that the program uses. The library brings sixty others with it.

#include <gd.h>
#include <gdfonts.h>

#include "base/late_library.h"

// The definitions below carry the names and signatures of gd.h, so callers use the header as usual
// while the real function is sought by its name in libgd.so.3. The signatures must stay those of
// the header, since no linker compares them with the library.
static void* FindFunction(const char* name) {
  return FindLateFunction("libgd.so.3", name, "Pictures cannot be drawn: install the package libgd3.");
}

// --- Images and files
gdImagePtr gdImageCreate(int width, int height) {
  // Makes a palette image, which holds at most 256 colors and starts without any.
  CALL_LATE_LIBRARY(gdImageCreate, width, height);
}
gdImagePtr gdImageCreateTrueColor(int width, int height) {
  // Each pixel holds its own color, so there is no palette to fill up. The caller releases the
  // image with gdImageDestroy, as with the other functions that create one.
  CALL_LATE_LIBRARY(gdImageCreateTrueColor, width, height);
}
gdImagePtr gdImageCreateFromPng(FILE* file) {
  // The file stays open and is the caller's to close. The result is null when no image can be read
  // from it.
  CALL_LATE_LIBRARY(gdImageCreateFromPng, file);
}
gdImagePtr gdImageCreateFromGif(FILE* file) {
  CALL_LATE_LIBRARY(gdImageCreateFromGif, file);
}
gdImagePtr gdImageCreateFromGifPtr(int size, void* data) {
  CALL_LATE_LIBRARY(gdImageCreateFromGifPtr, size, data);
}
// The length of the returned memory goes to size. The library allocated it, so it has to be
// released with gdFree; the same holds for gdImagePngPtr.
void* gdImageGifPtr(gdImagePtr image, int* size) {
  CALL_LATE_LIBRARY(gdImageGifPtr, image, size);
}
void* gdImagePngPtr(gdImagePtr image, int* size) {
  CALL_LATE_LIBRARY(gdImagePngPtr, image, size);
}
void gdFree(void* data) {
  CALL_LATE_LIBRARY(gdFree, data);
}
void gdImagePng(gdImagePtr image, FILE* file) {
  CALL_LATE_LIBRARY(gdImagePng, image, file);
}
void gdImageGif(gdImagePtr image, FILE* file) {
  CALL_LATE_LIBRARY(gdImageGif, image, file);
}
void gdImageDestroy(gdImagePtr image) {
  CALL_LATE_LIBRARY(gdImageDestroy, image);
}
void gdImageCopyResampled(gdImagePtr target, gdImagePtr source, int targetX, int targetY, int sourceX, int sourceY,
                          int targetWidth, int targetHeight, int sourceWidth, int sourceHeight) {
  // Scales the source rectangle to the size of the target rectangle and smooths the pixels on the
  // way.
  CALL_LATE_LIBRARY(gdImageCopyResampled, target, source, targetX, targetY, sourceX, sourceY, targetWidth, targetHeight,
                    sourceWidth, sourceHeight);
}

// --- Colors
int gdImageColorAllocate(gdImagePtr image, int red, int green, int blue) {
  // In a palette image the first color allocated becomes the background, and the result is -1 once
  // the palette is full.
  CALL_LATE_LIBRARY(gdImageColorAllocate, image, red, green, blue);
}
int gdImageColorClosest(gdImagePtr image, int red, int green, int blue) {
  CALL_LATE_LIBRARY(gdImageColorClosest, image, red, green, blue);
}
void gdImageColorTransparent(gdImagePtr image, int color) {
  CALL_LATE_LIBRARY(gdImageColorTransparent, image, color);
}
int gdImageGetTrueColorPixel(gdImagePtr image, int x, int y) {
  // Translates palette entries into true color values, so callers can treat both kinds of image
  // alike.
  CALL_LATE_LIBRARY(gdImageGetTrueColorPixel, image, x, y);
}
void gdImageSetAntiAliased(gdImagePtr image, int color) {
  // Only stores the color; lines are smoothed when they are then drawn with gdAntiAliased as their
  // color.
  CALL_LATE_LIBRARY(gdImageSetAntiAliased, image, color);
}

// With blending on, a drawn color mixes with the pixel below it; with blending off, it replaces
// the pixel together with its alpha value.
void gdImageAlphaBlending(gdImagePtr image, int blending) {
  CALL_LATE_LIBRARY(gdImageAlphaBlending, image, blending);
}
void gdImageSaveAlpha(gdImagePtr image, int save) {
  // Concerns writing, not drawing: alpha values reach a PNG only when this is on.
  CALL_LATE_LIBRARY(gdImageSaveAlpha, image, save);
}

// --- Shapes
void gdImageSetPixel(gdImagePtr image, int x, int y, int color) {
  CALL_LATE_LIBRARY(gdImageSetPixel, image, x, y, color);
}
void gdImageLine(gdImagePtr image, int x1, int y1, int x2, int y2, int color) {
  CALL_LATE_LIBRARY(gdImageLine, image, x1, y1, x2, y2, color);
}
void gdImageRectangle(gdImagePtr image, int x1, int y1, int x2, int y2, int color) {
  CALL_LATE_LIBRARY(gdImageRectangle, image, x1, y1, x2, y2, color);
}
void gdImageFilledRectangle(gdImagePtr image, int x1, int y1, int x2, int y2, int color) {
  CALL_LATE_LIBRARY(gdImageFilledRectangle, image, x1, y1, x2, y2, color);
}
void gdImagePolygon(gdImagePtr image, gdPointPtr points, int count, int color) {
  CALL_LATE_LIBRARY(gdImagePolygon, image, points, count, color);
}
void gdImageFilledPolygon(gdImagePtr image, gdPointPtr points, int count, int color) {
  CALL_LATE_LIBRARY(gdImageFilledPolygon, image, points, count, color);
}
void gdImageFilledArc(gdImagePtr image, int x, int y, int width, int height, int start, int end, int color, int style) {
  // Angles are degrees, running clockwise from three o'clock; width and height are whole
  // diameters.
  CALL_LATE_LIBRARY(gdImageFilledArc, image, x, y, width, height, start, end, color, style);
}

// --- Texts
gdFontPtr gdFontGetSmall() {
  CALL_LATE_LIBRARY(gdFontGetSmall);
}
void gdImageString(gdImagePtr image, gdFontPtr font, int x, int y, unsigned char* text, int color) {
  CALL_LATE_LIBRARY(gdImageString, image, font, x, y, text, color);
}
void gdImageStringUp(gdImagePtr image, gdFontPtr font, int x, int y, unsigned char* text, int color) {
  CALL_LATE_LIBRARY(gdImageStringUp, image, font, x, y, text, color);
}
int gdFTUseFontConfig(int use) {
  // Nonzero makes gdImageStringFT take font names as fontconfig patterns.
  CALL_LATE_LIBRARY(gdFTUseFontConfig, use);
}
// Returns null on success and an error text otherwise. The angle is in radians, and box receives
// the four corners as eight numbers; with a null image the text is only measured.
char* gdImageStringFT(gdImagePtr image, int* box, int color, const char* font, double size, double angle, int x, int y,
                      const char* text) {
  CALL_LATE_LIBRARY(gdImageStringFT, image, box, color, font, size, angle, x, y, text);
}
