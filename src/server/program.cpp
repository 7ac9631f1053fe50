#include "server/program.h"

#include <cstdlib>
#include <iostream>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/network.h"
#include "platform/files.h"
#include "server/access_keys.h"
#include "server/command_line.h"
#include "server/demonstration.h"
#include "server/run_server.h"
#include "server/solve.h"

const Jobs jobs = {
    {"calculation", [](std::string_view text) { return solve(text).answer; }},
};

namespace {

// Padded to that many characters; accented letters count as one.
std::string padded(std::string text, std::size_t width) {
  std::size_t characters = 0;
  for (const char c : text) characters += (c & 0xC0) != 0x80;
  return text.append(characters < width ? width - characters : 0, ' ');
}

void set_active(const std::string& path, const std::string& holder, bool active) {
  const int count = access_keys::set_active(path, holder, active);
  std::cout << count << (active ? " clé(s) réactivée(s)\n" : " clé(s) révoquée(s)\n");
}

void manage_keys(const Options& options) {
  if (!options.new_key.empty()) {
    const std::string key = access_keys::new_key(options.keys, options.new_key, options.expires);
    const std::string expiry =
        options.expires.empty() ? "" : texts::format(" (expire le %s)", {options.expires});
    std::cout << texts::format(
        "Clé créée pour « %s »%s :\n\n    %s\n\nTransmettez-la au titulaire : elle n'est pas "
        "conservée sur le serveur (seule son empreinte l'est).\n",
        {options.new_key, expiry, key});
  }
  if (!options.revoke.empty()) set_active(options.keys, options.revoke, false);
  if (!options.reactivate.empty()) set_active(options.keys, options.reactivate, true);
  if (options.list_keys) {
    for (const AccessKey& key : access_keys::list_keys(options.keys)) {
      std::cout << padded(key.holder, 40) << " expire : " << padded(key.expires, 10) << ' '
                << padded(key.active ? "active" : "révoquée", 9) << ' '
                << key.fingerprint.substr(0, 12) << "…\n";
    }
  }
}

std::string request_in(const std::string& path) {
  const std::string text = files::read(path);
  if (texts::valid_utf8(text) != text) {
    throw value_error(path + " : le fichier n'est pas en UTF-8");
  }
  return text;
}

// Id, type, voltage and powers of every bus.
std::vector<std::string> extractNetworkBusData(const Network& network) {
  std::vector<std::string> rows;
  for (const Dipole* dipole : network.networkComponents) {
    if (!dipole->isBus()) continue;
    std::string row = "[" + std::to_string(dipole->Id) + ", '" + dipole->type() + "'";
    for (const auto& [tag, member] : BusValues::names) {
      row += ", " + numbers::shortest(dipole->busValues().*member);
    }
    rows.push_back(row + "]");
  }
  return rows;
}

void compute(const std::string& request) {
  const Solution solution = solve(request);
  const Network& network = *solution.network;
  if (network.problemType == "loadFlow") {
    std::cout << "itérations : " << network.iterations
              << "  convergence : " << (network.converged.value_or(false) ? "True" : "False")
              << '\n';
    for (const std::string& row : extractNetworkBusData(network)) std::cout << row << '\n';
  }
  std::cout << solution.answer << '\n';
}

int run(const Options& options) {
  if (!options.answer.empty()) {
    std::cout << options.answer;
  } else if (options.manages_keys()) {
    manage_keys(options);
  } else if (options.demo || !options.file.empty()) {
    compute(options.demo ? DEMO_XML : request_in(options.file));
  } else {
    return run_server(options);
  }
  // A full disk or a closed pipe: the reader did not get what he asked for.
  if (!std::cout.flush()) throw std::runtime_error("la sortie standard n'a pas pu être écrite");
  return EXIT_SUCCESS;
}

}  // namespace

int run_program(const std::vector<std::string>& arguments) {
  try {
    return run(command_line::parse(arguments));
  } catch (const UsageError& error) {
    std::cerr << command_line::usage() << "halvorstranden : erreur : " << error.what() << std::endl;
    return 2;
  } catch (const std::exception& error) {
    std::cerr << "halvorstranden : erreur : " << error.what() << std::endl;
    return EXIT_FAILURE;
  }
}
