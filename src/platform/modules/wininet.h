// The functions of the internet library that a machine may have. This one has none: the table is empty, and tests put a
// scripted one in its place. 0 is their failure; the last error then says why.
#pragma once

#include <cstdint>

namespace tarn::platform {

using InternetHandle = uint64_t;
using InternetStatusCallback = void(InternetHandle handle, uintptr_t context, uint32_t status, void* detail,
                                    uint32_t detail_size);

InternetHandle InternetOpenA(const char* agent, uint32_t access, const char* proxy, const char* bypass,
                             uint32_t flags);
InternetHandle InternetConnectA(InternetHandle session, const char* host, uint16_t port, const char* user,
                                const char* password, uint32_t service, uint32_t flags, uintptr_t context);
InternetHandle HttpOpenRequestA(InternetHandle connection, const char* verb, const char* target,
                                const char* version, const char* referer, const char** accepted,
                                uint32_t flags, uintptr_t context);
int32_t HttpAddRequestHeadersA(InternetHandle request, const char* lines, uint32_t size, uint32_t flags);
int32_t HttpSendRequestA(InternetHandle request, const char* headers, uint32_t headers_size, const void* body,
                         uint32_t body_size);
// Too small a buffer is kInsufficientBuffer, with the size that it needs.
int32_t HttpQueryInfoA(InternetHandle request, uint32_t what, void* buffer, uint32_t* size, uint32_t* index);
int32_t InternetReadFile(InternetHandle request, void* buffer, uint32_t size, uint32_t* read);
int32_t InternetCloseHandle(InternetHandle handle);
int32_t InternetSetOptionA(InternetHandle handle, uint32_t option, const void* value, uint32_t size);
int32_t InternetQueryOptionA(InternetHandle handle, uint32_t option, void* value, uint32_t* size);
InternetStatusCallback* InternetSetStatusCallback(InternetHandle handle, InternetStatusCallback* callback);

}  // namespace tarn::platform
