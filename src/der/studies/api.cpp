#include "der/studies/api.h"

#include "base/error.h"
#include "der/studies/dispatch.h"
#include "der/studies/emt.h"
#include "der/studies/feeder_studies.h"
#include "der/studies/opf.h"
#include "der/studies/rms.h"
#include "der/studies/sizing.h"

namespace der::api {
namespace {

using Study = json::Object (*)(const json::Object& document);

// The kinds that documents may name.
const OrderedMap<std::string, Study> kinds = {
    {"loadflow3ph", studies::loadflow3ph},
    {"qsts", studies::qsts},
    {"hosting_capacity", studies::hosting_capacity},
    {"rms", studies::rms},
    {"emt", studies::emt},
    {"dispatch", studies::dispatch},
    {"opf", studies::opf},
    {"sizing", studies::sizing},
};

std::string in_words(const json::Value& kind) {
  if (kind.is_null()) return "None";
  if (const auto* text = kind.get_if<std::string>()) return "'" + *text + "'";
  return json::write(kind);
}

Study study_named(const json::Value& kind) {
  const auto* name = kind.get_if<std::string>();
  const Study* study = name ? kinds.find(*name) : nullptr;
  if (!study) throw value_error("étude inconnue : " + in_words(kind));
  return *study;
}

json::Object failure(const json::Value& kind, const std::string& message) {
  return {{"status", "error"}, {"study", kind}, {"message", message}};
}

}  // namespace

json::Object read_document(std::string_view text) {
  json::Value document = json::parse(text);
  if (auto* object = document.get_if<json::Object>()) return std::move(*object);
  throw type_error("l'étude doit être un objet JSON");
}

json::Object run(const json::Object& document) {
  const json::Value* entry = document.find("study");
  const json::Value kind = entry ? *entry : json::Value();
  try {
    json::Object result = {{"status", "ok"}, {"study", kind}};
    for (auto& [name, value] : study_named(kind)(document)) result[name] = std::move(value);
    return result;
  } catch (const Error& error) {
    return failure(kind, error.class_name() + ": " + error.what());
  } catch (const std::exception& error) {
    return failure(kind, std::string("RuntimeError: ") + error.what());
  }
}

std::string run_json(std::string_view text) { return json::write(run(read_document(text))); }

}  // namespace der::api
