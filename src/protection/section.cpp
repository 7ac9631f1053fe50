#include "base/numbers.h"
#include "base/texts.h"
#include "base/xml.h"
#include "protection/protection.h"
#include "request/answer_format.h"

namespace protection {
namespace {

using answer_format::element;

std::string element(const std::string& tag, double number) {
  return element(tag, numbers::shortest(number));
}

std::string element(const std::string& tag, Complex z) {
  return element(
      tag, texts::format("[%s, %s]", {numbers::shortest(z.real()), numbers::shortest(z.imag())}));
}

std::string flag(const std::string& tag, bool truth) {
  return element(tag, std::string(truth ? "1" : "0"));
}

// A device that does not trip shows -1.
double shown_time(double t) { return std::isfinite(t) ? t : -1.0; }

std::string curve(const std::vector<Device::CurvePoint>& points) {
  std::vector<std::string> texts;
  for (const auto& [I, t] : points) {
    texts.push_back(numbers::significant(I, 6) + "," + numbers::significant(t, 6));
  }
  return texts::join(texts, ";");
}

std::string entries(const Device& device) {
  std::string text = element("name", xml::escape(device.name)) +
                     element("kind", xml::escape(device.kind)) + element("i", device.I) +
                     element("i0", device.I0) + element("t", shown_time(device.t)) +
                     element("info", xml::escape(device.info));
  if (device.Z) text += element("z", *device.Z);
  if (device.V0) {
    text += element("v0pct", *device.V0) + element("p0", device.P0) + element("q0", device.Q0);
  }
  if (device.Idiff) text += element("idiff", *device.Idiff);
  if (device.Ibias) {
    text += element("ibias", *device.Ibias) + element("ithr", *device.Ithr) +
            flag("internal", device.internal);
  }
  if (device.Zsec) text += element("zsec", *device.Zsec);
  if (device.Isec) {
    text +=
        element("isec", *device.Isec) + element("alf", device.ct->alf) + flag("sat", device.sat);
  }
  if (!device.curve.empty()) text += element("curve", curve(device.curve));
  return text;
}

}  // namespace

std::string section(const Result& result, double Ik) {
  using answer_format::append_line;
  const Device* first = result.first ? &result.devices[*result.first] : nullptr;
  std::string text = "<protection>\n";
  append_line(text, "prot-margin", numbers::shortest(result.margin));
  append_line(text, "prot-first", first ? xml::escape(first->name) : "");
  append_line(text, "prot-t-first", numbers::shortest(first ? first->t : -1.0));
  append_line(text, "prot-ik", numbers::shortest(Ik));
  for (const Device& device : result.devices) append_line(text, "prot-device", entries(device));
  return text + "</protection>\n";
}

}  // namespace protection
