#include "circuit/port.h"

#include "circuit/network.h"

Port::Port(Dipole& dipole) : owner_(&dipole), seat_(dipole.network.wiring_.add(*this)) {}

void Port::connect(Port& other) { owner_->network.wiring_.connect(seat_, other.seat_); }

void Port::disconnect() { seat_ = owner_->network.wiring_.move_out(seat_); }

bool Port::isConnectedToPort(const Port& port) const {
  return owner_->network.wiring_.connected(seat_, port.seat_) ||
         (numNode && numNode == port.numNode);
}

std::vector<Port*> Port::connectedPorts() const { return owner_->network.wiring_.view(seat_); }
