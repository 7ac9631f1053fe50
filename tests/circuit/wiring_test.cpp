#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "circuits.h"

namespace {

/// Joining as it is defined, pair by pair: every terminal has its own list of the others.
class WrittenOut {
 public:
  explicit WrittenOut(int size) : lists_(size) {}

  void connect(int a, int b) {
    std::vector<int> merged{a};
    const auto append = [&](int x) {
      if (std::find(merged.begin(), merged.end(), x) == merged.end()) merged.push_back(x);
    };
    for (const int x : lists_[a]) append(x);
    append(b);
    for (const int x : lists_[b]) append(x);
    for (const int p : merged) {
      for (const int q : merged) {
        auto& list = lists_[p];
        if (q != p && std::find(list.begin(), list.end(), q) == list.end()) list.push_back(q);
      }
    }
  }

  void disconnect(int a) {
    for (const int other : lists_[a]) std::erase(lists_[other], a);
    lists_[a].clear();
  }

  const std::vector<int>& view(int a) const { return lists_[a]; }

  std::vector<int> search(int start) const {
    std::vector<int> found, stack{start};
    while (!stack.empty()) {
      const int x = stack.back();
      stack.pop_back();
      if (std::find(found.begin(), found.end(), x) != found.end()) continue;
      found.push_back(x);
      for (const int other : lists_[x]) {
        if (std::find(found.begin(), found.end(), other) == found.end()) stack.push_back(other);
      }
    }
    return found;
  }

 private:
  std::vector<std::vector<int>> lists_;
};

TEST(Wiring, JoinsAndSearchesAsIfEveryListWereWrittenOut) {
  std::mt19937 random(7);
  for (int round = 0; round < 500; ++round) {
    const int size = 2 + round % 12;
    Network network;
    std::vector<Port*> ports;
    for (int k = 0; k < size; ++k) ports.push_back(&network.add("Resistor").portIn);
    WrittenOut expected(size);
    const auto number = [&](const Port* port) {
      return static_cast<int>(std::find(ports.begin(), ports.end(), port) - ports.begin());
    };
    for (int step = 0; step < 2 * size; ++step) {
      const int a = static_cast<int>(random() % size);
      const int b = static_cast<int>(random() % size);
      if (random() % 8 == 0) {
        ports[a]->disconnect();
        expected.disconnect(a);
      } else {
        ports[a]->connect(*ports[b]);
        expected.connect(a, b);
      }
    }
    network.findNodes();
    for (int k = 0; k < size; ++k) {
      std::vector<int> view;
      for (const Port* port : ports[k]->connectedPorts()) view.push_back(number(port));
      ASSERT_EQ(view, expected.view(k)) << "round " << round;
      if (!ports[k]->numNode || network.nodes[*ports[k]->numNode] != ports[k]) continue;
      std::vector<int> junction;
      for (const Port* port : network.portsOfNode(*ports[k]->numNode))
        junction.push_back(number(port));
      ASSERT_EQ(junction, expected.search(k)) << "round " << round;
    }
  }
}

// Terminals joined one to the next, as wires are drawn, must not cost the square of their number.
TEST(Wiring, LongJunctions) {
  constexpr int size = 200000;
  Network network;
  Port* last = nullptr;
  for (int k = 0; k < size; ++k) {
    Port& port = network.add("Resistor").portIn;
    if (last) last->connect(port);
    last = &port;
  }
  network.findNodes();
  EXPECT_EQ(network.numNodes, 1);
  EXPECT_EQ(network.portsOfNode(0).size(), static_cast<std::size_t>(size));
  EXPECT_EQ(last->connectedPorts().size(), static_cast<std::size_t>(size - 1));
}

}  // namespace
