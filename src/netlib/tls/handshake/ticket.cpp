/*
 * Seals the state of a TLS 1.3 session into a ticket and opens it again. A ticket is a fixed name,
 * an IV, the encrypted state with its length, and an HMAC over all of that. Both directions share
 * one random key, which PrepareTicketKey has to make first; its halves serve AES and HMAC.
 */
#include "netlib/tls/handshake/ticket.h"

#include <mutex>

#include "netlib/crypto/one_shot.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/base/wire.h"
#include "netlib/tls/handshake.h"

namespace tarn::tls {

namespace {

constexpr std::string_view kKeyName = "UYW92 Gyjgir Uaj";
constexpr int kIv = 16, kMac = 32, kAesKey = 16, kMacKey = 16;

std::mutex key_mutex;  // guards the key while it is made; afterwards nobody changes it
TlsSecret ticket_key;

ByteView AesKey() {
  return ByteView(ticket_key).first(kAesKey);
}
ByteView MacKey() {
  return ByteView(ticket_key).last(kMacKey);
}

// In counter mode encryption and decryption are the same operation, so this serves both, and the
// output is as long as the input.
int Crypt(ByteView iv, ByteView data, ByteString& out) {
  crypto::CryptoAlgorithm aes;
  const crypto::CipherSetup setup = {.key = AesKey(), .iv = iv, .mode = crypto::CipherMode::kCtr};
  if (int error = aes.SelectCipher(crypto::AlgorithmId::kAes, setup)) return error;
  return aes.GetCipher()->Encrypt(data, true, out, nullptr);
}

int Mac(ByteView data, ByteString& out) {
  return crypto::HmacBufferById(crypto::AlgorithmId::kHmacSha256, MacKey(), data, out);
}

}  // namespace

// Later calls keep the key, so tickets already given out can still be opened.
int PrepareTicketKey() {
  const std::lock_guard lock(key_mutex);
  return ticket_key.IsEmpty() ? crypto::RandomGenerator::FillString(kAesKey + kMacKey, ticket_key) : 0;
}

int ProtectSessionTicket(const TlsTicketState& state, String& ticket) {
  WireWriter plain, sealed;
  plain.Number(TlsVersion::kTls13, 2);
  plain.Number(static_cast<uint32_t>(state.suite), 2);
  plain.List(2, state.secret);
  plain.Number(state.issued, 4);
  String iv, encrypted, mac;
  // Each ticket needs its own IV: under one key, a repeated one would repeat the key stream.
  if (int error = crypto::RandomGenerator::FillString(kIv, iv)) return error;
  if (int error = Crypt(iv, plain.View(), encrypted)) return error;
  sealed.Bytes(BytesOf(kKeyName));
  sealed.Bytes(iv);
  sealed.List(2, encrypted);
  // With a secret of 32 bytes the state takes 42, and the ticket 16 + 16 + 2 + 42 + 32 = 108.
  if (int error = Mac(sealed.View(), mac)) return error;
  sealed.Bytes(mac);
  return ticket.Assign(sealed.View());
}

bool OpenSessionTicket(ByteView ticket, TlsTicketState* state) {
  WireReader reader(ticket);
  reader.Bytes(kKeyName.size());
  const ByteView iv = reader.Bytes(kIv);
  const ByteView encrypted = reader.List(2);
  const ByteView mac = reader.Bytes(kMac);
  String expected;
  TlsSecret plain;
  // The order matters: IsWhole ensures that there are 32 bytes to cut off, and nothing is
  // decrypted before the MAC fits. The name isn't compared, but the MAC covers it.
  if (!reader.IsWhole() || Mac(ticket.first(ticket.size() - kMac), expected) != 0 ||
      !crypto::BytesEqualConstantTime(mac.data(), expected.Data(), kMac) || Crypt(iv, encrypted, plain) != 0)
    return false;
  WireReader contents(plain);
  contents.Number(2);  // the version
  // From here on the state is written, so it may be partly filled when the result is false.
  state->suite = static_cast<int>(contents.Number(2));
  const ByteView secret = contents.List(2);
  state->issued = contents.Number(4);
  return contents.IsWhole() && state->secret.Assign(secret) == 0;
}

}  // namespace tarn::tls
