#include "server/access_keys.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/error.h"
#include "folder.h"
#include "platform/secrets.h"

namespace {

class AccessKeysTest : public testing::Test {
 protected:
  void write(const std::string& content) { std::ofstream(file_, std::ios::binary) << content; }

  Folder folder_;
  std::string file_ = folder_ / "keys";
};

TEST_F(AccessKeysTest, LinesAndTheirVerdicts) {
  const std::string print = secrets::sha256("key");
  struct Case {
    std::string lines, message;
  };
  for (const Case& c : {Case{print + ";Nord", "clé valide : Nord"},
                        {" " + print + " ; Nord ;; oui ;x", "clé valide : Nord"},
                        {"# note\r" + print + ";Nord;;\r\n", "clé valide : Nord"},
                        {print + ";Nord;2999-01-31;1", "clé valide : Nord, expire le 2999-01-31"},
                        {print + ";Nord;2020-02-29;1", "clé d'accès expirée le 2020-02-29 (Nord)"},
                        {print + ";Nord;31/12/2999", "clé d'accès expirée le 0001-01-01 (Nord)"},
                        {print + ";Nord;2999-02-29", "clé d'accès expirée le 0001-01-01 (Nord)"},
                        {print + ";Nord;2020-01-01;0", "clé d'accès révoquée (Nord)"},
                        {print + ";A;;1\n" + print + ";B;;0", "clé d'accès révoquée (B)"},
                        {print, "clé d'accès invalide"},
                        {print.substr(1) + ";Nord", "clé d'accès invalide"},
                        {"\uFEFF" + print + ";Nord", "clé d'accès invalide"},
                        {"", "clé d'accès invalide"}}) {
    write(c.lines);
    const AccessKeys::Verdict verdict = AccessKeys(file_).check(" key ");
    EXPECT_EQ(verdict.message, c.message) << c.lines;
    EXPECT_EQ(verdict.accepted, c.message.starts_with("clé valide"));
  }
}

TEST_F(AccessKeysTest, TheLastDayCounts) {
  const std::time_t now = std::time(nullptr);
  char today[11], yesterday[11];
  const std::time_t before = now - 36 * 3600;
  std::strftime(today, sizeof today, "%F", std::localtime(&now));
  std::strftime(yesterday, sizeof yesterday, "%F", std::localtime(&before));
  EXPECT_TRUE(AccessKeys(file_).check(access_keys::new_key(file_, "A", today)).accepted);
  EXPECT_FALSE(AccessKeys(file_).check(access_keys::new_key(file_, "A", yesterday)).accepted);
}

TEST_F(AccessKeysTest, AQuickRevocationCounts) {
  AccessKeys keys(file_);
  EXPECT_EQ(keys.check("key").message, "clé d'accès invalide");
  const std::string key = access_keys::new_key(file_, "Nord", "");
  EXPECT_TRUE(keys.check(key).accepted);
  // Nothing but one digit changes, in place and within one step of the file's clock.
  std::string content = files::read(file_);
  content[content.size() - 2] = '0';
  write(content);
  EXPECT_EQ(keys.check(key).message, "clé d'accès révoquée (Nord)");
  std::filesystem::remove(file_);
  EXPECT_EQ(keys.check(key).message, "clé d'accès invalide");
}

TEST_F(AccessKeysTest, NobodyIsLetInWhileTheFileCannotBeRead) {
  write(secrets::sha256("key") + ";Nord\n");
  AccessKeys keys(file_);
  EXPECT_TRUE(keys.check("key").accepted);
  write(secrets::sha256("key") + ";Soci\xe9t\xe9\n");
  EXPECT_THROW(keys.check("key"), Error);
  EXPECT_THROW(keys.check("key"), Error);
}

TEST_F(AccessKeysTest, KeysAreAddedRevokedAndReactivated) {
  write("# note\nold line without end");
  std::filesystem::permissions(file_, std::filesystem::perms(0644));
  const std::string first = access_keys::new_key(file_, " Nord;\nEst ", "2999-12-31");
  const std::string second = access_keys::new_key(file_, "Nord, Est", "");
  EXPECT_EQ(first.size(), 48u);
  EXPECT_EQ(files::read(file_), "# note\nold line without end\n" + secrets::sha256(first) +
                                    ";Nord, Est;2999-12-31;1\n" + secrets::sha256(second) +
                                    ";Nord, Est;;1\n");
  EXPECT_EQ(access_keys::set_active(file_, "Nord, Est ", false), 2);
  EXPECT_EQ(access_keys::set_active(file_, "nord, est", true), 0);
  const auto keys = access_keys::list_keys(file_);
  ASSERT_EQ(keys.size(), 2u);
  EXPECT_FALSE(keys[0].active || keys[1].active);
  EXPECT_EQ(access_keys::set_active(file_, "Nord, Est", true), 2);
  EXPECT_TRUE(AccessKeys(file_).check(first).accepted);
  EXPECT_EQ(std::filesystem::status(file_).permissions(), std::filesystem::perms(0600));
}

TEST_F(AccessKeysTest, ChangesAreSeenUnderTheOtherNamesOfTheFile) {
  access_keys::new_key(file_, "Nord", "");
  const std::string other = folder_ / "other";
  std::filesystem::create_hard_link(file_, other);
  AccessKeys keys(other);
  const std::string key = access_keys::new_key(file_, "Nord", "");
  EXPECT_TRUE(keys.check(key).accepted);
  access_keys::set_active(file_, "Nord", false);
  EXPECT_EQ(keys.check(key).message, "clé d'accès révoquée (Nord)");
}

TEST_F(AccessKeysTest, WhatCannotBeStoredChangesNothing) {
  EXPECT_THROW(access_keys::new_key(file_, "Nord", "31/12/2026"), Error);
  EXPECT_THROW(access_keys::new_key(file_, "Soci\xe9t\xe9", ""), Error);
  EXPECT_FALSE(std::filesystem::exists(file_));
  EXPECT_THROW(access_keys::set_active(file_, "Nord", false), std::system_error);
  EXPECT_TRUE(access_keys::list_keys(file_).empty());
}

TEST(ExtractKey, TakesTheFirstWholeElementOut) {
  struct Case {
    std::string text, key, rest;
  };
  const std::string many = [] {
    std::string text;
    for (int k = 0; k < 2'000'000; ++k) text += "<api-key>";
    return text;
  }();
  for (const Case& c : {Case{"a<api-key>k1</api-key>\nb", "k1", "a\nb"},
                        {"<api-key>\n\u00a0k1 </api-key>", "k1", ""},
                        {"<api-key></api-key>b", "", "b"},
                        {"<api-key>k 1</api-key>", "", "<api-key>k 1</api-key>"},
                        {"<api-key><api-key>k1</api-key><api-key>k2</api-key>", "k1",
                         "<api-key><api-key>k2</api-key>"},
                        {"<api-key>k1", "", "<api-key>k1"},
                        {many, "", many}}) {
    const auto [key, rest] = access_keys::extract_key(c.text);
    EXPECT_EQ(key, c.key);
    EXPECT_TRUE(rest == c.rest);
  }
}

}  // namespace
