#include "server/command_line.h"

#include <cmath>
#include <limits>
#include <string_view>
#include <variant>

#include "base/numbers.h"
#include "base/texts.h"
#include "server/version.h"

namespace {

using Member = std::variant<std::string Options::*, int Options::*, std::optional<int> Options::*,
                            double Options::*, bool Options::*>;

struct Option {
  std::string_view name;
  Member member;
  std::string_view value_name;  ///< empty for a flag
  std::string_view help;
};

const Option options[] = {
    {"--host", &Options::host, "ADRESSE", "adresse d'écoute (défaut : toutes)"},
    {"--port", &Options::port, "PORT", "port TCP (défaut : 8500)"},
    {"--file", &Options::file, "FICHIER",
     "calculer le réseau décrit dans ce fichier XML et afficher la réponse"},
    {"--demo", &Options::demo, "", "calculer le load flow de démonstration"},
    {"--tls-cert", &Options::tls_cert, "FICHIER",
     "certificat TLS (PEM, chaîne complète, ex. fullchain.pem de Let's Encrypt)"},
    {"--tls-key", &Options::tls_key, "FICHIER", "clé privée du certificat TLS (PEM)"},
    {"--keys", &Options::keys, "FICHIER",
     "fichier des clés d'accès (exigées si ce fichier est donné)"},
    {"--new-key", &Options::new_key, "TITULAIRE",
     "créer une clé d'accès pour ce titulaire et l'afficher (avec --keys)"},
    {"--expires", &Options::expires, "AAAA-MM-JJ", "date d'expiration de la nouvelle clé"},
    {"--revoke", &Options::revoke, "TITULAIRE", "révoquer les clés de ce titulaire (avec --keys)"},
    {"--reactivate", &Options::reactivate, "TITULAIRE",
     "réactiver les clés de ce titulaire (avec --keys)"},
    {"--list-keys", &Options::list_keys, "", "lister les clés (avec --keys)"},
    {"--workers", &Options::workers, "NOMBRE",
     "processus de calcul (défaut : nombre de cœurs ; 0 = calcul dans les threads)"},
    {"--max-calc-seconds", &Options::max_calc_seconds, "SECONDES",
     "durée maximale d'un calcul (s)"},
    {"--max-wait-seconds", &Options::max_wait_seconds, "SECONDES",
     "attente maximale d'un processus libre (s)"},
};

const Option& option_named(std::string_view name) {
  for (const Option& option : options) {
    if (option.name == name) return option;
  }
  throw UsageError(texts::format("option inconnue : %s", {std::string(name)}));
}

// Writes the text of an option into the member that it stands for.
class Assignment {
 public:
  Assignment(Options& result, const Option& option, const std::string& text)
      : result_(result), option_(option), text_(text) {}

  void operator()(std::string Options::*member) const { result_.*member = text_; }
  void operator()(int Options::*member) const { result_.*member = integer(0, 65535); }
  void operator()(std::optional<int> Options::*member) const {
    using Range = std::numeric_limits<int>;
    result_.*member = integer(Range::min(), Range::max());
  }
  void operator()(double Options::*member) const {
    const auto number = numbers::parse(text_);
    if (!number || !std::isfinite(*number)) refuse();
    result_.*member = *number;
  }
  void operator()(bool Options::*member) const { result_.*member = true; }

 private:
  int integer(int lowest, int highest) const {
    const auto number = numbers::parse_integer(text_);
    if (!number || *number < lowest || *number > highest) refuse();
    return static_cast<int>(*number);
  }
  [[noreturn]] void refuse() const {
    throw UsageError(
        texts::format("%s : valeur invalide « %s »", {std::string(option_.name), text_}));
  }

  Options& result_;
  const Option& option_;
  const std::string& text_;
};

// "-1" is a value, "--demo" is not.
bool is_value(const std::string& argument) {
  return !argument.starts_with('-') || argument == "-" || numbers::parse(argument).has_value();
}

std::string help() {
  std::string text =
      command_line::usage() + "\n" + texts::format("Serveur de calcul Quendrix %s\n\n", {VERSION}) +
      "  -h, --help\n        afficher cette aide\n" + "  --version\n        afficher la version\n";
  for (const Option& option : options) {
    text += "  " + std::string(option.name);
    if (!option.value_name.empty()) text += " " + std::string(option.value_name);
    text += "\n        " + std::string(option.help) + "\n";
  }
  return text;
}

}  // namespace

namespace command_line {

Options parse(const std::vector<std::string>& arguments) {
  Options result;
  for (std::size_t k = 0; k < arguments.size(); ++k) {
    const std::string& argument = arguments[k];
    if (argument == "-h" || argument == "--help") return {.answer = help()};
    if (argument == "--version") {
      return {.answer = texts::format("Quendrix Halvorstranden %s\n", {VERSION})};
    }
    const std::size_t equals = argument.starts_with("--") ? argument.find('=') : std::string::npos;
    const Option& option = option_named(std::string_view(argument).substr(0, equals));
    std::string value;
    if (equals != std::string::npos) {
      value = argument.substr(equals + 1);
      if (option.value_name.empty()) {
        throw UsageError(texts::format("%s ne prend pas de valeur", {std::string(option.name)}));
      }
    } else if (!option.value_name.empty()) {
      if (k + 1 == arguments.size() || !is_value(arguments[k + 1])) {
        throw UsageError(texts::format("%s : valeur manquante", {std::string(option.name)}));
      }
      value = arguments[++k];
    }
    std::visit(Assignment(result, option, value), option.member);
  }
  if (result.manages_keys() && result.keys.empty()) {
    throw UsageError("--keys FICHIER est nécessaire pour gérer les clés");
  }
  return result;
}

std::string usage() { return "usage : halvorstranden [options]\n"; }

}  // namespace command_line
