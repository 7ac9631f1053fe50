#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "base/groups.h"
#include "circuit/network.h"
#include "circuit/parts.h"

/// Groups of terminals, by their place, between which nothing but closed switches and ammeters
/// stands. The neutral counts as a point of its own.
Groups contact_points(const Network& network);

/// How near terminals are to each other, where nothing but such contacts stands between them. Looks
/// at the network when it is first asked.
class ContactDistances {
 public:
  explicit ContactDistances(const Network& network) : network_(network) {}

  /// The same number for all terminals that are joined.
  int point(const Port& port) { return contacts().joined.of(place(port)); }
  /// The closed switches on the shortest way; ammeters count for nothing. Absent when more than
  /// contacts lies between the terminals.
  std::optional<int> between(const Port& a, const Port& b);

 private:
  struct Contacts {
    explicit Contacts(const Network& network);

    Groups joined;                                  ///< by contacts
    Groups metered;                                 ///< by ammeters alone
    std::vector<std::vector<int>> behind_switches;  ///< of each group of `metered`
  };
  Contacts& contacts() { return contacts_ ? *contacts_ : contacts_.emplace(network_); }

  const Network& network_;
  std::optional<Contacts> contacts_;
};

/// Which terminals, by their place, are on the neutral but for such contacts. A point is not when
/// something live stands between it and the neutral, or when it is the given one.
std::vector<char> earthed_terminals(const Network& network,
                                    const std::function<bool(const Dipole&)>& is_live,
                                    const Port* live_point = nullptr);

/// Which terminals, by their place, stand at a star point: from there it goes on to nothing but the
/// neutral and the star points of others, whatever is switched in between.
std::vector<char> star_points(const Network& network);
