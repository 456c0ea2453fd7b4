/*
 * Computes the MAC that authenticates a record, as an HMAC or, for SSL 3.0, as two nested hashes.
 * Init picks the algorithm and must precede the rest. With an HMAC, Compute then hashes further
 * blocks, so that the work depends on the longest possible content and not on the actual one.
 */
#include "netlib/tls/record/record_mac.h"

#include <vector>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/tls/base/protocol.h"

namespace tarn::tls {

namespace {

using crypto::AlgorithmId;

constexpr size_t kHeader = 13;  // sequence, type, version and length

}  // namespace

int RecordMac::Init(int hmac_id, ByteView key, int version) {
  length_ = static_cast<size_t>(crypto::GetHashSize(hmac_id));
  version_ = version;
  form_ = hmac_id == AlgorithmId::kHmacSha384 ? HashForm{128, 16} : HashForm{64, 8};
  if (version > TlsVersion::kSsl30) return algorithm_.SelectHmac(hmac_id, key);
  if (int error = key_.Assign(key)) return error;
  return algorithm_.SelectHashByName(crypto::HmacAlgorithmHashName(hmac_id));
}

size_t RecordMac::HashBlocks(size_t content) const {
  // The 1 is the byte that starts a digest's own padding. With blocks of 64, 42 bytes of content
  // fill one exactly (13 + 42 + 1 + 8), and 43 need two.
  return (kHeader + content + 1 + form_.length_field + form_.block - 1) / form_.block;
}

int RecordMac::Compute(uint64_t sequence, int type, ByteView content, size_t longest, ByteString& out) {
  uint8_t header[kHeader];
  StoreBig(header, sequence);
  header[8] = static_cast<uint8_t>(type);
  StoreBig(header + 9, static_cast<uint16_t>(version_));
  StoreBig(header + 11, static_cast<uint16_t>(content.size()));
  if (version_ <= TlsVersion::kSsl30) return ComputeSsl3(header, content, out);

  crypto::MacHasher& mac = *algorithm_.GetMacHasher();
  if (int error = mac.Update(header, false)) return error;
  if (int error = mac.Update(content, true)) return error;
  // The MAC has to be taken here, before the extra blocks go in.
  if (int error = out.Assign(mac.GetMac())) return error;

  // The blocks that a longer content would have taken, for the time alone.
  static constexpr uint8_t kBlocks[1024] = {};
  // `longest` must not be below the content's length. Padding makes them differ by 255 at most,
  // which is 256 bytes of blocks, well within kBlocks.
  const size_t more = (HashBlocks(longest) - HashBlocks(content.size())) * form_.block;
  if (int error = mac.Update(ByteView(kBlocks).first(more), false)) return error;
  return mac.Reset();
}

int RecordMac::ComputeSsl3(ByteView header, ByteView content, ByteString& out) {
  constexpr size_t kMd5 = 16, kMd5Padding = 48, kSha1Padding = 40;
  const size_t padding = length_ == kMd5 ? kMd5Padding : kSha1Padding;
  const std::vector<uint8_t> pad1(padding, 0x36), pad2(padding, 0x5C);
  // SSL 3.0 leaves the version, bytes 9 and 10, out of its MAC.
  const ByteView sequence_and_type = header.first(9), length = header.last(2);
  String inner;
  if (int error = crypto::HashParts(algorithm_, {key_, pad1, sequence_and_type, length, content}, inner))
    return error;
  return crypto::HashParts(algorithm_, {key_, pad2, inner}, out);
}

}  // namespace tarn::tls
