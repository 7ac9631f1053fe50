#include "platform/files.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <thread>
#include <vector>

#include "folder.h"

namespace {

namespace fs = std::filesystem;

const auto append = [](const std::string& content) { return content + "line\n"; };

TEST(Files, EditsAtTheSameTimeLoseNothing) {
  const Folder folder;
  const std::string path = folder / "keys";
  files::edit(path, files::Missing::is_created, append);
  std::atomic<bool> done = false;
  std::thread reader([&] {
    while (!done) {
      const std::string content = files::read(path);
      EXPECT_TRUE(content.ends_with("line\n"));
    }
  });
  std::vector<std::thread> writers;
  for (int k = 0; k < 8; ++k) {
    writers.emplace_back([&] {
      for (int n = 0; n < 10; ++n) files::edit(path, files::Missing::fails, append);
    });
  }
  for (std::thread& writer : writers) writer.join();
  done = true;
  reader.join();
  EXPECT_EQ(std::ranges::count(files::read(path), '\n'), 81);
}

TEST(Files, EditsAreSeenWholeOrNotAtAll) {
  const Folder folder;
  const std::string path = folder / "keys";
  const auto replace = [](const std::string& old) {
    return old.starts_with('a') ? std::string(300'000, 'b') : std::string(200'000, 'a');
  };
  files::edit(path, files::Missing::is_created, replace);
  std::atomic<bool> done = false;
  std::thread writer([&] {
    for (int k = 0; k < 50; ++k) files::edit(path, files::Missing::fails, replace);
    done = true;
  });
  while (!done) {
    const std::string content = files::read(path);
    EXPECT_EQ(content, std::string(content.size(), content.front()));
  }
  writer.join();

  // As little room as on a full disk.
  const std::string before = files::read(path);
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  const rlimit little{250'000, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &little);
  EXPECT_THROW(files::edit(path, files::Missing::fails, replace), std::system_error);
  setrlimit(RLIMIT_FSIZE, &usual);
  EXPECT_EQ(files::read(path), before);
}

TEST(Files, WhatIsNoRegularFileIsNotReplaced) {
  const Folder folder;
  const std::string pipe = folder / "pipe";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  EXPECT_THROW(files::edit(pipe, files::Missing::is_created, append), std::runtime_error);
  EXPECT_TRUE(fs::is_fifo(pipe));
}

TEST(Files, EditsChangeTheFileItself) {
  const Folder folder;
  const std::string path = folder / "keys", link = folder / "link";
  EXPECT_THROW(files::edit(path, files::Missing::fails, append), std::system_error);
  files::edit(path, files::Missing::is_created, append);
  EXPECT_EQ(fs::status(path).permissions(), fs::perms(0600));
  fs::create_hard_link(path, link);
  for (const char* text : {"line\nand more\n", "like\n", ""}) {
    files::edit(path, files::Missing::fails, [=](const std::string&) { return text; });
    EXPECT_EQ(files::read(link), text);
  }
}

TEST(Files, AreWrittenWholeOrNotWithoutNotice) {
  const Folder folder;
  const std::string path = folder / "result";
  files::write(path, "a long text");
  files::write(path, "short");
  EXPECT_EQ(files::read(path), "short");
  EXPECT_THROW(files::write("/dev/full", "text"), std::system_error);
  EXPECT_THROW(files::write(folder / "missing/result", "text"), std::system_error);
}

}  // namespace
