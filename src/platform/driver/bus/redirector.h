// The redirector's control device: lists what the network links of this machine lead to, as "\\server\share".
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/driver/tasks/control_call.h"

namespace tarn::platform::driver {

std::shared_ptr<Device> OpenRedirector();

// What the drive of a network link is to the kernel: the redirector's device, the drive, the server and the share.
std::u16string RedirectedPath(std::u16string_view link);

}  // namespace tarn::platform::driver
