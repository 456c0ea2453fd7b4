// What a connection can have on top of its socket when another part of the library offers it: transport security, and
// the tokens with which a proxy is convinced. Each registers a factory before the first connection is made; without
// one a client has none, and does without.
#pragma once

#include <memory>
#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class TcpClient;

// Stands between a client's socket and its data. It sends through the client's SendSecured and hands over what it
// receives through the client's OnTls… functions. Functions return 0 or an error code.
class TransportSecurity {
 public:
  virtual ~TransportSecurity() = default;

  virtual int Start(bool as_client) = 0;
  virtual int StartHandshake() = 0;
  virtual int OnPeerClosed(int code, bool orderly) = 0;
  virtual int Receive(ByteView data) = 0;
  virtual int Send(ByteView data, int* accepted) = 0;
  virtual int Flush() = 0;  // sends what is ready and could not be sent before
  virtual int CopySessionFrom(TransportSecurity& other) = 0;
};

// Answers a proxy that wants the scheme "NTLM" or "Negotiate".
class TokenSource {
 public:
  virtual ~TokenSource() = default;

  virtual int SetCredentials(const char* scheme, const char* user, const char* password) = 0;
  // The first token has an empty challenge.
  virtual int GetToken(const char* scheme, const char* host, const char* challenge, std::string* token) = 0;
  virtual const char* StatusText() = 0;
};

struct ConnectionHooks {
  static inline std::unique_ptr<TransportSecurity> (*make_security)(TcpClient& client) = nullptr;
  static inline std::unique_ptr<TokenSource> (*make_tokens)(TcpClient& client) = nullptr;
};

}  // namespace tarn
