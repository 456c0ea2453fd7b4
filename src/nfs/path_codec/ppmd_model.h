// The statistics of PPMd variant I: which symbol follows in the current context, from the last 16 symbols down to none.
// The same model, asked the same way, packs and unpacks. Restart before each text; one of up to 4096 symbols never fills
// the memory, so nothing in it is given back before.
#pragma once

#include <array>
#include <cstdint>

#include "nfs/path_codec/range_coder.h"
#include "platform/system/memory.h"

namespace tarn::nfs {

class PpmdModel {
 public:
  static constexpr int kOrder = 16;
  static constexpr uint32_t kMegabytes = 64;

  PpmdModel();

  void Restart();

  // Codes the next symbol and learns it.
  template <class Coder>
  int Code(Coder& coder);

 private:
  // Places in the area, by their offset. What follows a symbol is either a context, or, until that has been seen a
  // second time, a place in the text, which comes first in the area.
  using Place = uint32_t;

  struct State {
    uint8_t symbol;
    uint8_t frequency;
    Place successor;
  };
  struct Context {
    uint8_t last;  // index of the last state
    uint8_t flags;
    uint16_t total;  // of the frequencies, with that of an escape
    Place states;
    Place suffix;
  };
  // How often a context of this kind has met a new symbol.
  struct EscapeEstimate {
    uint16_t sum;
    uint8_t shift;
    uint8_t count;

    void Learn();
  };

  static constexpr int kUnit = 16;  // a context, or two states

  template <typename T>
  T* At(Place place) {
    return reinterpret_cast<T*>(area_.base() + place);
  }
  Context& ContextAt(Place place) { return *At<Context>(place); }
  State* StatesOf(const Context& context) { return At<State>(context.states); }
  State* Find(const Context& context, uint8_t symbol);
  bool IsContext(Place place) const { return place >= kFirstUnit; }

  Place Allocate(int states);
  Place NewContext(State only, uint8_t flags, Place suffix);
  State* AddState(Context& context);

  uint16_t& BinaryEstimate(const Context& context);
  EscapeEstimate* EstimateEscape(const Context& context, int masked, uint32_t* escape);

  void Found(State* state);
  void Rescale();
  void Advance();
  void Learn();
  Place CreateSuccessors(bool skip_found, State* known, Place context);
  Place ReduceOrder(State* known, Place context);

  static constexpr Place kAreaSize = kMegabytes << 20;
  static constexpr Place kFirstUnit = kAreaSize / 8;

  platform::ReservedMemory area_{kAreaSize};
  Place text_;
  Place next_unit_;

  Place context_;  // where the current symbol is looked for,
  Place longest_;  // and where that began
  State* found_;
  int order_fall_;
  int run_length_;
  int success_;
  int binary_escape_;
  std::array<std::array<uint16_t, 64>, 25> binary_;
  std::array<std::array<EscapeEstimate, 32>, 24> escapes_;
};

}  // namespace tarn::nfs
