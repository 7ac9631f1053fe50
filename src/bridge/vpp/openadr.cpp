#include "bridge/vpp/openadr.h"

#include <cmath>
#include <cstdio>
#include <ctime>

#include "base/error.h"
#include "base/numbers.h"
#include "request/answer_format.h"

namespace vpp {
namespace {

using answer_format::esc;
using answer_format::fmt;
using Microseconds = std::chrono::microseconds;
using Time = std::chrono::sys_time<Microseconds>;

/// A document written line by line, as the text of an element.
class Lines {
 public:
  void add(int indent, const std::string& line) {
    if (!text_.empty()) text_ += '\n';
    text_.append(static_cast<std::size_t>(indent), ' ').append(esc(line));
  }
  /// The content inside all these elements, each in the one before.
  void add(int indent, std::initializer_list<const char*> elements, const std::string& content) {
    std::string line = content;
    for (auto name = std::rbegin(elements); name != std::rend(elements); ++name) {
      line = answer_format::element(*name, line);
    }
    add(indent, line);
  }

  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

struct SignalWords {
  const char* type;
  const char* item_base;  ///< the unit of its values
};

SignalWords words_of(Signal signal) {
  switch (signal) {
    case Signal::load_dispatch:
      return {"delta",
              "<power:powerReal><power:itemDescription>RealPower</power:itemDescription>"
              "<power:itemUnits>W</power:itemUnits><scale:siScaleCode>M</scale:siScaleCode>"
              "<power:powerAttributes><power:hertz>50</power:hertz><power:voltage>230"
              "</power:voltage><power:ac>true</power:ac></power:powerAttributes>"
              "</power:powerReal>"};
    case Signal::electricity_price:
      return {"price",
              "<oadr:currency><oadr:itemDescription>currency</oadr:itemDescription>"
              "<oadr:itemUnits>XOF</oadr:itemUnits><scale:siScaleCode>none</scale:siScaleCode>"
              "</oadr:currency>"};
    case Signal::simple:
      break;
  }
  return {"level", ""};
}

// A century either way keeps every date in four digits.
Microseconds duration(double minutes) {
  if (!(std::abs(minutes) < 100.0 * 365 * 24 * 60)) {
    throw value_error("évènement d'effacement : durée trop longue");
  }
  return Microseconds(static_cast<std::int64_t>(numbers::round(minutes * 60e6, 0)));
}

// The fraction of a second only where there is one.
std::string in_words(Time time) {
  const auto day = std::chrono::floor<std::chrono::days>(time);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss clock(time - day);
  char text[64];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d", static_cast<int>(date.year()),
                static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                static_cast<int>(clock.hours().count()), static_cast<int>(clock.minutes().count()),
                static_cast<int>(clock.seconds().count()));
  std::string result = text;
  if (const auto fraction = clock.subseconds().count()) {
    std::snprintf(text, sizeof text, ".%06d", static_cast<int>(fraction));
    result += text;
  }
  return result + "Z";
}

std::string in_minutes(double minutes) {
  const auto count = std::chrono::round<std::chrono::minutes>(duration(minutes)).count();
  return (count < 0 ? "-PT" : "PT") + std::to_string(std::abs(count)) + "M";
}

void add_descriptor(Lines& lines, const DREvent& event, Time start) {
  lines.add(5, "<ei:eventDescriptor>");
  lines.add(6, {"ei:eventID"}, esc(event.id));
  lines.add(6, {"ei:modificationNumber"}, "0");
  lines.add(6, {"ei:priority"}, "1");
  lines.add(6, {"ei:eiMarketContext", "emix:marketContext"}, "http://quendrix.example/vpp");
  lines.add(6, {"ei:createdDateTime"}, in_words(start - duration(event.notice)));
  lines.add(6, {"ei:eventStatus"}, "far");
  lines.add(5, "</ei:eventDescriptor>");
}

void add_period(Lines& lines, const DREvent& event, Time start) {
  lines.add(5, "<ei:eiActivePeriod>");
  lines.add(6, "<xcal:properties>");
  lines.add(7, {"xcal:dtstart", "xcal:date-time"}, in_words(start));
  lines.add(7, {"xcal:duration", "xcal:duration"}, in_minutes((event.end - event.start) * 60));
  lines.add(7, {"ei:x-eiNotification", "xcal:duration"}, in_minutes(std::trunc(event.notice)));
  lines.add(6, "</xcal:properties>");
  lines.add(6,
            "<xcal:components xsi:nil=\"true\" "
            "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"/>");
  lines.add(5, "</ei:eiActivePeriod>");
}

void add_signal(Lines& lines, const DREvent& event, double dt, const Series& request) {
  const SignalWords words = words_of(event.signal);
  lines.add(5, "<ei:eiEventSignals>");
  lines.add(6, "<ei:eiEventSignal>");
  lines.add(7, "<strm:intervals>");
  int uid = 0;
  for (std::size_t step = 0; step < event.mask.size(); ++step) {
    if (!event.mask[step]) continue;
    const bool power = event.signal == Signal::load_dispatch;
    lines.add(8, "<ei:interval>");
    lines.add(9, {"xcal:duration", "xcal:duration"}, in_minutes(dt * 60));
    lines.add(9, {"xcal:uid", "xcal:text"}, std::to_string(uid++));
    lines.add(9, {"ei:signalPayload", "ei:payloadFloat", "ei:value"},
              fmt(power ? -request[step] / 1000 : event.value));
    lines.add(8, "</ei:interval>");
  }
  lines.add(7, "</strm:intervals>");
  lines.add(7, {"ei:signalName"}, name_of(event.signal));
  lines.add(7, {"ei:signalType"}, words.type);
  lines.add(7, {"ei:signalID"}, esc(event.id) + "-S1");
  if (*words.item_base) lines.add(7, words.item_base);
  lines.add(7, {"ei:currentValue", "ei:payloadFloat", "ei:value"}, "0");
  lines.add(6, "</ei:eiEventSignal>");
  lines.add(5, "</ei:eiEventSignals>");
}

std::string digits_of(std::chrono::sys_days day) {
  std::string text = in_words(day).substr(0, 10);
  std::erase(text, '-');
  return text;
}

}  // namespace

std::chrono::sys_days tomorrow() {
  const std::time_t now = std::time(nullptr);
  std::tm local = {};
  localtime_r(&now, &local);
  return std::chrono::sys_days(std::chrono::year(local.tm_year + 1900) /
                               std::chrono::month(static_cast<unsigned>(local.tm_mon) + 1) /
                               std::chrono::day(static_cast<unsigned>(local.tm_mday))) +
         std::chrono::days(1);
}

std::string openadr_payload(const std::vector<DREvent>& events, double dt, const Series& request,
                            std::chrono::sys_days delivery) {
  Lines lines;
  lines.add(0, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
  lines.add(0,
            "<oadr:oadrPayload xmlns:oadr=\"http://openadr.org/oadr-2.0b/2012/07\" "
            "xmlns:ei=\"http://docs.oasis-open.org/ns/energyinterop/201110\" "
            "xmlns:pyld=\"http://docs.oasis-open.org/ns/energyinterop/201110/payloads\" "
            "xmlns:emix=\"http://docs.oasis-open.org/ns/emix/2011/06\" "
            "xmlns:strm=\"urn:ietf:params:xml:ns:icalendar-2.0:stream\" "
            "xmlns:xcal=\"urn:ietf:params:xml:ns:icalendar-2.0\" "
            "xmlns:power=\"http://docs.oasis-open.org/ns/emix/2011/06/power\" "
            "xmlns:scale=\"http://docs.oasis-open.org/ns/emix/2011/06/siscale\">");
  lines.add(1, "<oadr:oadrSignedObject>");
  lines.add(2, "<oadr:oadrDistributeEvent ei:schemaVersion=\"2.0b\">");
  lines.add(3, {"pyld:requestID"}, "QNDX-" + digits_of(delivery));
  lines.add(3, {"ei:vtnID"}, "VTN-GESTIONNAIRE");
  for (const DREvent& event : events) {
    const Time start = delivery + duration(event.start * 60);
    lines.add(3, "<oadr:oadrEvent>");
    lines.add(4, "<ei:eiEvent>");
    add_descriptor(lines, event, start);
    add_period(lines, event, start);
    add_signal(lines, event, dt, request);
    lines.add(5, {"ei:eiTarget", "ei:venID"}, "VEN-QUENDRIX-VPP");
    lines.add(4, "</ei:eiEvent>");
    lines.add(4, {"oadr:oadrResponseRequired"}, "always");
    lines.add(3, "</oadr:oadrEvent>");
  }
  lines.add(2, "</oadr:oadrDistributeEvent>");
  lines.add(1, "</oadr:oadrSignedObject>");
  lines.add(0, "</oadr:oadrPayload>");
  return answer_format::element("openadr-payload", lines.text()) + "\n";
}

}  // namespace vpp
