#include "nfs/path_codec/ppmd_model.h"

#include <algorithm>
#include <bitset>
#include <new>
#include <utility>

#include "nfs/path_codec/ppmd_tables.h"

namespace tarn::nfs {

namespace {

constexpr int kMaxFrequency = 124;
constexpr int kPeriodBits = 7;
constexpr int kBinaryScale = 1 << 14;

// A context's flags; the estimates of escapes are chosen by them.
constexpr uint8_t kRescaled = 0x04, kHasLetters = 0x08, kFollowsLetter = 0x10;

constexpr uint8_t LetterFlag(uint8_t symbol, uint8_t flag) {
  return symbol >= 0x40 ? flag : 0;
}

constexpr uint16_t Share(uint16_t estimate) {
  return static_cast<uint16_t>((estimate + (1 << (kPeriodBits - 2))) >> kPeriodBits);
}

}  // namespace

PpmdModel::PpmdModel() {
  if (!area_.is_valid() || !area_.Commit(0, kAreaSize)) throw std::bad_alloc();
}

void PpmdModel::Restart() {
  text_ = 1;  // 0 is no place
  next_unit_ = kFirstUnit;
  order_fall_ = kOrder;
  run_length_ = -std::min(kOrder, 12) - 1;
  success_ = 0;
  binary_escape_ = 0;

  context_ = longest_ = Allocate(2);
  Place states = Allocate(256);
  ContextAt(context_) = {255, 0, 257, states, 0};
  for (int i = 0; i < 256; ++i) At<State>(states)[i] = {static_cast<uint8_t>(i), 1, 0};
  found_ = At<State>(states);

  for (int row = 0, step = 0; row < 25; ++row) {
    while (PpmdQuantTable[step] == row) ++step;
    for (int i = 0; i < 64; ++i)
      binary_[row][i] = static_cast<uint16_t>(kBinaryScale - kPpmdFirstBinaryEscapes[i % 8] / (step + 1));
  }
  for (int row = 0, step = 0; row < 24; ++row) {
    while (PpmdQuantTable[step + 3] == row + 3) ++step;
    constexpr uint8_t kShift = kPeriodBits - 4;
    escapes_[row].fill({static_cast<uint16_t>((2 * step + 5) << kShift), kShift, 7});
  }
}

// Memory

PpmdModel::Place PpmdModel::Allocate(int states) {
  Place place = next_unit_;
  next_unit_ += PpmdIndexToUnits[PpmdUnitsToIndex[(states + 1) / 2 - 1]] * kUnit;
  return place;
}

PpmdModel::Place PpmdModel::NewContext(State only, uint8_t flags, Place suffix) {
  Place place = Allocate(2), states = Allocate(1);
  ContextAt(place) = {0, flags, 0, states, suffix};
  *At<State>(states) = only;
  return place;
}

PpmdModel::State* PpmdModel::AddState(Context& context) {
  int count = context.last + 1;
  if (PpmdUnitsToIndex[(count + 1) / 2 - 1] != PpmdUnitsToIndex[(count + 2) / 2 - 1]) {
    Place larger = Allocate(count + 1);
    std::copy_n(StatesOf(context), count, At<State>(larger));
    context.states = larger;
  }
  ++context.last;
  return StatesOf(context) + count;
}

PpmdModel::State* PpmdModel::Find(const Context& context, uint8_t symbol) {
  State* state = StatesOf(context);
  while (state->symbol != symbol) ++state;
  return state;
}

// Estimates of an escape

uint16_t& PpmdModel::BinaryEstimate(const Context& context) {
  int column = PpmdSymbolCountToBinIndex[ContextAt(context.suffix).last] + success_ + context.flags;
  if (run_length_ < 0) column += 0x20;
  return binary_[PpmdQuantTable[StatesOf(context)->frequency - 1]][column];
}

void PpmdModel::EscapeEstimate::Learn() {
  if (shift >= kPeriodBits || --count != 0) return;
  sum = static_cast<uint16_t>(sum << 1);
  count = static_cast<uint8_t>(3 << shift++);
}

// None for the context that has all symbols.
PpmdModel::EscapeEstimate* PpmdModel::EstimateEscape(const Context& context, int masked, uint32_t* escape) {
  *escape = 1;
  if (context.last == 255) return nullptr;
  int column = context.flags + (context.total > 11 * (context.last + 1)) +
               2 * (2 * context.last < ContextAt(context.suffix).last + masked);
  EscapeEstimate& estimate = escapes_[PpmdQuantTable[context.last + 2] - 3][column];
  uint32_t part = estimate.sum >> estimate.shift;
  estimate.sum = static_cast<uint16_t>(estimate.sum - part);
  *escape = std::max(part, 1u);
  return &estimate;
}

// Coding

template <class Coder>
int PpmdModel::Code(Coder& coder) {
  Context* context = &ContextAt(context_);
  State* states = StatesOf(*context);
  std::bitset<256> masked;

  if (context->last == 0) {
    uint16_t& estimate = BinaryEstimate(*context);
    uint8_t symbol = states->symbol;
    if (coder.Matches(symbol, estimate)) {
      estimate = static_cast<uint16_t>(estimate + (1 << kPeriodBits) - Share(estimate));
      if (states->frequency < 196) ++states->frequency;
      success_ = 1;
      ++run_length_;
      found_ = states;
      Advance();
      return symbol;
    }
    estimate = static_cast<uint16_t>(estimate - Share(estimate));
    binary_escape_ = kPpmdNextEscapes[estimate >> 10];
    masked.set(symbol);
  } else {
    std::array<Candidate, 256> candidates;
    uint32_t sum = 0;
    size_t count = context->last + 1;
    for (size_t i = 0; i < count; ++i) {
      candidates[i] = {states[i].symbol, states[i].frequency};
      sum += states[i].frequency;
    }
    size_t chosen = coder.Choose({candidates.data(), count}, sum, context->total - sum);
    if (chosen < count) {
      int symbol = candidates[chosen].symbol;
      Found(states + chosen);
      return symbol;
    }
    for (size_t i = 0; i < count; ++i) masked.set(candidates[i].symbol);
  }
  success_ = 0;

  for (;;) {  // shorter and shorter contexts, without the symbols that it can't be any more
    int masked_last = context->last;
    do {
      ++order_fall_;
      if (context->suffix == 0 || coder.IsLost()) return kEndOfPath;
      context_ = context->suffix;
      context = &ContextAt(context_);
    } while (context->last == masked_last);

    uint32_t escape, sum = 0;
    EscapeEstimate* estimate = EstimateEscape(*context, masked_last, &escape);
    std::array<Candidate, 256> candidates;
    std::array<State*, 256> candidate_states;
    size_t count = 0;
    states = StatesOf(*context);
    for (int i = 0; i <= context->last; ++i) {
      if (masked[states[i].symbol]) continue;
      candidates[count] = {states[i].symbol, states[i].frequency};
      candidate_states[count++] = &states[i];
      sum += states[i].frequency;
    }
    size_t chosen = coder.Choose({candidates.data(), count}, sum, escape);
    if (chosen == count) {
      if (estimate != nullptr) estimate->sum = static_cast<uint16_t>(estimate->sum + sum + escape);
      for (size_t i = 0; i < count; ++i) masked.set(candidates[i].symbol);
      continue;
    }
    if (estimate != nullptr) estimate->Learn();
    int symbol = candidates[chosen].symbol;
    found_ = candidate_states[chosen];
    context->total += 4;
    if ((found_->frequency += 4) > kMaxFrequency) Rescale();
    run_length_ = -std::min(kOrder, 12) - 1;
    Learn();
    context_ = longest_;
    return symbol;
  }
}

template int PpmdModel::Code(RangeEncoder& coder);
template int PpmdModel::Code(RangeDecoder& coder);

// Learning

// In the first context that was asked.
void PpmdModel::Found(State* state) {
  Context& context = ContextAt(context_);
  bool is_first = state == StatesOf(context);
  success_ = is_first && 2 * state->frequency >= context.total;
  run_length_ += success_;
  context.total += 4;
  state->frequency += 4;
  found_ = state;
  if (!is_first && state[0].frequency > state[-1].frequency) {
    std::swap(state[0], state[-1]);
    --found_;
    is_first = true;  // only one that moved up can have reached the limit
  }
  if (is_first && found_->frequency > kMaxFrequency) Rescale();
  Advance();
}

void PpmdModel::Advance() {
  Place next = found_->successor;
  if (order_fall_ == 0 && IsContext(next)) {
    context_ = longest_ = next;
    return;
  }
  Learn();
  context_ = longest_;
}

// Halves the frequencies of the current context, which stay sorted, and drops symbols that reach 0.
void PpmdModel::Rescale() {
  Context& context = ContextAt(context_);
  State* states = StatesOf(context);
  std::rotate(states, found_, found_ + 1);
  int escape = context.total - states->frequency;
  int adder = order_fall_ != 0;
  states->frequency = static_cast<uint8_t>((states->frequency + 4 + adder) >> 1);
  int sum = states->frequency;
  for (int i = 1; i <= context.last; ++i) {
    escape -= states[i].frequency;
    states[i].frequency = static_cast<uint8_t>((states[i].frequency + adder) >> 1);
    sum += states[i].frequency;
    int to = i;
    while (to > 0 && states[i].frequency > states[to - 1].frequency) --to;
    std::rotate(states + to, states + i, states + i + 1);
  }

  int dropped = 0;
  while (states[context.last - dropped].frequency == 0) ++dropped;
  if (dropped > 0) {
    escape += dropped;
    context.last = static_cast<uint8_t>(context.last - dropped);
    if (context.last == 0) {
      int frequency = (2 * states->frequency + escape - 1) / escape;
      states->frequency = static_cast<uint8_t>(std::min(frequency, kMaxFrequency / 3));
      context.flags =
          static_cast<uint8_t>((context.flags & kFollowsLetter) + LetterFlag(states->symbol, kHasLetters));
      found_ = states;
      return;
    }
    context.flags &= static_cast<uint8_t>(~kHasLetters);
    for (int i = 0; i <= context.last; ++i) context.flags |= LetterFlag(states[i].symbol, kHasLetters);
  }
  context.total = static_cast<uint16_t>(sum + escape - (escape >> 1));
  context.flags |= kRescaled;
  found_ = states;
}

// Adds the symbol that was found to all contexts that did not know it, and finds the longest context for the next one.
void PpmdModel::Learn() {
  const State found = *found_;
  State* in_suffix = nullptr;
  Place suffix = ContextAt(context_).suffix;
  if (found.frequency < kMaxFrequency / 4 && suffix != 0) {
    Context& context = ContextAt(suffix);
    if (context.last == 0) {
      in_suffix = StatesOf(context);
      if (in_suffix->frequency < 32) ++in_suffix->frequency;
    } else {
      in_suffix = Find(context, found.symbol);
      if (in_suffix != StatesOf(context) && in_suffix[0].frequency >= in_suffix[-1].frequency) {
        std::swap(in_suffix[0], in_suffix[-1]);
        --in_suffix;
      }
      if (in_suffix->frequency < kMaxFrequency - 9) {
        in_suffix->frequency += 2;
        context.total += 2;
      }
    }
  }

  Place next = found.successor;
  if (order_fall_ == 0 && next != 0) {
    longest_ = found_->successor = CreateSuccessors(true, in_suffix, context_);
    return;
  }
  *At<uint8_t>(text_++) = found.symbol;
  Place successor = text_;
  if (next == 0)
    next = ReduceOrder(in_suffix, context_);
  else if (!IsContext(next))
    next = CreateSuccessors(false, in_suffix, context_);
  if (--order_fall_ == 0) {
    successor = next;
    text_ -= longest_ != context_;
  }

  const Context& knows = ContextAt(context_);
  const int known = knows.last;
  const uint32_t others = static_cast<uint32_t>(knows.total - known - found.frequency);
  for (Place place = longest_; place != context_; place = ContextAt(place).suffix) {
    Context& context = ContextAt(place);
    if (context.last != 0) {
      context.total = static_cast<uint16_t>(context.total + (3 * context.last + 1 < known));
    } else {
      State& only = *StatesOf(context);
      only.frequency = static_cast<uint8_t>(only.frequency < kMaxFrequency / 4 - 1 ? only.frequency * 2
                                                                                   : kMaxFrequency - 4);
      context.total = static_cast<uint16_t>(only.frequency + binary_escape_ + (known > 2));
    }
    uint32_t weight = 2u * found.frequency * (context.total + 6u);
    uint32_t all = others + context.total;
    uint32_t frequency, added;
    if (weight < 6 * all) {
      frequency = 1 + (weight > all) + (weight >= 4 * all);
      added = 4;
    } else {
      frequency = 4 + (weight > 9 * all) + (weight > 12 * all) + (weight > 15 * all);
      added = frequency;
    }
    context.total = static_cast<uint16_t>(context.total + added);
    *AddState(context) = {found.symbol, static_cast<uint8_t>(frequency), successor};
    context.flags |= LetterFlag(found.symbol, kHasLetters);
  }
  longest_ = next;
}

// The symbol was seen before where its successor points into the text: what followed there becomes a context of its
// own, for this context and for the shorter ones that share the place. `known` is the symbol's state in the suffix.
PpmdModel::Place PpmdModel::CreateSuccessors(bool skip_found, State* known, Place place) {
  const uint8_t symbol = found_->symbol;
  const Place branch = found_->successor;
  std::array<State*, kOrder + 1> without;
  int count = 0;
  if (!skip_found) without[count++] = found_;
  while (ContextAt(place).suffix != 0) {
    place = ContextAt(place).suffix;
    Context& context = ContextAt(place);
    State* state = std::exchange(known, nullptr);
    if (state == nullptr && context.last != 0) {
      state = Find(context, symbol);
      if (state->frequency < kMaxFrequency - 9) {
        ++state->frequency;
        ++context.total;
      }
    } else if (state == nullptr) {
      state = StatesOf(context);
      state->frequency += ContextAt(context.suffix).last == 0 && state->frequency < 24;
    }
    if (state->successor != branch) {
      place = state->successor;
      if (count == 0) return place;
      break;
    }
    without[count++] = state;
  }

  State next{*At<uint8_t>(branch), 0, branch + 1};
  const Context& context = ContextAt(place);
  if (context.last == 0) {
    next.frequency = StatesOf(context)->frequency;
  } else {
    uint32_t here = Find(context, next.symbol)->frequency - 1u;
    uint32_t others = context.total - context.last - here;
    next.frequency =
        static_cast<uint8_t>(1 + (2 * here <= others ? 5 * here > others : (here + 2 * others - 3) / others));
  }
  uint8_t flags = LetterFlag(symbol, kFollowsLetter) + LetterFlag(next.symbol, kHasLetters);
  while (count > 0) place = without[--count]->successor = NewContext(next, flags, place);
  return place;
}

// The symbol is new in this context: its successor is the current place in the text, here and in all shorter contexts
// up to one that knows more.
PpmdModel::Place PpmdModel::ReduceOrder(State* known, Place place) {
  const Place first = place, branch = text_;
  found_->successor = branch;
  ++order_fall_;
  State* state;
  for (;;) {
    if (ContextAt(place).suffix == 0) return place;
    place = ContextAt(place).suffix;
    Context& context = ContextAt(place);
    state = std::exchange(known, nullptr);
    if (state == nullptr && context.last != 0) {
      state = Find(context, found_->symbol);
      if (state->frequency < kMaxFrequency - 9) {
        state->frequency += 2;
        context.total += 2;
      }
    } else if (state == nullptr) {
      state = StatesOf(context);
      state->frequency += state->frequency < 32;
    }
    if (state->successor != 0) break;
    state->successor = branch;
    ++order_fall_;
  }
  if (state->successor <= branch) {
    State* outer = std::exchange(found_, state);
    state->successor = CreateSuccessors(false, nullptr, place);
    found_ = outer;
  }
  if (order_fall_ == 1 && first == longest_) {
    found_->successor = state->successor;
    --text_;
  }
  return state->successor;
}

}  // namespace tarn::nfs
