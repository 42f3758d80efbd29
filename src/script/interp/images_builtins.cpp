// Drawing of pictures for pages: graphs, gauges, counters. An image is known to scripts by its number and lives until
// it has been written to a file, or the run or request ends.

#include <gd.h>
#include <gdfonts.h>
#include <strings.h>

#include <array>
#include <filesystem>
#include <memory>
#include <vector>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "script/interp/builtin.h"
#include "script/interp/image_argument.h"
#include "script/interp/image_palette.h"
#include "script/interp/interpreter.h"

static gdImage* Image(Call& call, size_t argument) {
  ImagePointer* image = Interpreter(call.ctx).images.Find(call.Int(argument));
  if (!image) {
    throw PlainError("There is no image '" + std::string(call.Text(argument)) + "' in " + call.Name() + "()");
  }
  return image->get();
}

// Places and sizes: that many arguments, from the first one on.
template <size_t count>
static std::array<int, count> Ints(Call& call, size_t first) {
  std::array<int, count> numbers;
  for (size_t i = 0; i < count; i++) numbers[i] = call.Int(first + i);
  return numbers;
}

// 0, which stands for no image, when the library could not make one.
static Value KeepImage(Call& call, gdImage* image) {
  return image ? std::to_string(Interpreter(call.ctx).images.Add(ImagePointer(image, gdImageDestroy))) : "0";
}

static Value CreateImage(Call& call) {
  auto [width, height] = Ints<2>(call, 0);
  gdImage* image = width > 0 && height > 0 ? gdImageCreateTrueColor(width, height) : nullptr;
  if (!image) {
    throw PlainError("Can't create an image of " + std::to_string(width) + " x " + std::to_string(height) + " pixels");
  }
  // What is drawn in this colour, nearly white, is transparent in the file.
  gdImageColorTransparent(image, gdImageColorAllocate(image, 255, 255, 254));
  return KeepImage(call, image);
}

static Value AllocateColor(Call& call) {
  gdImage* image = Image(call, 0);
  auto [red, green, blue] = Ints<3>(call, 1);
  return std::to_string(gdImageColorAllocate(image, red, green, blue));
}

static Value AddText(Call& call) {
  gdImage* image = Image(call, 0);
  auto [color, x, y] = Ints<3>(call, 1);
  std::string text(call.Text(4));
  auto* characters = reinterpret_cast<unsigned char*>(text.data());
  auto draw = call.Text(5) == "up" ? gdImageStringUp : gdImageString;
  draw(image, gdFontGetSmall(), x, y, characters, color);
  return {};
}

// The file of a font. Its name may come from a request, so it must not lead out of the folder.
static std::string FontPath(Call&, std::string_view font) {
  std::filesystem::path name = std::filesystem::path(font).relative_path().lexically_normal();
  if (name.empty() || *name.begin() == "..") {
    throw PlainError("Error in add_freetype_text_to_image(): '" + std::string(font) +
                     "' is not the name of a file in the Fonts directory");
  }
  return std::string(GetLogAnalysisInfoDirectory()) + "Fonts/" + name.string();
}

static Value AddFreetypeText(Call& call) {
  gdImage* image = Image(call, 0);
  int color = call.Int(1);
  std::string font = FontPath(call, call.Text(2));
  double size = call.Float(3);
  double angle = call.Float(4);
  auto [x, y] = Ints<2>(call, 5);
  std::string text(call.Text(7));
  gdFTUseFontConfig(0);  // the font is a file
  int boundingBox[8];
  const char* error = gdImageStringFT(image, boundingBox, color, font.data(), size, angle, x, y, text.data());
  if (error) throw PlainError(std::string("Error in add_freetype_text_to_image(): ") + error);
  return {};
}

static Value AddRectangle(Call& call) {
  gdImage* image = Image(call, 0);
  auto [color, left, top, right, bottom] = Ints<5>(call, 1);
  auto draw = call.Text(6) == "true" ? gdImageFilledRectangle : gdImageRectangle;
  draw(image, left, top, right, bottom, color);
  return {};
}

static Value AddLine(Call& call) {
  gdImage* image = Image(call, 0);
  auto [color, x1, y1, x2, y2] = Ints<5>(call, 1);
  gdImageSetAntiAliased(image, color);
  gdImageLine(image, x1, y1, x2, y2, gdAntiAliased);
  return {};
}

// A slice of a pie, or without filling the arc alone; the angles are degrees, clockwise from the right.
static Value AddArc(Call& call) {
  gdImage* image = Image(call, 0);
  auto [color, x, y, width, height, start, end] = Ints<7>(call, 1);
  int style = call.Bool(8) ? gdArc : gdNoFill;
  gdImageSetAntiAliased(image, color);
  gdImageFilledArc(image, x, y, width, height, start, end, gdAntiAliased, style);
  return {};
}

static Value AddPolygon(Call& call) {
  gdImage* image = Image(call, 0);
  int color = call.Int(1);
  std::vector<gdPoint> points;
  for (ConfigNode* point : call.Node(2)->Subnodes()) {
    points.push_back({GetNodeInt(point, "x"), GetNodeInt(point, "y")});
  }
  auto draw = call.Bool(3) ? gdImageFilledPolygon : gdImagePolygon;
  gdImageSetAntiAliased(image, color);
  draw(image, points.data(), static_cast<int>(points.size()), gdAntiAliased);
  return {};
}

// Scripts pass the image to read from first and the one to draw into second, although the names of the arguments say
// otherwise. The places and sizes follow in the order x and y in the target, x and y in the source, then the sizes.
static Value CopyResampled(Call& call) {
  gdImage* source = Image(call, 0);
  gdImage* target = Image(call, 1);
  auto [targetX, targetY, sourceX, sourceY, targetWidth, targetHeight, sourceWidth, sourceHeight] = Ints<8>(call, 2);
  gdImageCopyResampled(target, source, targetX, targetY, sourceX, sourceY, targetWidth, targetHeight, sourceWidth,
                       sourceHeight);
  return {};
}

static int Pixel(Call& call) {
  gdImage* image = Image(call, 0);
  auto [x, y] = Ints<2>(call, 1);
  return gdImageGetTrueColorPixel(image, x, y);
}

static Value GetPixel(Call& call) {
  return Pixel(call) & 0xFFFFFF;
}

// From 0, opaque, to 255. The library keeps 7 bits of it, above the 24 of the colour.
static Value GetPixelTransparency(Call& call) {
  return static_cast<int32_t>(static_cast<uint32_t>(Pixel(call)) >> 23);
}

static Value GetWidth(Call& call) {
  return gdImageSX(Image(call, 0));
}

static Value GetHeight(Call& call) {
  return gdImageSY(Image(call, 0));
}

static Value ReadImage(Call& call) {
  sstring path = std::string(call.Text(0));
  ScopedFile file(path, "rb");
  sstring lowered = path;
  lowered = ToLowerASCII(lowered);
  if (lowered.ends_with(".png")) return KeepImage(call, gdImageCreateFromPng(file));
  if (lowered.ends_with(".gif")) return KeepImage(call, gdImageCreateFromGif(file));
  throw PlainError("Cannot infer format in read_image_from_disk(); extention must be .gif or .png, but filename is: '" +
                   path + "'");
}

static std::string TakeImage(Call& call, size_t argument, void* (*encode)(gdImage*, int*)) {
  int size = 0;
  gdImage* image = Image(call, argument);
  const ImagePointer small = CopyWithPalette(image);
  void* data = encode(small ? small.get() : image, &size);
  if (!data) throw PlainError("Can't make a picture file of an image");
  std::string bytes(static_cast<const char*>(data), static_cast<size_t>(size));
  gdFree(data);
  Interpreter(call.ctx).images.Remove(call.Int(argument));
  return bytes;
}

static Value WriteImage(Call& call) {
  RunContext& ctx = call.ctx;
  const sstring path = std::string(call.Text(1));
  const std::string format(call.Text(2));
  const bool isGif = strcasecmp(format.c_str(), "gif") == 0;
  if (!isGif && strcasecmp(format.c_str(), "png") != 0) {
    throw PlainError("Unknown format in write_image_to_disk(): '" + format + "'");
  }
  const unsigned permissions = PermissionsOption(ctx, "security.server_directory_permissions");
  const std::string reports(OptionText(ctx.processState.volatileNode, "report_directory"));
  if (!reports.empty() && path.starts_with(reports + "/")) {
    CreateParentDirectoriesIn(reports, path.substr(reports.size() + 1), permissions);
  } else {
    CreateParentDirectories(path, permissions);
  }
  WriteTemporaryFile(TakeImage(call, 0, isGif ? gdImageGifPtr : gdImagePngPtr), path);
  return {};
}

std::string TakeImageAsPng(Call& call, size_t argument) {
  return TakeImage(call, argument, gdImagePngPtr);
}

static const BuiltinFamily imagesBuiltins{
    {"create_image", CreateImage},
    {"allocate_image_color", AllocateColor},
    {"add_text_to_image", AddText},
    {"add_freetype_text_to_image", AddFreetypeText},
    {"add_rectangle_to_image", AddRectangle},
    {"add_line_to_image", AddLine},
    {"add_arc_to_image", AddArc},
    {"add_polygon_to_image", AddPolygon},
    {"copy_image_resampled", CopyResampled},
    {"get_image_pixel", GetPixel},
    {"get_image_pixel_transparency", GetPixelTransparency},
    {"get_image_width", GetWidth},
    {"get_image_height", GetHeight},
    {"read_image_from_disk", ReadImage},
    {"write_image_to_disk", WriteImage},
};
