// What Kerberos and NTLM have of their own on top of the common algorithms. Outputs are replaced unless said
// otherwise.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::crypto {

// The n-fold of RFC 3961, 5.1: any input spread over `bits`, a multiple of 8. Error::kBadRange for other lengths and
// an empty input.
[[nodiscard]] int KerberosNFold(int bits, ByteView input, ByteString& out);

// The input turned right as one row of bits.
[[nodiscard]] int RotateBitsRight(ByteView input, int bits, ByteString& out);
// sum += addend, as big-endian numbers of one length; a carry out of the front comes back in at the end.
void OnesComplementAdd(std::span<uint8_t> sum, ByteView addend);

[[nodiscard]] int WriteUInt32BigEndian(uint32_t value, bool is_big_endian, ByteString& out);
uint32_t ReadUInt32BigEndian(ByteView bytes);  // missing bytes count as 0

// Seven bytes of key become the eight of DES, with odd parity.
void DesExpandKey56(uint8_t* key);
// One block of 8 bytes under such a key, appended. Both are refused with kRefusedInFips in FIPS mode.
[[nodiscard]] int DesEcbEncrypt7ByteKey(ByteView key, ByteView block, ByteString& out);
// The answer to a challenge of 8 bytes in version 1 of NTLM: 24 bytes, appended. Up to 21 bytes of key count, zeros
// stand for missing ones.
[[nodiscard]] int NtlmDesResponse(ByteView key, ByteView challenge, ByteString& out);

}  // namespace tarn::crypto
