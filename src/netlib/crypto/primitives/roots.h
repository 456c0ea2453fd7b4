// Binary digits of square and cube roots, computed when this compiles: the constants of SHA-2 (FIPS 180-4, 4.2 and
// 5.3), SHA-1, MD4 and RIPEMD-160.
#pragma once

#include <array>
#include <cstdint>

namespace tarn::crypto {

// The square root (power 2) or cube root (power 3) of a small number, with 64 bits behind the point.
constexpr unsigned __int128 FixedRoot(uint32_t number, int power) {
  struct Number {
    uint64_t words[4] = {};  // the lowest first
  };
  auto multiply = [](const Number& a, const Number& b) {
    Number product;
    for (int i = 0; i < 4; ++i) {
      unsigned __int128 sum = 0;
      for (int k = 0; i + k < 4; ++k) {
        sum += product.words[i + k] + static_cast<unsigned __int128>(a.words[i]) * b.words[k];
        product.words[i + k] = static_cast<uint64_t>(sum);
        sum >>= 64;
      }
    }
    return product;
  };
  // The root shifted up by 64 bits is the largest number whose power does not exceed the shifted number.
  Number limit, root;
  limit.words[power] = number;
  for (int bit = 68; bit >= 0; --bit) {  // the roots in use are below 32
    Number tried = root;
    tried.words[bit / 64] |= uint64_t{1} << bit % 64;
    Number raised = multiply(tried, tried);
    if (power == 3) raised = multiply(raised, tried);
    int word = 3;
    while (word > 0 && raised.words[word] == limit.words[word]) --word;
    if (raised.words[word] <= limit.words[word]) root = tried;
  }
  return static_cast<unsigned __int128>(root.words[1]) << 64 | root.words[0];
}

constexpr uint64_t RootFraction(uint32_t number, int power) {
  return static_cast<uint64_t>(FixedRoot(number, power));
}

// With 30 bits behind the point.
constexpr uint32_t RootDigits30(uint32_t number, int power) {
  return static_cast<uint32_t>(FixedRoot(number, power) >> 34);
}

template <size_t Count>
constexpr std::array<uint64_t, Count> PrimeRootFractions(int power) {
  std::array<uint64_t, Count> fractions = {};
  uint32_t prime = 1;
  for (uint64_t& fraction : fractions) {
    for (bool is_prime = false; !is_prime;) {
      ++prime;
      is_prime = true;
      for (uint32_t divisor = 2; divisor * divisor <= prime; ++divisor)
        is_prime = is_prime && prime % divisor != 0;
    }
    fraction = RootFraction(prime, power);
  }
  return fractions;
}

}  // namespace tarn::crypto
