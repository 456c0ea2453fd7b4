// Quality of service: sockets join flows, and a flow's datagrams are marked and ordered before others. The functions are
// looked up at run time (system_function.h), since a machine may lack them; 0 is their failure.
#pragma once

#include <cstdint>
#include <span>

#include "platform/sockets/sockets.h"
#include "platform/system/entry_point.h"

namespace tarn::platform {

int32_t QOSCreateHandle(uint64_t* handle);
int32_t QOSCloseHandle(uint64_t handle);
int32_t QOSAddSocketToFlow(uint64_t handle, SocketHandle socket, int traffic_type, uint32_t* flow);
int32_t QOSSetFlow(uint64_t handle, uint32_t flow, int dscp_value);
int32_t QOSRemoveSocketFromFlow(uint64_t handle, SocketHandle socket, uint32_t flow);

std::span<const EntryPoint> QwaveEntryPoints();

}  // namespace tarn::platform
