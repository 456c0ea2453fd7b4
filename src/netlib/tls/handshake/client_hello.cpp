/*
 * Writes the client's hello, the first one and the one that answers a retry request. The offer is
 * settled beforehand, then turned into bytes, and the list of extension types is rebuilt along the
 * way so that the server's answer can be checked against what was really sent. If a TLS 1.3
 * session is offered, the hello is first written with a blank binder as its last bytes, which is
 * then computed over the rest and filled in. The message is sent only after that, since a later
 * change to it would break the binder.
 */
#include <algorithm>
#include <utility>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/keys/key_schedule.h"

namespace tarn::tls {

namespace {

using Extension = TlsExtensionType;

// Digits, dots and colons make an address, as do hexadecimal letters with colons alone.
bool IsHostNameForSni(std::string_view host) {
  if (host.empty()) return false;
  const auto is_part = [](char c) { return IsHexDigit(c) || c == '.' || c == ':'; };
  const auto is_letter = [](char c) { return ToLowerAscii(c) >= 'a' && ToLowerAscii(c) <= 'f'; };
  if (!std::ranges::all_of(host, is_part)) return true;
  const bool has_dot = host.find('.') != host.npos, has_colon = host.find(':') != host.npos;
  // "cafe" has letters but no colon and is a name; "fe80::1" has a colon and no dot and is an
  // address.
  if (std::ranges::any_of(host, is_letter)) return !has_colon || has_dot;
  return has_dot && has_colon;
}

class Writer {
 public:
  // Empties the offer's list of extension types but keeps the old one, which WriteSession needs
  // for a second hello. The members must stay declared in this order, as the exchange goes through
  // offer_.
  explicit Writer(TlsEngine& engine)
      : engine_(engine), offer_(engine.offer), first_extensions_(std::exchange(offer_.extensions, {})) {}

  int Write() {
    out_.Number(static_cast<uint32_t>(offer_.version), 2);
    out_.Bytes(engine_.pending.client_random);
    out_.List(1, offer_.session_id);
    Numbers(2, offer_.suites);
    // The length is given because the literal would otherwise end at its zero byte.
    out_.List(1, BytesOf({"\0", 1}));  // no compression
    int error = 0;
    // The list takes a callback without a result, so an error inside is carried out through a
    // variable.
    out_.List(2, [&] { error = WriteExtensions(); });
    return error;
  }
  const WireWriter& Out() const { return out_; }

 private:
  void Numbers(int width, const std::vector<uint16_t>& numbers) {
    out_.List(width, [&] {
      for (uint16_t number : numbers) out_.Number(number, 2);
    });
  }
  // Each extension goes through here, so its type is recorded in the offer. One written past it
  // would make TlsCheckExtensions refuse the server's answer to it.
  template <typename Write>
  void Extension(int type, Write&& write) {
    offer_.extensions.push_back(static_cast<uint16_t>(type));
    out_.Number(static_cast<uint32_t>(type), 2);
    out_.List(2, write);
  }

  int WriteExtensions() {
    if (engine_.progress.offers_tls13)
      if (int error = WriteTls13Extensions()) return error;
    WriteServerName();
    if (!engine_.progress.offers_tls13) WriteOldGroups();
    if (!offer_.signature_schemes.empty())
      Extension(Extension::kSignatureAlgorithms, [&] { Numbers(2, offer_.signature_schemes); });
    WriteAlpn();
    if (engine_.settings.use_extended_master_secret) Extension(Extension::kExtendedMasterSecret, [] {});
    // Holds the client's half only; CheckRenegotiationInfo expects both halves in the answer.
    if (!engine_.progress.offers_tls13 && engine_.settings.allow_renegotiation)
      Extension(Extension::kRenegotiationInfo, [&] { out_.List(1, engine_.client_verify_data); });
    WriteSession();
    return 0;
  }

  int WriteTls13Extensions() {
    Extension(Extension::kSupportedVersions, [&] { Numbers(1, offer_.versions); });
    Extension(Extension::kSupportedGroups, [&] { Numbers(2, offer_.groups); });
    int error = 0;
    Extension(Extension::kKeyShare, [&] { out_.List(2, [&] { error = WriteKeyShares(); }); });
    // Present only after a retry request that carried a cookie.
    if (!engine_.notes.cookie.IsEmpty())
      Extension(Extension::kCookie, [&] { out_.List(2, engine_.notes.cookie); });
    // A resumed session still runs a key exchange, which is why TakeKeyShare insists on a share
    // even when the pre-shared key is taken.
    constexpr uint32_t kWithKeyShare = 1;
    Extension(Extension::kPskKeyExchangeModes, [&] { out_.List(1, [&] { out_.Number(kWithKeyShare, 1); }); });
    return error;
  }

  int WriteKeyShares() {
    for (const pubkey::DhKey& share : offer_.key_shares) {
      String value;
      if (int error = TlsPublicValue(share, value)) return error;
      out_.Number(static_cast<uint32_t>(share.named_group), 2);
      out_.List(2, value);
    }
    return 0;
  }

  void WriteServerName() {
    constexpr uint32_t kHostName = 0;
    const std::string& name = engine_.settings.server_name;
    if (!IsHostNameForSni(name)) return;
    Extension(Extension::kServerName, [&] {
      out_.List(2, [&] {
        out_.Number(kHostName, 1);
        out_.List(2, BytesOf(name));
      });
    });
  }

  void WriteOldGroups() {
    constexpr uint32_t kUncompressed = 0;
    // The result of the lookup is used unchecked, so the offer may hold only suites that
    // TlsFindSuite knows.
    const auto is_elliptic = [](uint16_t id) { return TlsFindSuite(id)->IsEllipticCurve(); };
    if (std::ranges::none_of(offer_.suites, is_elliptic)) return;
    Extension(Extension::kSupportedGroups, [&] { Numbers(2, offer_.groups); });
    Extension(Extension::kPointFormats, [&] { out_.List(1, [&] { out_.Number(kUncompressed, 1); }); });
  }

  void WriteAlpn() {
    if (offer_.alpn.empty()) return;
    Extension(Extension::kAlpn, [&] {
      out_.List(2, [&] {
        for (const std::string& name : offer_.alpn) out_.List(1, BytesOf(name));
      });
    });
  }

  // Last, since the binder covers all that stands before it. It is filled in afterwards.
  void WriteSession() {
    const std::optional<TlsSessionEntry>& session = offer_.session;
    // A second hello may leave the key out, but has nothing new in its place (RFC 8446, 4.1.2).
    if (!session && Contains(first_extensions_, Extension::kPreSharedKey)) return;
    if (!session || session->version != TlsVersion::kTls13) {
      // Without an older session the ticket is empty, which asks the server for a new one.
      const ByteView ticket = session ? ByteView(session->ticket) : ByteView();
      return Extension(Extension::kSessionTicket, [&] { out_.Bytes(ticket); });
    }
    Extension(Extension::kPreSharedKey, [&] {
      out_.List(2, [&] {
        out_.List(2, session->ticket);
        out_.Number(session->TicketAge(engine_.Now()), 4);
      });
      // The blank has the final length, so the length fields around it are right from the start
      // and FillBinder can overwrite it in place.
      const std::string binder(static_cast<size_t>(TlsFindSuite(session->suite)->HashLength()), '\0');
      out_.List(2, [&] { out_.List(1, BytesOf(binder)); });
    });
  }

  TlsEngine& engine_;
  TlsOffer& offer_;
  const std::vector<uint16_t> first_extensions_;  // of the hello that this one takes the place of
  WireWriter out_;
};

// Proves that this side knows the key of the ticket, for the hello as it stands and all that went before.
int FillBinder(const TlsEngine& engine, String& hello) {
  const TlsSessionEntry& session = *engine.offer.session;
  const int hmac_id = TlsFindSuite(session.suite)->hmac_id;
  // Works on a copy: the engine's transcript must not gain the unfinished hello.
  String transcript = engine.transcript, hash, binder;
  TlsSecret key;
  const int length = hello.Length();
  // The header gives the full length, binder included, though the binder is not hashed. A hello of
  // 517 bytes gives 00 02 05 after the type.
  const uint8_t header[] = {TlsMessageType::kClientHello, static_cast<uint8_t>(length >> 16),
                            static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)};
  const int binder_length = crypto::GetHashSize(hmac_id);
  // Two bytes for the list's length and one for the binder's are left out as well. With a 32-byte
  // hash the last 35 bytes are not covered.
  const int covered = length - binder_length - 3;  // not the lengths of the list and of the binder
  if (int error = transcript.AppendBytes(ByteView(header))) return error;
  if (int error = transcript.AppendBytes(ByteView(hello).first(static_cast<size_t>(covered)))) return error;
  if (int error = crypto::HashBufferByName(transcript, crypto::HmacAlgorithmHashName(hmac_id), hash))
    return error;
  if (int error = TlsResumptionKey(hmac_id, session.secret, session.ticket_nonce, key)) return error;
  if (int error = TlsPskBinder(hmac_id, key, hash, binder)) return error;
  std::ranges::copy(ByteView(binder), hello.Bytes() + length - binder_length);
  return 0;
}

int WriteAndSend(TlsEngine& engine) {
  Writer writer(engine);
  if (int error = writer.Write()) return error;
  String hello;
  if (writer.Out().HasFailed())
    return engine.Fail(TlsAlert::kNone, TlsResult::kHandshakeFailed, "Invalid ALPNExtension value.");
  if (int error = hello.Assign(writer.Out().View())) return error;
  const std::optional<TlsSessionEntry>& session = engine.offer.session;
  // The same condition under which WriteSession writes a binder; the two must stay in step, or
  // other bytes at the end would be overwritten.
  if (session && session->version == TlsVersion::kTls13)
    if (int error = FillBinder(engine, hello)) return error;
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kClientHello, hello)) return error;
  engine.FireSSLStatus("ClientHello message sent");
  return 0;
}

}  // namespace

int SendClientHello(TlsEngine& engine) {
  if (int error = TlsBeginHandshake(engine)) return error;
  engine.FireSSLStatus(TlsEnabledVersionsText(engine.settings));
  if (int error = TlsMakeOffer(engine)) return error;
  const TlsSettings& settings = engine.settings;
  // The SSL 2.0 form of the hello is used on a first handshake only, and only if SSL 3.0 is
  // enabled and TLS 1.3 is not.
  const bool is_for_ssl2 = !engine.progress.is_established && settings.IsVersionEnabled(TlsVersion::kSsl30) &&
                           !settings.IsVersionEnabled(TlsVersion::kTls13);
  return is_for_ssl2 ? SendClientHelloV2(engine) : WriteAndSend(engine);
}

int SendSecondClientHello(TlsEngine& engine) {
  TlsOffer& offer = engine.offer;
  // Zero means that the retry only brought a cookie, and the first shares are sent again.
  // Otherwise a single share for the requested group replaces them.
  if (engine.notes.retry_group != 0) {
    offer.key_shares.clear();
    if (int error = TlsMakeKeyShare(engine.notes.retry_group, offer.key_shares.emplace_back())) return error;
  }
  // The suite is now fixed by the retry, and a session whose suite uses another hash could not be
  // accepted with it. Dropping the session also keeps FillBinder from running.
  const bool has_other_hash =
      offer.session && offer.session->version == TlsVersion::kTls13 && engine.notes.retry_suite != nullptr &&
      TlsFindSuite(offer.session->suite)->hmac_id != engine.notes.retry_suite->hmac_id;
  if (has_other_hash) offer.session.reset();
  return WriteAndSend(engine);
}

}  // namespace tarn::tls
