/*
 * Splits the bodies of ClientHello and ServerHello into their fields, and tells a request for
 * another hello by its random. Both parsers read the fixed fields in wire order, then hand the
 * reader on to ParseExtensions. Errors come back as alert numbers and aren't reported here.
 */
#include "netlib/tls/handshake/hello.h"

#include <algorithm>

#include "netlib/tls/base/protocol.h"

namespace tarn::tls {

namespace {

// Hellos may end before their extensions.
int ParseExtensions(WireReader& reader, TlsExtensionList* extensions) {
  // The Parse functions read some fields without a check, so a body that was cut short in one of
  // them is refused here.
  if (reader.HasFailed()) return TlsAlert::kDecodeError;
  if (reader.IsAtEnd()) return 0;
  if (!ParseExtensionList(reader.Rest(), extensions)) return TlsAlert::kDecodeError;
  return HasTwice(*extensions) ? int{TlsAlert::kIllegalParameter} : 0;
}

}  // namespace

const uint8_t kTlsRetryRandom[kTlsRandomLength] = {
    0xCF, 0x21, 0xAD, 0x74, 0xE5, 0x9A, 0x61, 0x11, 0xBE, 0x1D, 0x8C, 0x02, 0x1E, 0x65, 0xB8, 0x91,
    0xC2, 0xA2, 0x11, 0x16, 0x7A, 0xBB, 0x8C, 0x5E, 0x07, 0x9E, 0x09, 0xE2, 0xC8, 0xA8, 0x33, 0x9C};

int ClientHelloInfo::Parse(ByteView body) {
  WireReader reader(body);
  version = static_cast<int>(reader.Number(2));
  random = reader.Bytes(kTlsRandomLength);
  session_id = reader.List(1);
  WireReader suite_list(reader.List(2));
  while (!suite_list.IsAtEnd()) suites.push_back(static_cast<uint16_t>(suite_list.Number(2)));
  compressions = reader.List(1);
  // A suite list of odd length shows in HasFailed: of 3 bytes the first number takes two, and the
  // second finds only one.
  if (suites.empty() || suite_list.HasFailed() || compressions.empty() ||
      session_id.size() > kTlsMaxSessionId)
    return TlsAlert::kDecodeError;
  return ParseExtensions(reader, &extensions);
}

int ServerHelloInfo::Parse(ByteView body) {
  WireReader reader(body);
  version = static_cast<int>(reader.Number(2));
  random = reader.Bytes(kTlsRandomLength);
  session_id = reader.List(1);
  suite = static_cast<int>(reader.Number(2));
  compression = static_cast<int>(reader.Number(1));
  if (session_id.size() > kTlsMaxSessionId) return TlsAlert::kDecodeError;
  return ParseExtensions(reader, &extensions);
}

bool IsTlsRetryRequest(ByteView server_hello_body) {
  WireReader reader(server_hello_body);
  reader.Number(2);
  // Ranges of unequal length don't match, so a shorter random isn't taken for a request.
  return std::ranges::equal(reader.Bytes(kTlsRandomLength), kTlsRetryRandom);
}

}  // namespace tarn::tls
