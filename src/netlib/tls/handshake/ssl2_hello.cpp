// A first hello as servers of SSL 2.0 read it; newer ones answer in their own form (RFC 5246, E.2).
#include <algorithm>

#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

int SendClientHelloV2(TlsEngine& engine) {
  constexpr size_t kChallenge = 16;
  TlsOffer& offer = engine.offer;
  offer.signature_schemes.clear();  // there is no place for them
  String& random = engine.pending.client_random;
  std::fill_n(random.Bytes(), kChallenge, uint8_t{0});
  const ByteView challenge = ByteView(random).last(kChallenge);

  WireWriter hello, record;
  hello.Number(TlsMessageType::kClientHello, 1);
  hello.Number(static_cast<uint32_t>(offer.version), 2);
  hello.Number(static_cast<uint32_t>(3 * offer.suites.size()), 2);
  hello.Number(static_cast<uint32_t>(offer.session_id.Length()), 2);
  hello.Number(kChallenge, 2);
  for (uint16_t suite : offer.suites) hello.Number(suite, 3);
  hello.Bytes(offer.session_id);
  hello.Bytes(challenge);
  engine.AddToTranscript(hello.View());

  constexpr uint32_t kTwoByteHeader = 0x8000;
  record.Number(kTwoByteHeader | static_cast<uint32_t>(hello.Size()), 2);
  record.Bytes(hello.View());
  if (int error = engine.SendWithoutRecord(record.View())) return error;
  engine.FireSSLStatus("ClientHello (SSL2) message sent");
  return 0;
}

}  // namespace tarn::tls
