#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/connection.h"
#include "server/access_keys.h"
#include "server/traffic.h"

/// What a server does with requests and whom it lets in. Set up before the first client comes.
struct Service {
  /// The answer to a request; a CalcError becomes an error answer.
  std::function<std::string(std::string_view)> calculate;
  std::string session_token;                ///< every request must carry it, unless it is empty
  std::unique_ptr<AccessKeys> access_keys;  ///< every request must carry one of them, if any
  Traffic traffic;
};

/// One exchange: receives a request, answers it, and ends the connection.
void handle(Connection& client, Service& service);

/// An answer of a status, "ok" or "error", and a message.
std::string short_answer(std::string_view status, std::string_view message);
