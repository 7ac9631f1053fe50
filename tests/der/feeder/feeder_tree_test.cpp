#include "der/feeder/feeder_tree.h"

#include <gtest/gtest.h>

#include "der/feeder/result.h"

namespace {

using namespace der;

struct Drawn {
  std::string source;
  std::vector<std::string> buses;
  std::vector<std::pair<std::string, std::string>> lines, transformers;
};

Feeder feeder_of(const Drawn& drawn) {
  Feeder feeder{.source = drawn.source};
  for (const auto& name : drawn.buses) feeder.add_bus(name, 20);
  for (const auto& [frm, to] : drawn.lines) feeder.add_line({.frm = frm, .to = to});
  for (const auto& [frm, to] : drawn.transformers) {
    feeder.add_transformer({.frm = frm, .to = to, .name = frm == "b" ? "T1" : ""});
  }
  return feeder;
}

TEST(FeederTree, FollowsTheTreeAndNotTheDrawing) {
  for (const auto& first : {std::pair("s", "a"), std::pair("a", "s")}) {
    const Feeder feeder =
        feeder_of({"s", {"c", "s", "a", "b"}, {first, {"a", "c"}, {"s", "b"}}, {}});
    const FeederTree tree(feeder);
    EXPECT_EQ(tree.order, (std::vector<int>{1, 2, 3, 0}));
    EXPECT_EQ(tree.parent[0], 2);
    EXPECT_EQ(tree.parent_branch[0], 1);
    EXPECT_EQ(tree.parent[1], std::nullopt);
    EXPECT_EQ(tree.parent_branch[3], 2);
  }
}

TEST(FeederTree, SaysWhyAFeederIsNoTree) {
  struct Case {
    Drawn drawn;
    std::string message;
  };
  const std::string loop = " (il en faut n - 1 ; ouvrir les boucles)";
  const Case cases[] = {
      {{"x", {"s"}, {{"s", "y"}}, {}}, "noeud source x inconnu"},
      {{"s", {"s", "a", "b"}, {{"s", "a"}, {"a", "b"}, {"b", "z"}}, {}},
       "réseau non radial : 3 branches pour 3 noeuds" + loop},
      {{"s", {"s", "a", "b"}, {{"s", "a"}, {"y", "z"}}, {}}, "branche y-z : noeud y inconnu"},
      {{"s", {"s", "a", "b"}, {{"s", "b"}}, {{"a", "b"}}},
       "transformateur a alimenté par son secondaire"},
      {{"s", {"s", "b"}, {}, {{"b", "s"}}}, "transformateur T1 alimenté par son secondaire"},
      {{"s", {"s", "a", "b", "c"}, {{"s", "a"}, {"b", "c"}, {"c", "b"}}, {}},
       "noeuds non alimentés : ['b', 'c']"},
      {{"s", {"s", "a"}, {{"s", "s"}}, {}}, "noeuds non alimentés : ['a']"},
  };
  for (const Case& c : cases) {
    try {
      const FeederTree tree(feeder_of(c.drawn));
      ADD_FAILURE() << c.message;
    } catch (const LoadFlowError& error) {
      EXPECT_EQ(error.what(), c.message);
    }
  }
}

}  // namespace
