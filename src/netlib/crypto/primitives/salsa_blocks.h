// What Salsa20 and ChaCha20 share: 64 bytes of key stream are made of a start state of 16 words, by rounds that only
// add, turn and exclusive-or. Four blocks are made at once, a word of each in one of the processor's registers.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

constexpr size_t kSalsaBlock = 64;

using SalsaState = std::array<uint32_t, 16>;
using SalsaLanes [[gnu::vector_size(16)]] = uint32_t;

template <typename Word>
[[gnu::always_inline]] inline Word TurnLeft(Word word, int by) {
  return word << by | word >> (32 - by);
}

// `count` moves a state on to the next block; `run_rounds` changes an array of 16 words of any kind.
template <typename Count, typename RunRounds>
void MakeSalsaBlocks(uint8_t* stream, size_t blocks, SalsaState& state, Count count, RunRounds run_rounds) {
  constexpr size_t kLanes = 4;
  while (blocks > 0) {
    const size_t wanted = std::min(blocks, kLanes);
    std::array<SalsaLanes, 16> start, words;
    for (size_t i = 0; i < state.size(); ++i) start[i] = SalsaLanes{} + state[i];
    for (size_t lane = 0; lane < wanted; ++lane, count(state))
      for (size_t i = 0; i < state.size(); ++i) start[i][lane] = state[i];
    words = start;
    run_rounds(words);
    for (size_t i = 0; i < words.size(); ++i) words[i] += start[i];
    for (size_t lane = 0; lane < wanted; ++lane, stream += kSalsaBlock)
      for (size_t i = 0; i < words.size(); ++i) StoreLittle(stream + 4 * i, uint32_t{words[i][lane]});
    blocks -= wanted;
  }
}

}  // namespace tarn::crypto
