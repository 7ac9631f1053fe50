/*
 * Runs the command `der`. The first argument picks an entry from a table of commands, the others
 * are sorted into a Call according to that entry's option, and the entry's function turns the Call
 * into an exit status. Failures travel as exceptions up to run_der(), which writes them to
 * standard error and picks the status: 2 for a wrong call, 1 for the rest.
 */
#include "demonstrations/command_line.h"

#include <iostream>
#include <optional>
#include <stdexcept>

#include "base/error.h"
#include "base/numbers.h"
#include "base/ordered_map.h"
#include "base/texts.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/output.h"
#include "der/studies/api.h"
#include "platform/files.h"

namespace {

// The usage text, the check of the name and the loop in demo() all read this table, so an entry
// here is enough to offer a demonstration.
const OrderedMap<std::string, void (*)(const std::string& plots)> demonstrations = {
    {"static", demo_static},     {"dynamic", demo_dynamic}, {"emt", demo_emt},
    {"dispatch", demo_dispatch}, {"opf", demo_opf},         {"sizing", demo_sizing},
};

// A type of its own lets run_der() answer a wrong call with the usage text and status 2. It is
// also a std::exception, so its handler has to come before the general one.
class UsageError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

struct Call {
  std::optional<std::string> argument;  // what stands without an option
  // Empty when the option is absent, but also after "--output=", which therefore prints to the
  // standard output.
  std::string value;                    // of the option
  bool help = false;
};

// A command with one argument and one option, which takes a value.
struct Command {
  std::string_view option;
  std::string_view letter;  // its short form
  int (*run)(const Call& call);
};

std::string names_of_demonstrations() {
  std::string names;
  for (const auto& [name, demonstration] : demonstrations) names += name + "|";
  return names + "all";
}

std::string usage() {
  return "Démonstrations et exécution d'une étude JSON.\n\n    der demo [" +
         names_of_demonstrations() +
         "] [--plots DOSSIER]\n    der run etude.json [-o resultat.json]\n";
}

int demo(const Call& call) {
  const std::string chosen = call.argument.value_or("all");
  const bool all = chosen == "all";
  // The name is checked before the loop, which would otherwise run nothing and still report
  // success.
  if (!all && !demonstrations.contains(chosen)) {
    throw UsageError("démonstration inconnue : « " + chosen + " »");
  }
  for (const auto& [name, demonstration] : demonstrations) {
    if (all || name == chosen) demonstration(call.value);
  }
  return 0;
}

json::Object study_in(const std::string& path) {
  const std::string text = files::read(path);
  // The text is accepted only if valid_utf8() gives it back unchanged.
  if (texts::valid_utf8(text) != text) throw value_error("le fichier n'est pas en UTF-8");
  return der::api::read_document(text);
}

int run(const Call& call) {
  if (!call.argument) throw UsageError("run : fichier manquant");
  const json::Object result = der::api::run(study_in(*call.argument));
  const std::string text = json::write(result, json::Layout::indented);
  if (call.value.empty()) {
    print(text);
  } else {
    files::write(call.value, text);
  }
  // The result is written even when the study did not succeed; the status then tells a calling
  // script, with the same 1 as an exception.
  return result.at("status") == "ok" ? 0 : 1;
}

// A new command also needs its line in usage() and its name in the message of follow(), which are
// written by hand.
const OrderedMap<std::string, Command> commands = {
    {"demo", {.option = "--plots", .run = demo}},
    {"run", {.option = "--output", .letter = "-o", .run = run}},
};

// "-1" is a value, "--plots" is not.
bool is_value(const std::string& argument) {
  return !argument.starts_with('-') || argument == "-" || numbers::parse(argument).has_value();
}

bool names_option(const std::string& text, const Command& command) {
  // The test for empty text matters for a command without a short form: "=x" has nothing before
  // the sign, which would equal the empty letter of `demo`.
  return !text.empty() && (text == command.option || text == command.letter);
}

// The value that is joined to an option: "--output=x", "-ox" or "-o=x".
std::optional<std::string> joined_value(const std::string& argument, const Command& command) {
  const std::size_t equals = argument.find('=');
  // This form is tried first, since the short form below would read "-o=x" as the value "=x".
  if (equals != std::string::npos && names_option(argument.substr(0, equals), command)) {
    return argument.substr(equals + 1);
  }
  const bool is_short = !command.letter.empty() && argument.starts_with(command.letter);
  // A bare "-o" joins no value; it is left to names_option() in parse(), which takes the next
  // argument.
  return is_short && argument.size() > command.letter.size()
             ? std::optional(argument.substr(command.letter.size()))
             : std::nullopt;
}

Call parse(const Command& command, const std::vector<std::string>& arguments) {
  Call call;
  // Starts at 1 because the first argument is the command's name. An option given twice keeps its
  // last value, while a second plain argument is refused.
  for (std::size_t k = 1; k < arguments.size(); ++k) {
    const std::string& argument = arguments[k];
    // Help drops what was collected so far, but an error in an earlier argument has already been
    // thrown.
    if (argument == "-h" || argument == "--help") return {.help = true};
    if (const auto value = joined_value(argument, command)) {
      call.value = *value;
    } else if (names_option(argument, command)) {
      if (k + 1 == arguments.size() || !is_value(arguments[k + 1])) {
        throw UsageError(argument + " : valeur manquante");
      }
      // Moves past the value as well, so that it isn't read again as the argument of the command.
      call.value = arguments[++k];
    } else if (!is_value(argument) || call.argument) {
      throw UsageError("argument inconnu : « " + argument + " »");
    } else {
      call.argument = argument;
    }
  }
  return call;
}

int follow(const std::vector<std::string>& arguments) {
  const std::string name = arguments.empty() ? "" : arguments.front();
  const Command* command = commands.find(name);
  const bool asks_for_help = name == "-h" || name == "--help";
  if (!command && !asks_for_help) throw UsageError("commande attendue : demo ou run");
  const Call call = command ? parse(*command, arguments) : Call{.help = true};
  // `command` is null only when help was asked for, so it is valid wherever it is run.
  if (!call.help) return command->run(call);
  std::cout << usage();
  return 0;
}

}  // namespace

int run_der(const std::vector<std::string>& arguments) {
  try {
    return follow(arguments);
  } catch (const UsageError& error) {
    std::cerr << usage() << "\nder : " << error.what() << "\n";
    return 2;
  } catch (const Error& error) {
    std::cerr << "der : " << error.class_name() << ": " << error.what() << "\n";
  } catch (const std::exception& error) {
    std::cerr << "der : " << error.what() << "\n";
  }
  return 1;
}
