#include "platform/secrets.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

TEST(Secrets, FingerprintsAreSha256) {
  // The example of FIPS 180-2.
  EXPECT_EQ(secrets::sha256("abc"),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Secrets, TokensAreLongAndNeverTheSame) {
  const std::string token = secrets::random_token();
  EXPECT_EQ(token.size(), 43u);
  EXPECT_EQ(
      token.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"),
      std::string::npos);
  EXPECT_NE(token, secrets::random_token());
}

TEST(Secrets, TheEnvironmentKeepsNoTrace) {
  setenv("TEST_TOKEN", "s3cret", 1);
  const char* place = std::getenv("TEST_TOKEN");
  EXPECT_EQ(secrets::take_from_environment("TEST_TOKEN"), "s3cret");
  EXPECT_EQ(std::string(place, 6), std::string(6, '\0'));
  EXPECT_EQ(std::getenv("TEST_TOKEN"), nullptr);
  EXPECT_EQ(secrets::take_from_environment("TEST_TOKEN"), "");
}

}  // namespace
