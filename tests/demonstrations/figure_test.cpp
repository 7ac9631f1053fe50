#include "demonstrations/figure.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "folder.h"
#include "platform/files.h"

namespace {

TEST(Figure, HoldingValuesLastUntilTheNext) {
  const figures::Curve steps = figures::held({.x = {0, 1, 2}, .y = {5, 7, 6}, .base = {0, 1, 2}});
  EXPECT_EQ(steps.x, (Series{0, 1, 1, 2, 2, 3}));
  EXPECT_EQ(steps.y, (Series{5, 5, 7, 7, 6, 6}));
  EXPECT_EQ(steps.base, (Series{0, 0, 1, 1, 2, 2}));
}

TEST(Figure, IsAPngOfItsSize) {
  const Folder folder;
  const figures::Panel panel = {.y_label = "d'août",
                                .curves = {{{0, 1, 2}, {1, 2, NAN}, "`x` {a_b}'"}}};
  figures::save({.height_px = 700, .x_label = "°C", .panels = {panel, panel}},
                folder / "l'été `a`/b", "c.png");
  const std::string png = files::read(folder / "l'été `a`/b/c.png");
  ASSERT_GT(png.size(), 1000u);
  EXPECT_EQ(png.substr(1, 3), "PNG");
  EXPECT_EQ(png.substr(16, 8), std::string("\0\0\3\x70\0\0\2\xBC", 8));  // 880 x 700
}

TEST(Figure, ThatCannotBeDrawnOrWrittenIsAnError) {
  const Folder folder;
  testing::internal::CaptureStderr();
  EXPECT_THROW(figures::save({.height_px = 700, .panels = {{"y", {{{0}, {0}, "", "nonsense"}}}}},
                             folder / "a", "b.png"),
               std::runtime_error);
  EXPECT_FALSE(std::filesystem::exists(folder / "a/b.png"));
  EXPECT_NE(testing::internal::GetCapturedStderr(), "");
  EXPECT_THROW(
      figures::save({.height_px = 700, .panels = {{"y", {{{0, 1}, {0, 1}}}}}}, "/dev", "full"),
      std::system_error);
}

}  // namespace
