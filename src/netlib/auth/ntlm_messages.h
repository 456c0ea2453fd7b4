// The three messages of NTLM (MS-NLMP, 2.2.1), as a client writes and reads them: NEGOTIATE goes to the server, CHALLENGE
// comes back, AUTHENTICATE answers it. All numbers are little-endian.
#pragma once

#include <cstdint>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"

namespace tarn {

constexpr std::string_view kNtlmSignature{"NTLMSSP\0", 8};

enum class NtlmMessageType : uint32_t { kNegotiate = 1, kChallenge = 2, kAuthenticate = 3 };

struct NtlmFlag {
  enum : uint32_t {
    kUnicode = 0x1,
    kOem = 0x2,
    kRequestTarget = 0x4,
    kNtlm = 0x200,
    kLmIsNt = 0x400,  // the LM response repeats the NT response
    kOemDomainSupplied = 0x1000,
    kOemWorkstationSupplied = 0x2000,
    kAlwaysSign = 0x8000,
    kExtendedSessionSecurity = 0x80000,
    kTargetInfo = 0x800000,
    kVersion = 0x2000000,
    k128 = 0x20000000,
    k56 = 0x80000000,
  };
};

// Where things stand in the messages. A field takes 8 bytes: its length twice, and its place in the message.
struct NtlmOffset {
  enum : size_t {
    kType = 8,

    kNegotiateFlags = 12,
    kNegotiateDomain = 16,
    kNegotiateWorkstation = 24,
    kNegotiateVersion = 32,

    kTargetName = 12,
    kChallengeFlags = 20,
    kServerChallenge = 24,
    kReserved = 32,
    kTargetInfo = 40,
    kChallengeVersion = 48,

    kLmResponse = 12,
    kNtResponse = 20,
    kDomain = 28,
    kUser = 36,
    kWorkstation = 44,
    kSessionKey = 52,
    kAuthenticateFlags = 60,
    kAuthenticateVersion = 64,
  };
};

// What a field holds: nothing when it isn't wholly inside the message.
ByteView NtlmField(ByteView message, size_t offset);

// A pair of the server's target information (MS-NLMP, 2.2.2.1).
struct NtlmPair {
  enum : uint16_t { kEnd = 0, kChannelBindings = 10 };
  uint16_t id = kEnd;
  ByteView value;
};
// Takes the first pair off the front. False at their end, also where the last one is cut.
bool TakeNtlmPair(ByteView* pairs, NtlmPair* pair);

struct NtlmChallenge {
  uint32_t flags = 0;
  ByteView server_challenge;  // 8 bytes
  ByteView target_info;       // pairs

  // Looks into the message, which has to stay. Null, or why it can't be answered.
  const char* Read(ByteView message);
};

// Writing a message returns Error::kRefused when something is too long for a field.

struct NtlmNegotiate {
  static constexpr uint32_t kFlags = NtlmFlag::kUnicode | NtlmFlag::kOem | NtlmFlag::kRequestTarget |
                                     NtlmFlag::kNtlm | NtlmFlag::kAlwaysSign |
                                     NtlmFlag::kExtendedSessionSecurity | NtlmFlag::kVersion |
                                     NtlmFlag::k128 | NtlmFlag::k56;
  ByteView domain;  // as it is
  ByteView workstation;

  [[nodiscard]] int Write(ByteString& message) const;
};

struct NtlmAuthenticate {
  uint32_t flags = 0;
  ByteView domain;  // in UTF-16, as the next two
  ByteView user;
  ByteView workstation;
  ByteView lm_response;
  ByteView nt_response;

  [[nodiscard]] int Write(ByteString& message) const;
};

}  // namespace tarn
