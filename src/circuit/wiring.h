#pragma once

#include <array>
#include <cstddef>
#include <vector>

class Port;

/// Which terminals of a network are joined. Joined terminals form a junction; every terminal sees
/// the others of its junction in an order of its own, which grows with each joining: joining a and
/// b appends b and what b sees to the view of every terminal on the side of a, and the reverse.
///
/// The views are never written out. Each joining is one node of a tree over the terminals it
/// unites, so that a junction costs its number of terminals and not the square. Joining a with b, c
/// with d, and then b with c makes the tree ((a b) (c d)). On the way up from a terminal, each
/// joining adds the other side as the terminal that was joined there sees it: a sees b, and then c
/// with d; d sees c, and then b with a.
///
/// The order counts: from it follows that in which answers list lines, and name those side by side.
class Wiring {
 public:
  /// A seat for a terminal that is joined to nothing. Terminals are known by their seat.
  int add(Port& port);

  /// Joins the junctions of two seats.
  void connect(int a, int b);

  /// Takes a terminal out of its junction and returns its new seat.
  int move_out(int seat);

  /// Grows with every change: as long as it stays, so do the junctions.
  std::size_t changes() const { return nodes_.size(); }

  bool connected(int a, int b) { return root(a) == root(b); }

  /// The other terminals of the junction as this one sees them.
  std::vector<Port*> view(int seat) const;

  /// Appends the whole junction to the list, in the order in which a search from this terminal
  /// meets it: the search goes on each time with the last terminal in view that it has not met.
  void search(int seat, std::vector<Port*>& found);

 private:
  /// A terminal (no parts), or two parts of a junction, joined through the seats `through`.
  struct Node {
    Port* port = nullptr;
    std::array<int, 2> part{-1, -1};
    std::array<int, 2> through{-1, -1};
    int parent = -1;
    int first = 0;  ///< the terminals of a node have consecutive places, from `first`
    int size = 1;
  };
  /// A part of a junction, seen from outside through one of its seats.
  struct View {
    int node;
    int seat;
  };
  /// A part whose terminals a search takes from the back of its view.
  struct Side {
    View whole;
    std::vector<View> left;  ///< what is left of the view, the last piece being the next
    std::size_t front = 0;   ///< where `left` begins
  };

  int root(int seat);
  void give_places();
  int part_with(int node, int seat) const;
  Side part_of(int node, int part) const;
  int take(Side& side, int met) const;

  std::vector<Node> nodes_;
  std::vector<int> above_;  ///< short cuts from each node to the root of its tree
  bool places_current_ = false;
};
