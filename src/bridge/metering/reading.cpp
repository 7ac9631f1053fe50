#include "bridge/metering/reading.h"

#include <algorithm>
#include <cmath>

#include "bridge/metering/random.h"

namespace ami {
namespace {

constexpr int DLMS_OVERHEAD = 60;  // bytes of protocol for each frame
constexpr int FRAME_RECORDS = 16;  // records in a frame

/// The way of one meter's frames.
struct Link {
  int hops;
  double success;  ///< of one attempt
  double delay;    ///< of one attempt, s
};

// Meters stand evenly spread over the area around their concentrator.
Link draw_link(Random& random, const Settings& settings) {
  if (settings.technology == Technology::cellular) return {1, settings.cell_success, 2.0};
  const double distance = settings.lv_radius * std::sqrt(random.uniform());
  const int hops =
      static_cast<int>(std::max(1.0, std::min(1e6, std::ceil(distance / settings.hop_m))));
  return {hops, std::pow(settings.p_hop, hops), hops * 0.35};
}

}  // namespace

Reading read_meters(const std::vector<Station>& stations, const Settings& settings) {
  const bool cellular = settings.technology == Technology::cellular;
  int record = 0;
  for (const RecordedObject& object : OBIS) record += object.bytes;
  const int records = settings.steps_per_day();
  const int frames = (records + FRAME_RECORDS - 1) / FRAME_RECORDS;
  Reading reading;
  reading.bytes_per_day = records * record + frames * DLMS_OVERHEAD;
  const double efficiency = cellular ? 0.6 : 0.35;  // share of the raw rate that carries data
  const double air = reading.bytes_per_day * 8 / (settings.rate_kbps * 1000 * efficiency);

  double meters = 0;
  for (std::size_t station = 0; station < stations.size(); ++station) {
    Random random(settings.seed, ~static_cast<std::uint64_t>(station));
    const int customers = stations[station].customers;
    double complete = 0;
    double collection = 0;
    for (int meter = 0; meter < customers; ++meter) {
      const Link link = draw_link(random, settings);
      const double frame = 1 - std::pow(1 - link.success, settings.retries + 1);
      complete += std::pow(frame, frames);
      // A concentrator reads its meters one after the other over power lines, 50 at a time over the
      // cellular network.
      collection += cellular ? air / 50 : air * link.hops / std::max(frame, 1e-6);
      reading.hops += link.hops;
      reading.latency += link.delay * (link.success > 0 ? 1 / link.success : settings.retries + 1);
    }
    reading.completeness.push_back(complete / customers);
    reading.collection.push_back(collection);
    reading.mean_completeness += complete;
    meters += customers;
  }
  reading.mean_completeness /= meters;
  reading.hops /= meters;
  reading.latency /= meters;
  return reading;
}

}  // namespace ami
