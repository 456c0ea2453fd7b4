// The groups in which Diffie–Hellman keys are made: safe primes, each with the generator 2.
#pragma once

#include "netlib/pubkey/bignum/big_integer.h"

namespace tarn::pubkey {

constexpr int kDhGenerator = 2;

// The numbers by which TLS names groups (RFC 8422, RFC 7919).
struct TlsNamedGroup {
  enum : int {
    kSecp256r1 = 23,
    kSecp384r1 = 24,
    kSecp521r1 = 25,
    kFfdhe2048 = 256,
    kFfdhe3072 = 257,
    kFfdhe4096 = 258,
    kFfdhe6144 = 259,
    kFfdhe8192 = 260,
  };
};

// The size of a TLS group in bits; -1 for another number.
int DhGroupBits(int named_group);

// How long a private value has to be in a group modulo a prime that TLS names (RFC 7919, 5.2); -1 for another number. A
// power takes as many steps as that has bits.
int DhGroupExponentBits(int named_group);

// The group of exactly that size, of RFC 7919 for TLS or of RFC 2409 and RFC 3526; without one, the smallest.
BigInteger DhGroupPrime(int bits, bool for_named_group);
BigInteger DhExportPrime();  // 512 bits
}  // namespace tarn::pubkey
