#include "circuit/wiring.h"

#include <algorithm>

int Wiring::add(Port& port) {
  const int seat = static_cast<int>(nodes_.size());
  nodes_.push_back({.port = &port});
  above_.push_back(seat);
  places_current_ = false;
  return seat;
}

int Wiring::root(int seat) {
  while (above_[seat] != seat) {
    above_[seat] = above_[above_[seat]];
    seat = above_[seat];
  }
  return seat;
}

void Wiring::connect(int a, int b) {
  const int side_a = root(a);
  const int side_b = root(b);
  if (side_a == side_b) return;
  const int joined = static_cast<int>(nodes_.size());
  nodes_.push_back({.part = {side_a, side_b},
                    .through = {a, b},
                    .size = nodes_[side_a].size + nodes_[side_b].size});
  above_.push_back(joined);
  for (const int side : {side_a, side_b}) {
    nodes_[side].parent = joined;
    above_[side] = joined;
  }
  places_current_ = false;
}

int Wiring::move_out(int seat) {
  Port& port = *nodes_[seat].port;
  nodes_[seat].port = nullptr;
  return add(port);
}

std::vector<Port*> Wiring::view(int seat) const {
  // Climbing from a seat passes the parts that joined it, in order; each is seen in the same way
  // from its own seat.
  std::vector<Port*> seen;
  std::vector<View> ahead;
  const auto climb = [&](int from, int to) {
    const auto bottom = static_cast<std::ptrdiff_t>(ahead.size());
    for (int node = from; node != to; node = nodes_[node].parent) {
      const Node& joined = nodes_[nodes_[node].parent];
      const int other = joined.part[0] == node ? 1 : 0;
      ahead.push_back({joined.part[other], joined.through[other]});
    }
    std::reverse(ahead.begin() + bottom, ahead.end());
  };
  int top = seat;
  while (nodes_[top].parent >= 0) top = nodes_[top].parent;
  climb(seat, top);
  while (!ahead.empty()) {
    const View part = ahead.back();
    ahead.pop_back();
    if (Port* port = nodes_[part.seat].port) seen.push_back(port);
    climb(part.seat, part.node);
  }
  return seen;
}

void Wiring::give_places() {
  if (places_current_) return;
  int next = 0;
  for (int k = static_cast<int>(nodes_.size()) - 1; k >= 0; --k) {
    Node& node = nodes_[k];
    if (node.parent < 0) {
      node.first = next;
      next += node.size;
    }
    if (node.part[0] < 0) continue;
    nodes_[node.part[0]].first = node.first;
    nodes_[node.part[1]].first = node.first + nodes_[node.part[0]].size;
  }
  places_current_ = true;
}

int Wiring::part_with(int node, int seat) const {
  return nodes_[seat].first < nodes_[nodes_[node].part[1]].first ? 0 : 1;
}

Wiring::Side Wiring::part_of(int node, int part) const {
  const View whole{nodes_[node].part[part], nodes_[node].through[part]};
  return {whole, {whole}};
}

// The seat of the last terminal left in view, or -1. `met` is a terminal that does not count.
int Wiring::take(Side& side, int met) const {
  while (side.left.size() > side.front) {
    const View last = side.left.back();
    side.left.pop_back();
    const Node& node = nodes_[last.node];
    if (node.part[0] < 0) {
      if (node.port && last.node != met) return last.node;
      continue;
    }
    const int inner = part_with(last.node, last.seat);
    side.left.push_back({node.part[inner], last.seat});
    side.left.push_back({node.part[1 - inner], node.through[1 - inner]});
  }
  return -1;
}

void Wiring::search(int seat, std::vector<Port*>& found) {
  const int start = seat;
  found.push_back(nodes_[seat].port);
  int whole = root(seat);
  if (nodes_[whole].part[0] < 0) return;
  give_places();
  // The last terminal in view of one part always lies in the other part, so the search swings
  // between the two until one is used up, and then goes on between the parts of the other one.
  std::array<Side, 2> sides{part_of(whole, 0), part_of(whole, 1)};
  while (true) {
    const int here = part_with(whole, seat);
    const int next = take(sides[1 - here], start);
    if (next >= 0) {
      seat = next;
      found.push_back(nodes_[seat].port);
      continue;
    }
    Side rest = std::move(sides[here]);
    while (true) {
      if (rest.left.size() == rest.front || nodes_[rest.whole.node].part[0] < 0) return;
      whole = rest.whole.node;
      const Node& node = nodes_[whole];
      const int inner = part_with(whole, rest.whole.seat);
      const int untouched = rest.left[rest.front].node;
      if (untouched == whole) {
        sides = {part_of(whole, 0), part_of(whole, 1)};
        break;
      }
      if (untouched == node.part[inner]) {
        sides[inner] = part_of(whole, inner);
        sides[1 - inner] = {
            {node.part[1 - inner], node.through[1 - inner]}, std::move(rest.left), rest.front + 1};
        break;
      }
      rest.whole.node = node.part[inner];
    }
  }
}
