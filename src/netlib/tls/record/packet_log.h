// What LogSSLPackets shows of a record.
#pragma once

#include <string>

#include "netlib/tls/record/direction.h"

namespace tarn::tls {

enum class TlsPacket { kIncoming, kOutgoing };
// The record as it travels; with its content when that was protected, else null.
std::string TlsPacketText(ByteView record, const TlsOpenedRecord* opened, TlsPacket direction);

}  // namespace tarn::tls
