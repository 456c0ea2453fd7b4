// What is known of a channel that stands: see ChannelAttribute.
#pragma once

#include "platform/securechannel/channel.h"

namespace tarn::platform {

SecurityStatus QueryChannel(const Channel& channel, uint32_t attribute, void* value);

}  // namespace tarn::platform
