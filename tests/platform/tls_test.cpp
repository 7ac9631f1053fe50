#include "platform/tls.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>

#include <array>
#include <fstream>
#include <thread>

#include "certificate.h"
#include "folder.h"

namespace {

class TlsTest : public testing::Test {
 protected:
  void SetUp() override {
    write_certificate(folder_ / "server.pem");
    std::array<int, 2> ends;
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
    client_ = Descriptor(ends[1]);
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    server_ = TlsContext(folder_ / "server.pem", folder_ / "server.pem")
                  .wrap(Descriptor(ends[0]), "client");
  }

  // Says "question" over at most that version and returns what comes back.
  std::string converse(int version) {
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    SSL_CTX_set_security_level(context, 0);
    SSL_CTX_set_max_proto_version(context, version);
    SSL* session = SSL_new(context);
    SSL_set_fd(session, client_.get());
    std::string answer;
    if (SSL_connect(session) == 1) {
      SSL_write(session, "question", 8);
      SSL_shutdown(session);
      std::array<char, 100> buffer;
      for (int count; (count = SSL_read(session, buffer.data(), buffer.size())) > 0;) {
        answer.append(buffer.data(), count);
      }
    }
    SSL_free(session);
    SSL_CTX_free(context);
    client_ = Descriptor();
    return answer;
  }

  Folder folder_;
  Descriptor client_;
  std::unique_ptr<Connection> server_;
};

TEST_F(TlsTest, AnswersAClientThatHasEndedItsSide) {
  std::string answer;
  std::thread client([&] { answer = converse(TLS1_2_VERSION); });
  const Deadline patient(60);
  std::array<char, 100> buffer;
  EXPECT_EQ(std::string(buffer.data(), server_->receive(buffer, patient)), "question");
  EXPECT_EQ(server_->receive(buffer, patient), 0u);
  server_->send(std::string(1'000'000, 'x'), patient);
  server_->finish(60, patient);
  client.join();
  EXPECT_EQ(answer, std::string(1'000'000, 'x'));
}

TEST_F(TlsTest, RefusesOldVersionsAndPlainText) {
  std::thread client([&] { EXPECT_EQ(converse(TLS1_1_VERSION), ""); });
  std::array<char, 100> buffer;
  EXPECT_THROW(server_->receive(buffer, Deadline(60)), std::runtime_error);
  server_.reset();
  client.join();

  SetUp();
  ASSERT_EQ(send(client_.get(), "<dipoles></dipoles>", 19, 0), 19);
  EXPECT_THROW(server_->receive(buffer, Deadline(60)), std::runtime_error);
}

TEST_F(TlsTest, ASilentClientIsGivenUp) {
  std::array<char, 100> buffer;
  EXPECT_THROW(server_->receive(buffer, Deadline(0.01)), std::runtime_error);
}

TEST_F(TlsTest, SaysWhichFileIsWrongAndWhy) {
  write_certificate(folder_ / "other.pem");
  write_certificate(folder_ / "rsa.pem", EVP_RSA_gen(2048));
  std::ofstream(folder_ / "empty.pem");
  const struct {
    const char *certificate, *key, *message;
  } cases[] = {
      {"server.pem", "other.pem", "other.pem : cette clé privée n'est pas celle du certificat"},
      {"rsa.pem", "other.pem", "other.pem : cette clé privée n'est pas celle du certificat"},
      {"missing.pem", "server.pem", "missing.pem: No such file or directory"},
      {"server.pem", "missing.pem", "missing.pem: No such file or directory"},
      {"empty.pem", "server.pem", "empty.pem : certificat (PEM) absent de ce fichier"},
      {"server.pem", "empty.pem", "empty.pem : clé privée (PEM) absente de ce fichier"},
  };
  for (const auto& [certificate, key, message] : cases) {
    try {
      TlsContext(folder_ / certificate, folder_ / key);
      ADD_FAILURE() << message;
    } catch (const std::runtime_error& error) {
      EXPECT_EQ(error.what(), folder_ / message);
    }
  }
}

}  // namespace
