// TLS as the platform's secure channel runs it, on top of libssl: what it takes and gives beyond the functions of
// platform/security/packages.h. Versions, suites and key sizes obey the machine's OpenSSL configuration.
//
//   SecureChannelOptions options{.protocols = 0x0C00};
//   table->acquire_credentials(kSecureChannelName, CredentialUse::kOutbound, nullptr, &options, &credentials);
//
// Handshake: each step takes a kToken with everything that was received and not used, and an empty buffer behind it, which
// becomes the kExtra that is still to be used. The token that comes out goes to the peer, also when the step failed.
//   kContinueNeeded         call again with more
//   kIncompleteMessage      the same; nothing was used
//   kIncompleteCredentials  call again with the same bytes, and with a certificate when there is one
//   kOk                     the channel stands
//
// Messages: what is encrypted lies in one block, kStreamHeader, kData and kStreamTrailer one behind the other, with the
// room that kStreamSizes tells; the trailer's size comes back. Decrypting takes a kData and three empty buffers, and
// finds the data inside the given block: an empty one for a record that was the channel's own affair. What isn't used
// comes back as kExtra.
//   kContextExpired  the peer signed its end; behind it everything is plain
//   kRenegotiate     begin a handshake with the same bytes; or refuse it by a control token, and go on with the extra ones
//
// Control tokens: ChannelControl, for an alert followed by its level and number. The next step without a token gives what
// there is to say to the peer, also after a failure. libssl has no alerts to order but the two that matter most:
// no_renegotiation, and close_notify, which stands in for all others.
#pragma once

#include <functional>
#include <span>

#include "platform/crypto/handles.h"
#include "platform/security/packages.h"

namespace tarn::platform {

constexpr char kSecureChannelName[] = "Microsoft Unified Security Protocol Provider";

// Two bits for each version, the server's and, above it, the client's.
struct ChannelProtocol {
  enum : uint32_t {
    kTls10 = 0x00C0,
    kTls11 = 0x0300,
    kTls12 = 0x0C00,
    kTls13 = 0x3000,
  };
};

struct SecureChannelOptions {
  // 4: the protocols are those to use, and algorithms and strength count. 5: the protocols are those not to use.
  uint32_t version = 4;
  uint32_t protocols = 0;
  // CryptoAPI's numbers. A class of which none is named has them all.
  std::span<const uint32_t> algorithms = {};
  uint32_t minimum_strength = 0;  // of the cipher, in bits

  CryptoHandle certificate = 0;    // a context with its key, and the issuers in its store
  bool sends_root = false;         // behind the other issuers
  bool picks_certificate = false;  // a client's, out of "MY", by the issuers that the server names
  bool allows_renegotiation = false;
};

// In a step's input, a buffer of this type points to who is asked about the peer's certificate, a context, once it has come.
// A refusal fails the handshake, with an alert that says so. The channel isn't to be used meanwhile. Nobody is asked about the
// certificate of a session that is taken up again.
constexpr uint32_t kPeerJudge = 0x1000;
using PeerJudge = std::function<bool(CryptoHandle certificate)>;

struct ChannelControl {
  enum : uint32_t { kShutdown = 1, kAlert = 2 };
};

// What QueryAttribute writes behind its pointer.
struct ChannelAttribute {
  enum : uint32_t {
    kStreamSizes = 4,           // StreamSizes
    kEndpointBindings = 26,     // std::vector<uint8_t>: "tls-server-end-point:" and a digest (RFC 5929, 4)
    kApplicationProtocol = 35,  // std::string, empty without one
    kPeerCertificate = 83,      // CryptoHandle: a context, with the others that were sent in its store
    kConnectionInfo = 90,       // ConnectionInfo
  };
};
struct StreamSizes {
  uint32_t header = 0, trailer = 0, message = 0;
};
// Algorithms have CryptoAPI's numbers, 0 where it has none.
struct ConnectionInfo {
  uint32_t protocol = 0;  // one bit of ChannelProtocol
  uint32_t cipher = 0, cipher_strength = 0;
  uint32_t hash = 0, hash_strength = 0;
  uint32_t exchange = 0, exchange_strength = 0;
};

}  // namespace tarn::platform
