#include "vault/base/reader_gate.h"

namespace tarn::vault {

std::atomic<uint32_t>& ReaderGate::OwnCounter() {
  static std::atomic<size_t> threads = 0;
  thread_local const size_t number = threads++;
  return counters_[number % kCounters].inside;
}

// Reader and closer each write what they have to say before they look at the other's: one of them notices.
bool ReaderGate::Enter(std::atomic<uint32_t>& inside) {
  ++inside;
  if (!is_closed_) return true;
  Leave(inside);
  return false;
}

void ReaderGate::Leave(std::atomic<uint32_t>& inside) {
  if (--inside == 0 && is_closed_) inside.notify_all();
}

void ReaderGate::Close() {
  is_closed_ = true;
  for (Counter& counter : counters_)
    while (const uint32_t inside = counter.inside) counter.inside.wait(inside);
}

ReaderGate::Pass::Pass(ReaderGate& gate)
    : gate_(gate), inside_(gate.OwnCounter()), is_inside_(gate.Enter(inside_)) {}

ReaderGate::Pass::~Pass() {
  if (is_inside_) gate_.Leave(inside_);
}

}  // namespace tarn::vault
