/*
 * Routes the calls of the function table to the package that a handle names. AcquireCredentials
 * looks the package up by name and stores its pointer in the handle; later calls take it from
 * there and touch neither the map nor the lock. Templates over member pointers make most of the
 * plain functions that the table needs.
 */
#include "platform/security/packages.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

std::mutex mutex;  // guards the packages' names

std::map<std::string, SecurityPackage*>& Packages() {
  // Keys are in lower case, because lookups and registrations convert their names first.
  static std::map<std::string, SecurityPackage*> packages = {
      {"kerberos", &KerberosPackage()},
      {"negotiate", &NegotiatePackage()},
      {"ntlm", &NtlmPackage()},
      {"microsoft unified security protocol provider", &SecureChannelPackage()},
  };
  return packages;
}

std::string InLowerCase(std::string name) {
  std::ranges::transform(name, name.begin(), [](char c) { return ToLowerAscii(c); });
  return name;
}

SecurityPackage* FindPackage(const char* name) {
  std::lock_guard lock(mutex);
  auto found = Packages().find(InLowerCase(name));
  return found == Packages().end() ? nullptr : found->second;
}

SecurityStatus AcquireCredentials(const char* name, CredentialUse use, const SecurityIdentity* identity,
                                  const void* options, SecurityHandle* credentials) {
  SecurityPackage* package = FindPackage(name);
  if (package == nullptr) return SecurityCode::kUnknownPackage;
  uintptr_t object = 0;
  SecurityStatus status = package->AcquireCredentials(use, identity, options, &object);
  // Statuses from 0 up count as success, kContinueNeeded too; on failure the caller's handle is
  // left alone.
  if (status >= 0) *credentials = {package, object};
  return status;
}

template <void (SecurityPackage::*kEnd)(uintptr_t)>
SecurityStatus End(SecurityHandle* handle) {
  // The handle is emptied below, so a second call with it stops here.
  if (!*handle) return SecurityCode::kInvalidHandle;
  (handle->package->*kEnd)(handle->object);
  *handle = {};
  return SecurityCode::kOk;
}

template <SecurityStatus (SecurityPackage::*kStep)(uintptr_t, const ContextStep&, uintptr_t*)>
SecurityStatus Step(const SecurityHandle& credentials, const ContextStep& step, SecurityHandle* context) {
  if (!credentials || (*context && context->package != credentials.package))
    return SecurityCode::kInvalidHandle;
  uintptr_t object = context->object;
  SecurityStatus status = (credentials.package->*kStep)(credentials.object, step, &object);
  // An object made by a first step is handed out even when that step failed, so the caller can and
  // must delete it. When none was made, the handle stays empty.
  if (*context || object != 0) *context = {credentials.package, object};
  return status;
}

template <auto kCall, typename... Arguments>
SecurityStatus Call(const SecurityHandle& context, Arguments... arguments) {
  // The arguments go by value, but a SecurityBuffers is a view, so what the package writes reaches
  // the caller's buffers.
  return context ? (context.package->*kCall)(context.object, arguments...) : SecurityCode::kInvalidHandle;
}

SecurityStatus FreeContextBuffer(void* buffer) {
  // Has to match the malloc in AllocateContextBuffer.
  free(buffer);
  return SecurityCode::kOk;
}

// The order is that of SecurityFunctions. Some neighbours have the same type, such as Encrypt and
// Decrypt, so swapping them would still compile.
constexpr SecurityFunctions kFunctions = {
    AcquireCredentials,
    End<&SecurityPackage::FreeCredentials>,
    Step<&SecurityPackage::InitializeContext>,
    Step<&SecurityPackage::AcceptContext>,
    End<&SecurityPackage::DeleteContext>,
    Call<&SecurityPackage::ApplyControlToken>,
    Call<&SecurityPackage::QueryAttribute>,
    Call<&SecurityPackage::Encrypt>,
    Call<&SecurityPackage::Decrypt>,
    FreeContextBuffer,
};

}  // namespace

SecurityStatus SecurityPackage::AcceptContext(uintptr_t, const ContextStep&, uintptr_t*) {
  return SecurityCode::kNotSupported;
}
SecurityStatus SecurityPackage::ApplyControlToken(uintptr_t, SecurityBuffers) {
  return SecurityCode::kNotSupported;
}
SecurityStatus SecurityPackage::QueryAttribute(uintptr_t, uint32_t, void*) {
  return SecurityCode::kNotSupported;
}
SecurityStatus SecurityPackage::Encrypt(uintptr_t, SecurityBuffers) {
  return SecurityCode::kNotSupported;
}
SecurityStatus SecurityPackage::Decrypt(uintptr_t, SecurityBuffers) {
  return SecurityCode::kNotSupported;
}

void RegisterSecurityPackage(const std::string& name, SecurityPackage& package) {
  std::lock_guard lock(mutex);
  // A name that is there already, a built-in one too, gets the new package; handles acquired
  // before keep the old one. The package is held by address and has to outlive its use.
  Packages()[InLowerCase(name)] = &package;
}

void* AllocateContextBuffer(std::span<const uint8_t> bytes) {
  void* buffer = malloc(bytes.size());
  if (buffer != nullptr) memcpy(buffer, bytes.data(), bytes.size());
  return buffer;
}

const SecurityFunctions* InitSecurityInterface() {
  return &kFunctions;
}

std::span<const EntryPoint> Secur32EntryPoints() {
  // Static, since the span that is returned points into it.
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<InitSecurityInterface>("InitSecurityInterfaceA"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
