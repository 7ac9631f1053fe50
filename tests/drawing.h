#pragma once

#include <map>
#include <string>

/// Writes request texts: elements are drawn between named points, and the ports that meet on a
/// point are joined. The point "N" is the neutral.
class Drawing {
 public:
  /// A header element of the request.
  Drawing& header(const std::string& tag, const std::string& text) {
    headers_ += "<" + tag + ">" + text + "</" + tag + ">";
    return *this;
  }

  /// Further header elements, as they stand.
  Drawing& elements(const std::string& text) {
    headers_ += text;
    return *this;
  }

  /// Draws a dipole and returns its Id, which counts from 1. The dipole is named after its type and
  /// Id unless `elements` holds a name. Its ports have the Ids 2 Id - 1 and 2 Id.
  int add(const std::string& type, const std::string& elements, const std::string& from,
          const std::string& to) {
    const int id = ++count_;
    dipoles_ += "<dipole><type>" + type + "</type><Id>" + std::to_string(id) + "</Id><name>" +
                type + std::to_string(id) + "</name>" + elements + port(2 * id - 1, from) +
                port(2 * id, to) + "</dipole>\n";
    return id;
  }

  /// The Id of the first port on a point, for headers such as fault-port-Id.
  int port_on(const std::string& point) const { return first_port_.at(point); }

  std::string text() const {
    const auto neutral = first_port_.find("N");
    return (neutral == first_port_.end()
                ? ""
                : "<neutral-port-Id>" + std::to_string(neutral->second) + "</neutral-port-Id>") +
           headers_ + "\n<dipoles>\n" + dipoles_ + "</dipoles>\n";
  }

 private:
  std::string port(int id, const std::string& point) {
    const int first = first_port_.try_emplace(point, id).first->second;
    return "<port><Id>" + std::to_string(id) + "</Id><IdConnectedPorts>[" + std::to_string(first) +
           "]</IdConnectedPorts></port>";
  }

  int count_ = 0;
  std::map<std::string, int> first_port_;
  std::string headers_;
  std::string dipoles_;
};

/// `<tag>text</tag>`
inline std::string element(const std::string& tag, const std::string& text) {
  return "<" + tag + ">" + text + "</" + tag + ">";
}
