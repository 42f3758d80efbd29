/*
 * Runs scripts that draw on a gd image, save it and read it back, and checks the outcome pixel by
 * pixel or in the bytes of the files. The constructor leaves a white canvas in volatile.i and a
 * scratch path in volatile.d, and the scripts work on those two nodes. What one script draws,
 * saves or replaces is what the next one finds, so the order of the steps within a test matters.
 * Writing an image to disk also uses it up, which is why scripts read the file again before they
 * look at pixels.
 */
#include <gd.h>

#include "script/builtins_fixture.h"
#include "support/scratch_directory.h"

class BuiltinsImagesTest : public BuiltinsTest {
 protected:
  // The path is appended to file names without a separator, as in volatile.d . 'b.gif', so it has
  // to end with one. The rectangle ends at 59, 39 because its corners belong to it: columns 0 to
  // 59 are the 60 of the image.
  BuiltinsImagesTest() {
    SetNodeString(state.volatileNode, "d", directory.Path());
    // A white image of 60 x 40 pixels and the colours red and blue.
    Run("volatile.i = create_image(60, 40); volatile.red = allocate_image_color(volatile.i, 255, 0, 0);"
        "volatile.blue = allocate_image_color(volatile.i, 0, 0, 255);"
        "add_rectangle_to_image(volatile.i, 16777215, 0, 0, 59, 39, 'true')");
  }
  // What the pixels of the image at these places show: R, B, "." for white, "?" for anything else.
  std::string Pixels(std::initializer_list<std::pair<int, int>> places) {
    std::string result;
    for (auto [x, y] : places) {
      // One script runs for each pixel, and its result is the colour as a decimal text.
      std::string color = Run("get_image_pixel(volatile.i, " + std::to_string(x) + ", " + std::to_string(y) + ")");
      // Red is 255 * 65536 = 16711680, blue is 255, and white is all three parts at 255, 16777215.
      result += color == "16711680" ? 'R' : color == "255" ? 'B' : color == "16777215" ? '.' : '?';
    }
    return result;
  }

  // A member is built before the body of the constructor runs, which already needs the path.
  ScratchDirectory directory;
};

// The shapes pile up on one canvas, so each takes a place that the earlier ones left white.
TEST_F(BuiltinsImagesTest, Draws) {
  Run("add_rectangle_to_image(volatile.i, volatile.red, 2, 2, 10, 10, 't')");
  // The corner 10, 10 is still red and 11, 10 is not: the second corner is part of the rectangle.
  EXPECT_EQ(Pixels({{2, 2}, {6, 6}, {10, 10}, {11, 10}}), "R.R.");
  Run("add_line_to_image(volatile.i, volatile.blue, 15, 5, 25, 5)");
  EXPECT_EQ(Pixels({{20, 5}, {20, 8}}), "B.");
  // A quarter of a pie, from the right clockwise; then the arc alone.
  Run("add_arc_to_image(volatile.i, volatile.red, 20, 20, 20, 20, 0, 90, 't')");
  // A width of 20 is a radius of 10. The place 24, 24 lies 4 right of and 4 below the centre,
  // inside the quarter, since y grows downwards; the other two lie in the quarters to its left and
  // above.
  EXPECT_EQ(Pixels({{24, 24}, {16, 24}, {24, 16}}), "R..");
  Run("add_arc_to_image(volatile.i, volatile.blue, 45, 20, 20, 20, 0, 360, false)");
  // The circle around 45, 20 passes through 45, 10, its top, and leaves its centre white.
  EXPECT_EQ(Pixels({{45, 20}, {45, 10}}), ".B");
  // The corners are the subnodes of the named node, here a triangle of 2, 20 and 10, 20 and 2, 35.
  // The node in the second call has none.
  Run("volatile.p.a.x = 2; volatile.p.a.y = 20; volatile.p.b.x = 10; volatile.p.b.y = 20; volatile.p.c.x = 2;"
      "volatile.p.c.y = 35; add_polygon_to_image(volatile.i, volatile.blue, 'volatile.p', true);"
      "volatile.none = ''; add_polygon_to_image(volatile.i, volatile.blue, 'volatile.none', true)");
  // The slanted side is at about x = 7.9 in row 24, so 4 is inside; in row 33 it is at about 3.1,
  // so 9 is outside.
  EXPECT_EQ(Pixels({{4, 24}, {9, 33}}), "B.");
}

TEST_F(BuiltinsImagesTest, WritesAndReadsFiles) {
  // The entries build on each other. Neither 'Png' nor the ending .PNG has to be in lower case,
  // and nothing here makes the directory pictures beforehand. Shrinking 60 x 40 to 6 x 4 turns
  // each block of 10 x 10 pixels into one: the red square becomes pixel 0, 0 and the white block
  // from 50, 30 becomes pixel 5, 3.
  ExpectValues({
      {"get_image_width(volatile.i) . 'x' . get_image_height(volatile.i)", "60x40"},
      {"add_rectangle_to_image(volatile.i, volatile.red, 0, 0, 9, 9, 'true');"
       "add_rectangle_to_image(volatile.i, 255 * 65536 + 255 * 256 + 254, 20, 0, 29, 9, 'true');"
       "write_image_to_disk(volatile.i, volatile.d . 'pictures/a.PNG', 'Png')",
       ""},
      {"volatile.i = read_image_from_disk(volatile.d . 'pictures/a.PNG'); get_image_pixel(volatile.i, 5, 5)",
       "16711680"},
      // The first image is read, the second one drawn into.
      {"volatile.small = create_image(6, 4);"
       "copy_image_resampled(volatile.i, volatile.small, 0, 0, 0, 0, 6, 4, 60, 40);"
       "get_image_pixel(volatile.small, 0, 0) . ' ' . get_image_pixel(volatile.small, 5, 3)",
       "16711680 16777215"},
      {"write_image_to_disk(volatile.small, volatile.d . 'b.gif', 'gif');"
       "get_image_width(read_image_from_disk(volatile.d . 'b.gif'))",
       "6"},
  });
  // The names of PNG chunks are not compressed, so a search of the raw bytes finds them.
  EXPECT_NE(directory.Read("pictures/a.PNG").find("tRNS"), std::string::npos);  // nearly white is transparent
}

// The file is made with gd itself, so that the alpha of each pixel is known. gd counts from 0,
// opaque, to 127, transparent; the script sees 1 and 254 for these.
TEST_F(BuiltinsImagesTest, TellsTheTransparencyOfPixels) {
  gdImage* image = gdImageCreateTrueColor(2, 1);
  // With blending on, gd would mix the transparent pixel into the background instead of storing
  // its alpha.
  gdImageAlphaBlending(image, 0);
  // Without this gd leaves the alpha channel out of the PNG.
  gdImageSaveAlpha(image, 1);
  gdImageSetPixel(image, 0, 0, gdTrueColorAlpha(0, 9, 9, gdAlphaTransparent));
  gdImageSetPixel(image, 1, 0, gdTrueColor(200, 0, 0));
  FILE* file = fopen((directory + "a.png").c_str(), "wb");
  gdImagePng(image, file);
  // Closing flushes the file, which the script below opens by its name.
  fclose(file);
  gdImageDestroy(image);
  ExpectValues(
      {{"volatile.i = read_image_from_disk(volatile.d . 'a.png');"
        "get_image_pixel_transparency(volatile.i, 0, 0) . ' ' . get_image_pixel_transparency(volatile.i, 1, 0)",
        "254 1"}});
}

TEST_F(BuiltinsImagesTest, RefusesWhatIsNoImageFontOrFormat) {
  directory.Write("broken.png", "no picture");
  // The file exists, so the errors about it come from its format and not from a missing file.
  directory.Write("kept.jpeg", "photo");
  // Content that is no picture gives 0 and no error, and 0 is then refused as an image by the
  // first entry below.
  ExpectValues({{"read_image_from_disk(volatile.d . 'broken.png')", "0"}});
  // Some of the expected texts are just the start of a message. The second entry uses up the image
  // of the constructor, so the fourth creates another.
  ExpectErrors({
      {"get_image_width(0)", "There is no image '0' in get_image_width()"},
      {"write_image_to_disk(volatile.i, volatile.d . 'a.png', 'png'); get_image_width(volatile.i)",
       "There is no image"},
      {"create_image(0, 5)", "Can't create an image of 0 x 5 pixels"},
      {"volatile.i = create_image(5, 5); write_image_to_disk(volatile.i, volatile.d . 'kept.jpeg', 'jpeg')",
       "Unknown format in write_image_to_disk(): 'jpeg'"},
      {"read_image_from_disk(volatile.d . 'kept.jpeg')",
       "Cannot infer format in read_image_from_disk(); extention must be .gif or .png, but filename is: '"},
      {"add_freetype_text_to_image(volatile.i, 0, 'none.ttf', 10, 0, 0, 0, 'x')",
       "Error in add_freetype_text_to_image(): "},
      {"add_freetype_text_to_image(volatile.i, 0, 'x/../../Fonts/a.ttf', 10, 0, 0, 0, 'x')",
       "Error in add_freetype_text_to_image(): 'x/../../Fonts/a.ttf' is not the name of a file in the Fonts directory"},
  });
  // The format has to be refused before the file is opened for writing, or its old content would
  // be lost.
  EXPECT_EQ(directory.Read("kept.jpeg"), "photo");
}
