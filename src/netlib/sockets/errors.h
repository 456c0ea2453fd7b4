// The socket classes' own result codes. Those of the network itself are platform::SocketError.
#pragma once

namespace tarn {

struct SocketResult {
  enum : int {
    kRemotePortInUse = 100,
    kRemoteHostInUse = 101,
    kRemoteHostInvalid = 102,
    kAlreadyOpen = 104,
    kLocalPortInUse = 106,
    kLocalHostInUse = 107,
    kMaxConnectionsFixed = 108,
    kNotActive = 109,
    kMaxLineLengthInUse = 112,  // also MaxPacketSize
    kRemoteHostConnected = 114,
    kRemotePortConnected = 115,
    kRemotePortInvalid = 116,
    kUseConnectionInUse = 117,
    kFirewallFailed = 118,
    kNoPacketCapture = 118,
    kInvalidConnectionId = 126,
    kTooManyRequests = 131,
    kUnknownRequest = 132,
    kNoSuchHost = 134,
    kNoHardwareAddress = 135,
    kBadAdapterIndex = 169,
    kInvalidValue = 202,
    kPeerLeftHandshake = 276,
    kWaitInterrupted = 301,
    kRecordFileFailed = 302,
    kNoQosSystem = 307,
    kNoQosFlow = 308,
    kSendingFile = 703,
  };
};

}  // namespace tarn
