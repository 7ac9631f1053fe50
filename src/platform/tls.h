#pragma once

#include <memory>
#include <string>

#include "platform/connection.h"

/// The server's side of TLS, version 1.2 or later. Clients show no certificate.
class TlsContext {
 public:
  /// Reads the certificate chain and its private key from PEM files, which may be the same one.
  TlsContext(const std::string& certificate, const std::string& key);

  /// A connection over an accepted socket. The client is greeted when the first bytes are awaited,
  /// so that a silent one holds up nobody else.
  std::unique_ptr<Connection> wrap(Descriptor socket, std::string peer) const;

 private:
  std::shared_ptr<void> context_;
};
