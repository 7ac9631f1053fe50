#include "bridge/drawing/profile.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

using Series = std::vector<double>;

TEST(Profile, HasOneNumberForEachStep) {
  EXPECT_EQ(profile({}, 24), std::nullopt);
  EXPECT_EQ(profile(2.0, 3), (Series{2, 2, 2}));
  EXPECT_EQ(profile(true, 2), (Series{1, 1}));
  EXPECT_EQ(profile(Series{1, 2, 3}, 3), (Series{1, 2, 3}));
  EXPECT_EQ(profile(Series{1, 2, 3}), (Series{1, 2, 3}));
  EXPECT_EQ(profile(Series{}), Series{});
}

TEST(Profile, RefusesWhatIsNoSeriesOfThatLength) {
  for (const auto& [values, text] :
       {std::pair{Series{1, 2}, "load-profile : 2 valeurs au lieu de 3"},
        {Series{}, "load-profile : 0 valeurs au lieu de 3"}}) {
    try {
      profile(values, 3, "load-profile");
      ADD_FAILURE() << text;
    } catch (const Error& error) {
      EXPECT_EQ(error.kind(), ErrorKind::refused);
      EXPECT_STREQ(error.what(), text);
    }
  }
  for (const Value& value : {Value("1,5"), Value("nan"), Value(Series{1, NAN})}) {
    try {
      profile(value);
      ADD_FAILURE() << value.text();
    } catch (const Error& error) {
      EXPECT_EQ(error.class_name(), "ValueError");
    }
  }
}

}  // namespace
