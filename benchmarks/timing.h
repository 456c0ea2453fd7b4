// Times a piece of code: the best of several rounds, since everything else that a machine does only adds to it.
//
//   PrintRow("SHA-256, 16 KiB", NanosecondsPer(1000, [&] { Hash(message); }));
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>

template <typename Code>
double NanosecondsPer(int calls, Code code, int rounds = 7) {
  double best = 1e300;
  for (int round = 0; round < rounds; ++round) {
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < calls; ++i) code();
    std::chrono::duration<double, std::nano> passed = std::chrono::steady_clock::now() - start;
    best = std::min(best, passed.count() / calls);
  }
  return best;
}

inline void PrintRow(const char* what, double nanoseconds) {
  std::printf("%-44s %12.1f ns\n", what, nanoseconds);
}

// Ours beside something that does the same: a factor above 1 means that ours is faster.
inline void PrintBeside(const char* what, double ours, double theirs) {
  std::printf("%-44s %12.1f ns  beside %12.1f ns  x%.2f\n", what, ours, theirs, theirs / ours);
}

// Keeps the compiler from dropping a result that nobody reads.
template <typename T>
void Use(const T& value) {
  asm volatile("" : : "g"(&value) : "memory");
}
