#include <algorithm>
#include <unordered_map>

#include "base/error.h"
#include "base/texts.h"
#include "request/request.h"

namespace {

using Property = void (*)(Dipole&, const Value&);

// Stores a number and ignores every other value.
template <double Dipole::*member>
void number(Dipole& dipole, const Value& value) {
  if (const auto x = value.number()) dipole.*member = *x;
}

template <void (Dipole::*setter)(double)>
void through(Dipole& dipole, const Value& value) {
  if (const auto x = value.number()) (dipole.*setter)(*x);
}

template <Complex Dipole::*member>
void phasor(Dipole& dipole, const Value& value) {
  if (const auto x = value.number()) dipole.*member = *x;
}

void unused(Dipole&, const Value&) {}

void resistance_and_reactance(Dipole& dipole, const Value& value) {
  if (const auto* list = value.get_if<Value::Numbers>(); list && list->size() >= 2) {
    dipole.R = (*list)[0];
    dipole.Xs = (*list)[1];
  } else if (const auto* text = value.get_if<std::string>(); !text || text->size() < 2) {
    throw type_error("R_X doit être une paire de nombres");
  }
}

// The elements of a dipole that are its properties. Every other one is data of its equipment.
const std::unordered_map<std::string_view, Property> properties = {
    {"Id", [](Dipole& dipole, const Value& value) { dipole.Id = *value.get_if<std::int64_t>(); }},
    {"name",
     [](Dipole& dipole, const Value& value) {
       std::string name = value.text();
       std::ranges::replace(name, '\n', ' ');  // in the answer it stands on one line
       dipole.name = std::move(name);
     }},
    {"IdPorts",
     [](Dipole& dipole, const Value& value) {
       if (const auto* list = value.get_if<Value::Integers>()) {
         dipole.IdPorts = *list;
       } else if (!value.get_if<std::string>()) {
         throw type_error("IdPorts doit être une liste");
       }
     }},
    {"owner", unused},
    {"portIn", unused},
    {"portOut", unused},
    {"f", number<&Dipole::f>},
    {"E", through<&Dipole::setE>},
    {"J", through<&Dipole::setJ>},
    {"phase", number<&Dipole::phase>},
    {"Pgen", number<&Dipole::Pgen>},
    {"Qgen", number<&Dipole::Qgen>},
    {"Pload", number<&Dipole::Pload>},
    {"Qload", number<&Dipole::Qload>},
    {"V", number<&Dipole::V>},
    {"R", number<&Dipole::R>},
    {"L", number<&Dipole::L>},
    {"C",
     [](Dipole& dipole, const Value& value) {
       if (const auto farads = value.number()) dipole.C = *farads;
     }},
    {"X", number<&Dipole::Xs>},
    {"R_X", resistance_and_reactance},
    {"G", through<&Dipole::setG>},
    {"B", through<&Dipole::setB>},
    {"I", phasor<&Dipole::I>},
    {"U", phasor<&Dipole::U>},
};

Dipole& createObject(const std::string& type, Network& network) {
  // An element drawn as a plain dipole has a name from the start, the empty one.
  Dipole& dipole =
      network.add(type, type == "Dipole" ? std::optional<std::string>("") : std::nullopt);
  if (dipole.isBus() || type == "Voltmeter") {
    dipole.R = INF;
  } else if (type == "Switch") {
    dipole.R = SWITCH_R;
  } else if (dipole.kind() == Kind::Other && type != "Dipole" && type != "Amperemeter") {
    dipole.R = INF;
    network.warnings.push_back(
        texts::format("type de dipole inconnu \"%s\" : considéré comme un circuit ouvert", {type}));
  }
  return dipole;
}

bool is_open_switch(const Dipole& dipole) {
  const Value* state = dipole.extra.find("state");
  if (!state) return false;
  const std::string word = texts::lower(state->text());
  return word == "open" || word == "ouvert" || word == "false" || word == "0" || word == "0.0";
}

void read_port(Port& port, xml::Element element) {
  port.sign = 0;  // a source's mark gives way to what the request says of the terminal
  for (const xml::Element child : element.children()) {
    const Value value = convert(child.name(), child.text());
    if (child.name() == "Id") {
      port.Id = *value.get_if<std::int64_t>();
    } else if (child.name() == "sign") {
      port.sign = static_cast<int>(*value.get_if<std::int64_t>());
    } else if (child.name() == "IdConnectedPorts") {
      if (const auto* list = value.get_if<Value::Integers>()) {
        port.IdConnectedPorts = *list;
      } else if (!value.get_if<std::string>()) {
        throw type_error("IdConnectedPorts doit être une liste");
      }
    }
  }
  port.ownerId = port.owner().Id;
}

void read_dipole(Network& network, xml::Element element) {
  const std::string type(texts::trim(element.child("type").text()));
  Dipole& dipole = createObject(type, network);
  std::vector<xml::Element> ports;
  for (const xml::Element child : element.children()) {
    if (child.name() == "port") {
      ports.push_back(child);
    } else if (child.name() != "type") {
      Value value = convert(child.name(), child.text());
      const auto property = properties.find(child.name());
      if (property != properties.end()) {
        property->second(dipole, value);
      } else {
        dipole.extra[std::string(child.name())] = std::move(value);
      }
    }
  }
  if (ports.size() != 2) {
    throw value_error(texts::format("le dipole %s doit avoir 2 ports (%d trouvés)",
                                    {dipole.text(), ports.size()}));
  }
  read_port(dipole.portIn, ports[0]);
  read_port(dipole.portOut, ports[1]);
  if (type == "Switch") dipole.R = is_open_switch(dipole) ? INF : SWITCH_R;
}

void join_ports(Network& network) {
  std::unordered_map<std::int64_t, Port*> by_id;  // the first port drawn with an Id has it
  by_id.reserve(2 * network.networkComponents.size());
  for (Dipole* dipole : network.networkComponents) {
    by_id.try_emplace(dipole->portIn.Id, &dipole->portIn);
    by_id.try_emplace(dipole->portOut.Id, &dipole->portOut);
  }
  for (Dipole* dipole : network.networkComponents) {
    for (Port* port : {&dipole->portIn, &dipole->portOut}) {
      for (const std::int64_t id : port->IdConnectedPorts) {
        const auto found = by_id.find(id);
        if (found != by_id.end()) port->connect(*found->second);
      }
    }
  }
}

}  // namespace

void create_network(Network& network, const Request& request) {
  const xml::Element dipoles = request.root().child("dipoles");
  if (!dipoles) throw value_error("section <dipoles> absente");
  for (const xml::Element element : dipoles.children()) {
    if (element.name() == "dipole") read_dipole(network, element);
  }
  join_ports(network);
  network.findNodes();
}
