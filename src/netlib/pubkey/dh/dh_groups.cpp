#include "netlib/pubkey/dh/dh_groups.h"

#include <algorithm>
#include <span>

namespace tarn::pubkey {

namespace {

// The RFCs give their primes by a formula, so that nobody could have chosen them: between 64 set bits at
// either end stand the digits of pi or of e, plus the first number that makes a safe prime of it.
struct Group {
  int bits;
  int offset;
};
constexpr Group kModpGroups[] = {{1024, 129093}, {1536, 741804}, {2048, 124476}, {3072, 1690314},
                                 {4096, 240904}, {6144, 929484}, {8192, 4743158}};
constexpr Group kFfdheGroups[] = {
    {2048, 560316}, {3072, 2625351}, {4096, 5736041}, {6144, 15705020}, {8192, 10965728}};

constexpr int kGuardBits = 64;  // more than the roundings of all terms together

// The arc tangent of 1 / x, times `one`.
BigInteger ArcTangentOfInverse(Word x, const LimbArray& one) {
  LimbArray power = one;
  power.DivideOneWord(x);
  BigInteger sum;
  int sign = 1;
  for (Word n = 1; !power.IsZero(); n += 2, sign = -sign) {
    LimbArray term = power;
    term.DivideOneWord(n);
    sum = sum.Add({std::move(term), sign});
    power.DivideOneWord(x * x);
  }
  return sum;
}

// Both numbers times 2 ^ bits, rounded down.

BigInteger Pi(int bits) {
  const LimbArray one = BigInteger::PowerOfTwo(bits + kGuardBits).Magnitude();
  const BigInteger quarter = ArcTangentOfInverse(5, one).Mul(4).Sub(ArcTangentOfInverse(239, one));  // Machin
  return quarter.Mul(4).ShiftRight(kGuardBits);
}

BigInteger E(int bits) {
  LimbArray term = BigInteger::PowerOfTwo(bits + kGuardBits).Magnitude(), sum;
  for (Word n = 1; !term.IsZero(); ++n) {
    sum.AddInPlace(term);
    term.DivideOneWord(n);
  }
  return BigInteger(std::move(sum), 1).ShiftRight(kGuardBits);
}

BigInteger Prime(const Group& group, const BigInteger& digits) {
  const BigInteger ends =
      BigInteger::PowerOfTwo(group.bits).Sub(BigInteger::PowerOfTwo(group.bits - 64)).Sub(1);
  return ends.Add(digits.Add(group.offset).ShiftLeft(64));
}

}  // namespace

int DhGroupBits(int named_group) {
  switch (named_group) {
    case TlsNamedGroup::kSecp256r1:
      return 256;
    case TlsNamedGroup::kSecp384r1:
      return 384;
    case TlsNamedGroup::kSecp521r1:
      return 521;
    case TlsNamedGroup::kFfdhe2048:
      return 2048;
    case TlsNamedGroup::kFfdhe3072:
      return 3072;
    case TlsNamedGroup::kFfdhe4096:
      return 4096;
    case TlsNamedGroup::kFfdhe6144:
      return 6144;
    case TlsNamedGroup::kFfdhe8192:
      return 8192;
    default:
      return -1;
  }
}

int DhGroupExponentBits(int named_group) {
  switch (named_group) {
    case TlsNamedGroup::kFfdhe2048:
      return 225;
    case TlsNamedGroup::kFfdhe3072:
      return 275;
    case TlsNamedGroup::kFfdhe4096:
      return 325;
    case TlsNamedGroup::kFfdhe6144:
      return 375;
    case TlsNamedGroup::kFfdhe8192:
      return 400;
    default:
      return -1;
  }
}

BigInteger DhGroupPrime(int bits, bool for_named_group) {
  const std::span<const Group> groups =
      for_named_group ? std::span<const Group>(kFfdheGroups) : std::span<const Group>(kModpGroups);
  const auto found = std::ranges::find(groups, bits, &Group::bits);
  const Group& group = found != groups.end() ? *found : groups.front();
  return Prime(group, (for_named_group ? E : Pi)(group.bits - 130));
}

BigInteger DhExportPrime() {
  return BigInteger::FromString(
      "d8c8eb99f61b5f5f6e8d230ea429278e317ca6bab68c5f36eacb1dcbdb39b60c"
      "d92b17bec6a400fa0822f71301cfc0dd655d346fa1e4d42df6a64700250b3d93",
      16);
}

}  // namespace tarn::pubkey
