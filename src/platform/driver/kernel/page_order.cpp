#include "platform/driver/kernel/page_order.h"

#include <algorithm>

namespace tarn::platform::driver {

bool PageOrder::Range::Touches(const Range& other) const {
  return node == other.node && begin < other.end && other.begin < end;
}

PageOrder::Call::Call(PageOrder& order, Kind kind, const Range& range)
    : order_(order), kind_(kind), range_(range) {
  std::lock_guard lock(order_.mutex_);
  next_ = order_.first_;
  order_.first_ = this;
  if (kind_ == Kind::kRead) return;
  Overtake(Kind::kRead);
  is_overtaken_ = std::ranges::any_of(order_.last_reads_, [this](const Range& read) {
    return read.thread != range_.thread && range_.Touches(read);
  });
}

PageOrder::Call::~Call() {
  std::lock_guard lock(order_.mutex_);
  Call** place = &order_.first_;
  while (*place != this) place = &(*place)->next_;
  *place = next_;
}

bool PageOrder::Call::TouchesWrite(const Call* call) const {
  for (; call != nullptr; call = call->next_)
    if (call->kind_ == Kind::kWrite && !call->is_over_ && range_.Touches(call->range_)) return true;
  return false;
}

bool PageOrder::Call::IsBehindWrite() {
  std::lock_guard lock(order_.mutex_);
  return TouchesWrite(next_);
}

bool PageOrder::Call::MayBegin() {
  std::lock_guard lock(order_.mutex_);
  is_overtaken_ = false;
  return !TouchesWrite(order_.first_);
}

void PageOrder::Call::BeginAnyway() {
  std::lock_guard lock(order_.mutex_);
  is_overtaken_ = false;
  Overtake(Kind::kWrite);
}

void PageOrder::Call::Overtake(Kind kind) {
  for (Call* call = order_.first_; call != nullptr; call = call->next_)
    if (call->kind_ == kind && range_.Touches(call->range_)) call->is_overtaken_ = true;
}

bool PageOrder::Call::IsOvertaken() {
  std::lock_guard lock(order_.mutex_);
  if (kind_ == Kind::kWrite) Overtake(Kind::kRead);  // that didn't wait for it
  is_over_ = kind_ == Kind::kWrite || !is_overtaken_;
  if (kind_ == Kind::kRead && is_over_)
    order_.last_reads_[order_.read_count_++ % order_.last_reads_.size()] = range_;
  reads_until_then_ = order_.read_count_;
  return is_overtaken_;
}

void PageOrder::Call::EndReads() {
  std::lock_guard lock(order_.mutex_);
  const size_t places = order_.last_reads_.size();  // the later ones have taken the first
  for (size_t i = order_.read_count_; i < reads_until_then_ + places; ++i)
    if (Range& read = order_.last_reads_[i % places]; read.node == range_.node) read = {};
}

}  // namespace tarn::platform::driver
