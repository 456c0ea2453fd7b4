/*
 * Fetches the platform's table of security functions and tells from the system's version whether
 * its secure channel has TLS 1.3 and ALPN. A version that can't be read counts as zeros, so both
 * questions are then answered with no.
 */
#include "netlib/tls/channel/security_library.h"

#include "platform/modules/ntdll.h"
#include "platform/modules/system_function.h"

namespace tarn::tls {

namespace {

// The ANSI table, whose functions take narrow strings such as the server name in PlatformStep.
constexpr platform::SystemFunction<const platform::SecurityFunctions*(), nullptr> kInitSecurityInterface{
    "secur32.dll", "InitSecurityInterfaceA"};
constexpr platform::SystemFunction<platform::NtStatus(platform::SystemVersion*), -1> kGetVersion{
    "ntdll.dll", "RtlGetVersion"};

// All zeros when it isn't known.
platform::SystemVersion Version() {
  platform::SystemVersion version;
  return kGetVersion(&version) == 0 ? version : platform::SystemVersion();
}

}  // namespace

const platform::SecurityFunctions* LoadSecurityLibrary() {
  const platform::SecurityFunctions* table = kInitSecurityInterface();
  // All or nothing: whoever gets a table can call these functions without testing each pointer.
  const bool is_whole = table != nullptr && table->acquire_credentials && table->free_credentials &&
                        table->initialize_context && table->accept_context && table->delete_context &&
                        table->apply_control_token && table->query_attribute && table->encrypt_message &&
                        table->decrypt_message && table->free_context_buffer;
  return is_whole ? table : nullptr;
}

bool PlatformHasTls13() {
  constexpr uint32_t kMajor = 10, kBuild = 22000;  // of a workstation, as this one is
  const platform::SystemVersion version = Version();
  return version.major >= kMajor && version.build >= kBuild;
}

bool PlatformHasAlpn() {
  constexpr uint32_t kMajor = 6, kMinor = 3;
  const platform::SystemVersion version = Version();
  // The minor number counts only within major 6: 6.2 is too old, 6.3 will do, and 10.0 passes by
  // its major number alone.
  return version.major > kMajor || (version.major == kMajor && version.minor >= kMinor);
}

}  // namespace tarn::tls
