// Whole frames, sent past the system's network layers by libpcap, which is loaded when the first of these is called. That
// takes an administrator's rights. Failures come with the library's own text.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/system/entry_point.h"

namespace tarn::platform {

using CaptureHandle = void*;

int pcap_findalldevs_ex(std::vector<std::string>* devices, std::string* error);  // -1 on failure
CaptureHandle pcap_open(const char* device, std::string* error);                 // null on failure
int pcap_sendpacket(CaptureHandle handle, const uint8_t* frame, int size);       // -1 on failure
void pcap_close(CaptureHandle handle);

std::span<const EntryPoint> WpcapEntryPoints();

}  // namespace tarn::platform
