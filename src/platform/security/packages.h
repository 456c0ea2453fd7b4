// The security packages of secur32.dll ("NTLM", "Negotiate", secure channels) behind its one table of functions. A package
// comes from the part of the library that has it; each call goes to the package that the credentials were acquired from.
//
//   RegisterSecurityPackage("NTLM", ntlm);                      // stays for good
//   if (SecurityStatus status = table->acquire_credentials("NTLM", use, identity, nullptr, &credentials)) …
//
// Negative statuses are failures. Any thread may call; one object is used by one thread at a time.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/system/entry_point.h"

namespace tarn::platform {

using SecurityStatus = int32_t;
struct SecurityCode {
  enum : SecurityStatus {
    kOk = 0,
    kContinueNeeded = 0x00090312,
    kContextExpired = 0x00090317,         // the peer ended the channel in order
    kIncompleteCredentials = 0x00090320,  // the server wants a certificate, and there is none
    kRenegotiate = 0x00090321,            // the peer wants another handshake
    kInvalidHandle = static_cast<SecurityStatus>(0x80090301),
    kNotSupported = static_cast<SecurityStatus>(0x80090302),
    kUnknownTarget = static_cast<SecurityStatus>(0x80090303),
    kInternalError = static_cast<SecurityStatus>(0x80090304),
    kUnknownPackage = static_cast<SecurityStatus>(0x80090305),
    kInvalidToken = static_cast<SecurityStatus>(0x80090308),
    kLogonDenied = static_cast<SecurityStatus>(0x8009030C),
    kUnknownCredentials = static_cast<SecurityStatus>(0x8009030D),
    kNoCredentials = static_cast<SecurityStatus>(0x8009030E),
    kNoAuthority = static_cast<SecurityStatus>(0x80090311),  // nobody answers who could check the password
    kIncompleteMessage = static_cast<SecurityStatus>(0x80090318),
    kClockSkew = static_cast<SecurityStatus>(0x80090324),
    kIllegalMessage = static_cast<SecurityStatus>(0x80090326),
    kDecryptFailure = static_cast<SecurityStatus>(0x80090330),
    kAlgorithmMismatch = static_cast<SecurityStatus>(0x80090331),
  };
};

class SecurityPackage;

// Credentials or a context; a package keeps what it likes in `object`.
struct SecurityHandle {
  SecurityPackage* package = nullptr;
  uintptr_t object = 0;

  explicit operator bool() const { return package != nullptr; }
};

enum class CredentialUse { kInbound = 1, kOutbound = 2 };

struct SecurityIdentity {
  std::string user;
  std::string domain;
  std::string password;
};

struct SecurityBufferType {
  enum : uint32_t {
    kEmpty = 0,
    kData = 1,
    kToken = 2,
    kExtra = 5,  // of an input: what of its end is not used yet
    kStreamTrailer = 6,
    kStreamHeader = 7,
    kChannelBindings = 14,
    kApplicationProtocols = 18,
  };
};
struct SecurityBuffer {
  uint32_t size = 0;  // of an output: the room, then what was written
  uint32_t type = 0;
  void* data = nullptr;
};
using SecurityBuffers = std::span<SecurityBuffer>;

struct ContextRequirement {
  enum : uint32_t {
    kMutualAuthentication = 0x2,
    kAllocateMemory = 0x100,  // of the output: the caller gives it back with free_context_buffer
  };
};
struct ContextStep {
  const char* target = nullptr;
  uint32_t requirements = 0;
  SecurityBuffers input;
  SecurityBuffers output;
};

// What a package does not have answers kNotSupported.
class SecurityPackage {
 public:
  // Without an identity the credentials are the user's own; `options` belong to the package.
  virtual SecurityStatus AcquireCredentials(CredentialUse use, const SecurityIdentity* identity,
                                            const void* options, uintptr_t* credentials) = 0;
  virtual void FreeCredentials(uintptr_t credentials) = 0;

  // The first step makes the context, which is 0 until then.
  virtual SecurityStatus InitializeContext(uintptr_t credentials, const ContextStep& step,
                                           uintptr_t* context) = 0;
  virtual SecurityStatus AcceptContext(uintptr_t credentials, const ContextStep& step, uintptr_t* context);
  virtual void DeleteContext(uintptr_t context) = 0;

  virtual SecurityStatus ApplyControlToken(uintptr_t context, SecurityBuffers input);
  virtual SecurityStatus QueryAttribute(uintptr_t context, uint32_t attribute, void* value);
  virtual SecurityStatus Encrypt(uintptr_t context, SecurityBuffers message);
  virtual SecurityStatus Decrypt(uintptr_t context, SecurityBuffers message);

 protected:
  ~SecurityPackage() = default;
};

// What the machine has itself: logins by its GSS-API, in `platform/gss`.
SecurityPackage& KerberosPackage();
SecurityPackage& NegotiatePackage();
SecurityPackage& NtlmPackage();
// And its TLS, in `platform/securechannel`.
SecurityPackage& SecureChannelPackage();

void RegisterSecurityPackage(const std::string& name,
                             SecurityPackage& package);  // names are compared without case

// For packages: a copy for kAllocateMemory. Null when memory runs out.
void* AllocateContextBuffer(std::span<const uint8_t> bytes);

struct SecurityFunctions {
  SecurityStatus (*acquire_credentials)(const char* package, CredentialUse use,
                                        const SecurityIdentity* identity, const void* options,
                                        SecurityHandle* credentials);
  SecurityStatus (*free_credentials)(SecurityHandle* credentials);  // the handle is empty afterwards
  SecurityStatus (*initialize_context)(const SecurityHandle& credentials, const ContextStep& step,
                                       SecurityHandle* context);
  SecurityStatus (*accept_context)(const SecurityHandle& credentials, const ContextStep& step,
                                   SecurityHandle* context);
  SecurityStatus (*delete_context)(SecurityHandle* context);
  SecurityStatus (*apply_control_token)(const SecurityHandle& context, SecurityBuffers input);
  SecurityStatus (*query_attribute)(const SecurityHandle& context, uint32_t attribute, void* value);
  SecurityStatus (*encrypt_message)(const SecurityHandle& context, SecurityBuffers message);
  SecurityStatus (*decrypt_message)(const SecurityHandle& context, SecurityBuffers message);
  SecurityStatus (*free_context_buffer)(void* buffer);
};
const SecurityFunctions* InitSecurityInterface();

std::span<const EntryPoint> Secur32EntryPoints();

}  // namespace tarn::platform
