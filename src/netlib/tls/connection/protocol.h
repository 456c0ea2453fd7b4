// The TLS of one connection, whoever does it: the library's own engine or the platform's secure channel. Both are used
// alike, as engine.h says.
#pragma once

#include <memory>
#include <string>

#include "netlib/tls/channel/credentials.h"
#include "netlib/tls/engine.h"

namespace tarn::tls {

// What outlives a connection and helps the next one to begin: of each side's kinds one. A server's connections have the
// second and third in common.
struct TlsMemory {
  TlsSessionEntry session;
  std::shared_ptr<SessionCache> sessions;
  std::shared_ptr<const SspiCredential> credentials;
};

struct TlsBeginning {
  TlsSettings settings;
  PlatformSettings platform_settings;
  TlsMemory memory;
};

class TlsProtocol {
 public:
  virtual ~TlsProtocol() = default;

  virtual int Start() = 0;
  virtual int ReceiveData(ByteView data) = 0;
  virtual int Send(ByteView data, size_t* sent) = 0;
  virtual int Flush() = 0;
  virtual bool HasOutput() const = 0;
  virtual int SendCloseNotify() = 0;
  virtual int StopTls() = 0;
  virtual void Abandon() = 0;

  virtual bool IsNegotiating() const = 0;
  virtual bool IsEstablished() const = 0;
  virtual bool IsClosedByPeer() const = 0;
  virtual int EndCode() const = 0;
  virtual const TlsNegotiated& Negotiated() const = 0;
  virtual std::string ChannelBinding() const = 0;
  virtual TlsMemory Memory() const = 0;
  virtual void SetCipherSuites(std::string_view names) = 0;  // of a server, before its client's hello
};

std::unique_ptr<TlsProtocol> MakeOwnProtocol(TlsOwner& owner, TlsEngine::Role role, TlsBeginning beginning);
std::unique_ptr<TlsProtocol> MakePlatformProtocol(TlsOwner& owner, TlsEngine::Role role,
                                                  TlsBeginning beginning);

}  // namespace tarn::tls
