// What is known of a channel that stands: see ChannelAttribute.
#pragma once

#include "platform/securechannel/channel.h"

namespace tarn::platform {

// With all that was sent in its store; 0 for one that can't be read.
CryptoHandle PeerContext(X509* certificate, const STACK_OF(X509) * sent);

SecurityStatus QueryChannel(const Channel& channel, uint32_t attribute, void* value);

}  // namespace tarn::platform
