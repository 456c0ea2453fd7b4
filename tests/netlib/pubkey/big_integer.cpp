/*
 * Checks big integer arithmetic, conversions, shifts and random numbers, partly against OpenSSL's
 * BIGNUM and partly against tables of known results. For the comparisons, operands are built from
 * random runs of bits, carried over to OpenSSL as hexadecimal text, put through the same operation
 * on both sides and compared there. The generators for these operands have constant seeds, so a
 * captured round number is enough to find a failing case again. Conversions and rounding at the
 * edges are pinned by literal values instead.
 */
#include "netlib/pubkey/bignum/big_integer.h"

#include <doctest/doctest.h>
#include <openssl/bn.h>

#include <memory>
#include <random>
#include <string>

#include "netlib/crypto/errors.h"
#include "netlib/pubkey/errors.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::pubkey;
using namespace std::string_view_literals;

namespace {

// REQUIRE throws when it fails, so the numbers need an owner that frees them while the stack
// unwinds.
struct FreeBignum {
  void operator()(BIGNUM* number) const { BN_free(number); }
};
using Bignum = std::unique_ptr<BIGNUM, FreeBignum>;

// Hexadecimal text is the bridge between the two libraries. It carries the sign as a leading
// minus, which BN_hex2bn reads too, so negative values arrive unchanged.
Bignum ToBignum(const BigInteger& value) {
  String text;
  REQUIRE(value.ToRadixText(text, 16) == 0);
  // A null pointer makes BN_hex2bn allocate the number itself. It returns how many characters it
  // read and 0 on failure, hence the test for more than 0.
  BIGNUM* number = nullptr;
  REQUIRE(BN_hex2bn(&number, text.Data()) > 0);
  return Bignum(number);
}

bool Equal(const BigInteger& value, const Bignum& expected) {
  return BN_cmp(ToBignum(value).get(), expected.get()) == 0;
}

// Long runs of equal bits reach the rare branches of carries and quotient digits.
BigInteger RandomValue(std::mt19937& random, int max_bits) {
  // The length lies between 1 and max_bits. It is only an upper bound for the value: leading runs
  // may be zeros, and if all runs are, the value is 0, which callers that divide have to rule out.
  const int bits = 1 + static_cast<int>(random() % static_cast<unsigned>(max_bits));
  BigInteger value;
  int made = 0;
  while (made < bits) {
    // Half of the runs have 1 to 130 bits, the others 1 to 3. A run of 127 bits or more covers a
    // whole aligned 64-bit word wherever it starts. The minimum cuts the last run so that the
    // total is exactly the chosen length.
    const int run =
        std::min(bits - made, static_cast<int>(random() % 2 == 0 ? random() % 130 : random() % 3) + 1);
    value = value.ShiftLeft(run);
    // The shift left the low bits zero, so adding 2^run - 1 fills them with ones and carries
    // nothing further: for a run of 3 it adds 8 - 1 = 7, binary 111. Otherwise the run stays
    // zeros.
    if (random() % 2 == 0) value = value.Add(BigInteger::PowerOfTwo(run).Sub(1));
    made += run;
  }
  return random() % 4 == 0 ? value.Negate() : value;
}

String Text(const BigInteger& value, int radix) {
  String text;
  REQUIRE(value.ToRadixText(text, radix) == 0);
  return text;
}

}  // namespace

TEST_CASE("arithmetic agrees with another library on values with long runs of equal bits") {
  std::mt19937 random(1);
  BN_CTX* context = BN_CTX_new();
  for (int round = 0; round < 4000; ++round) {
    CAPTURE(round);
    // One round in 50 takes operands of up to 4096 bits, which keeps the 4000 rounds quick while
    // long operands still occur.
    const int max_bits = round % 50 == 0 ? 4096 : 700;
    const BigInteger a = RandomValue(random, max_bits), b = RandomValue(random, max_bits);
    const Bignum x = ToBignum(a), y = ToBignum(b), expected(BN_new()), rest(BN_new());
    BN_add(expected.get(), x.get(), y.get());
    REQUIRE(Equal(a.Add(b), expected));
    BN_sub(expected.get(), x.get(), y.get());
    REQUIRE(Equal(a.Sub(b), expected));
    BN_mul(expected.get(), x.get(), y.get(), context);
    REQUIRE(Equal(a.Mul(b), expected));
    BN_sqr(expected.get(), x.get(), context);
    REQUIRE(Equal(a.Square(), expected));
    REQUIRE(a.Compare(b) == BN_cmp(x.get(), y.get()));
    // A zero divisor has no quotient; sums, products and the comparison have been checked by then.
    if (b.Sign() == 0) continue;
    BigInteger quotient, remainder;
    // The dividend a * b + a is longer than b, so the quotient gets many digits even when a is the
    // shorter operand. BN_div rounds towards zero and gives the remainder the dividend's sign, and
    // DivRem must match: a = -7 and b = 3 make -28, which is -9 * 3 - 1.
    a.Mul(b).Add(a).DivRem(b, quotient, remainder);
    BN_mul(expected.get(), x.get(), y.get(), context);
    BN_add(expected.get(), expected.get(), x.get());
    BN_div(expected.get(), rest.get(), expected.get(), y.get(), context);
    REQUIRE(Equal(quotient, expected));
    REQUIRE(Equal(remainder, rest));
  }
  BN_CTX_free(context);
}

// The dividend is divisor * 2^64 - 1, in 64-bit digits 8000000000000000, ffffffffffffffff,
// fffffffffffffffe, ffffffffffffffff. Its two leading digits equal the divisor's, so an estimate
// from these gives 1 as the first quotient digit. The third digit is smaller than the divisor's,
// so the true digit is 0 and the divisor has to be added back.
TEST_CASE("a quotient digit that was estimated one too large is put right") {
  const BigInteger divisor = BigInteger::FromString("8000000000000000ffffffffffffffffffffffffffffffff", 16);
  const BigInteger quotient = BigInteger::PowerOfTwo(64).Sub(1);
  const BigInteger rest = divisor.Sub(1);
  CHECK(divisor.Mul(quotient).Add(rest).Div(divisor) == quotient);
  CHECK(divisor.Mul(quotient).Add(rest).Rem(divisor) == rest);
}

TEST_CASE("powers and inverses agree with another library, for odd and even moduli") {
  std::mt19937 random(2);
  BN_CTX* context = BN_CTX_new();
  for (int round = 0; round < 400; ++round) {
    CAPTURE(round);
    const BigInteger base = RandomValue(random, 600), modulus = RandomValue(random, 600).Abs();
    // The exponent is made non-negative because a negative one asks for an inverse, which may not
    // exist. Every twentieth round allows a longer exponent.
    const BigInteger exponent = RandomValue(random, round % 20 == 0 ? 1900 : 300).Abs();
    if (modulus.Sign() == 0) continue;
    const Bignum x = ToBignum(base), m = ToBignum(modulus), expected(BN_new());
    BigInteger result;
    REQUIRE(base.ModPow(exponent, modulus, result) == 0);
    // The base may be negative, so it is first brought into the range from 0 to the modulus - 1.
    // This overwrites x, and the inverse below starts from the reduced value as well, which has
    // the same inverse.
    BN_nnmod(x.get(), x.get(), m.get(), context);
    BN_mod_exp(expected.get(), x.get(), ToBignum(exponent).get(), m.get(), context);
    REQUIRE(Equal(result, expected));

    // BN_mod_inverse returns null if base and modulus share a factor. It writes into expected, so
    // the power has to be compared before this call.
    const bool invertible = BN_mod_inverse(expected.get(), x.get(), m.get(), context) != nullptr;
    const int error = base.ModInverse(modulus, result);
    REQUIRE(error == (invertible ? 0 : PubkeyError::kNotInvertible));
    if (invertible) REQUIRE(Equal(result, expected));
  }
  BN_CTX_free(context);
}

TEST_CASE("small values of modular arithmetic") {
  // A negative exponent inverts first: 3 * 5 = 15 leaves 1 modulo 7, so 3 to the -1 is 5. Results
  // are never negative (-3 becomes 4 modulo 7), 0 to the 0 counts as 1, and modulo 1 even that is
  // 0. 4 has no inverse modulo 8, as both are even. Rows with an error expect the new result to be
  // 0 afterwards.
  struct {
    int64_t base, exponent, modulus, result;
    int error;
  } cases[] = {
      {4, 13, 497, 445, 0},
      {2, 10, 1000, 24, 0},
      {3, -1, 7, 5, 0},
      {0, 0, 5, 1, 0},
      {6, 0, 1, 0, 0},
      {-3, 1, 7, 4, 0},
      {4, -1, 8, 0, PubkeyError::kNotInvertible},
      {4, 2, 0, 0, PubkeyError::kModulusNotPositive},
      {4, 2, -3, 0, PubkeyError::kModulusNotPositive},
  };
  for (auto& c : cases) {
    CAPTURE(c.base);
    CAPTURE(c.exponent);
    BigInteger result;
    CHECK(BigInteger(c.base).ModPow(c.exponent, c.modulus, result) == c.error);
    CHECK(result == c.result);
  }
  BigInteger result = 9;
  CHECK(BigInteger(2).PowWord(-1, result) == PubkeyError::kNegativeExponent);
  CHECK(BigInteger(-2).PowWord(3, result) == 0);
  CHECK(result == -8);
}

// The form is big-endian and as short as the sign bit allows. 128 needs a zero byte in front,
// because 80 alone means -128.
TEST_CASE("bytes are two's complement") {
  struct {
    BigInteger value;
    std::string_view bytes;
  } cases[] = {
      {0, "\0"sv},
      {128, "\0\x80"sv},
      {-128, "\x80"sv},
      {255, "\0\xFF"sv},
      {-256, "\xFF\0"sv},
      {BigInteger::PowerOfTwo(64).Negate(), "\xFF\0\0\0\0\0\0\0\0"sv},
      {BigInteger::PowerOfTwo(64).Add(1).Negate(), "\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"sv},
  };
  for (auto& c : cases) {
    CAPTURE(c.bytes.size());
    String bytes;
    REQUIRE(c.value.ToBytes(bytes) == 0);
    CHECK(bytes == c.bytes);
    CHECK(BigInteger::FromTwosComplementBytes(bytes) == c.value);
    // The bit length leaves out the sign bit, which the added byte makes room for: 128 has 8 bits
    // and takes 8 / 8 + 1 = 2 bytes, -128 has 7 and takes one.
    CHECK(c.value.GetBitLength() / 8 + 1 == bytes.Length());
    // Bit 0 is the lowest bit of the last byte. In two bytes, bit 9 is bit 1 of the first one.
    for (int bit = 0; bit < bytes.Length() * 8; ++bit)
      CHECK(c.value.TestBit(bit) == (bytes.Bytes()[bytes.Length() - 1 - bit / 8] >> bit % 8 & 1));
  }
  uint8_t low[3];
  // Only the lowest three bytes, 03 04 05, fit, and the higher ones are dropped without an error.
  BigInteger(0x0102030405).ToBytesBE(low, 3);
  CHECK(low[0] == 3);
  CHECK(BigInteger(-5).Low64() == static_cast<uint64_t>(-5));
}

TEST_CASE("digits in any radix") {
  CHECK(Text(-255, 16) == "-ff");
  // 255 is 7 * 32 + 31, and 31 is written V. Digits of radix 32 are capitals, those of radix 16
  // small letters.
  CHECK(Text(255, 32) == "7V");
  CHECK(Text(BigInteger(1'000'000'000'000'000'000), 10) == "1000000000000000000");
  // A radix out of range falls back to decimal when writing, whereas reading with radix 33 below
  // yields 0.
  CHECK(Text(BigInteger::PowerOfTwo(128), 77) == "340282366920938463463374607431768211456");
  CHECK(BigInteger::FromString("00fF", 16) == 255);
  CHECK(BigInteger::FromString("ff", 33) == 0);
  std::mt19937 random(3);
  for (int radix = 2; radix <= 32; ++radix) {
    const BigInteger value = RandomValue(random, 900);
    // The text holds only the magnitude, so the sign is handed over separately.
    CHECK(BigInteger::FromString(Text(value.Abs(), radix).View(), radix, value.Sign()) == value);
  }
}

// Bits shifted out round towards minus infinity: -5 / 2 gives -3, not -2. Past the last bit a
// positive number becomes 0 and a negative one stays -1. A negative count shifts left, so 3 by -2
// is 12.
TEST_CASE("shifts round down") {
  struct {
    BigInteger value;
    int right;
    int64_t result;
  } cases[] = {{-1, 1, -1}, {-5, 1, -3},  {BigInteger::PowerOfTwo(64).Negate(), 64, -1},
               {5, 80, 0},  {-5, 80, -1}, {3, -2, 12}};
  for (auto& c : cases) CHECK(c.value.ShiftRight(c.right) == c.result);
}

TEST_CASE("a random number has exactly the bits asked for, or there is none") {
  for (int bits : {1, 32, 33, 64, 65, 257}) {
    BigInteger value;
    REQUIRE(BigInteger::RandomBits(bits, value) == 0);
    CHECK(value.GetBitLength() == bits);
  }
  int seen = 0;
  for (int i = 0; i < 200; ++i) {
    BigInteger value;
    REQUIRE(BigInteger::RandomBelow(5, value) == 0);
    // Each value drawn sets its own bit. The final comparison therefore wants all of 0 to 4 and
    // also fails for a 5, which would set bit 5. With even draws, the chance of missing a value in
    // 200 tries is about 2 in 10^19.
    seen |= 1 << value.Low64();
  }
  CHECK(seen == 0b11111);
  // An empty script leaves no random bytes to take, so this has to come after the draws above. The
  // failed call must leave the old value in place.
  platform::ScriptedRandom nothing({});
  BigInteger kept = 7;
  CHECK(BigInteger::RandomBits(64, kept) == crypto::CryptoError::kNotOnPlatform);
  CHECK(kept == 7);
}
