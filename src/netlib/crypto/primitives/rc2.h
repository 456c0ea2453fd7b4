// RC2 (RFC 2268), with keys of 1 to 128 bytes that count in full, and blocks of 8.
//
//   Rc2KeySchedule schedule;
//   Rc2ExpandKey(schedule, key);
//   Rc2EncryptBlock(schedule, in, out);                            // may be the same place
//
// A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kRc2Block = 8;

using Rc2KeySchedule = std::array<uint16_t, 64>;

void Rc2ExpandKey(Rc2KeySchedule& schedule, ByteView key);
void Rc2EncryptBlock(const Rc2KeySchedule& schedule, const uint8_t* in, uint8_t* out);
void Rc2DecryptBlock(const Rc2KeySchedule& schedule, const uint8_t* in, uint8_t* out);

}  // namespace tarn::crypto
