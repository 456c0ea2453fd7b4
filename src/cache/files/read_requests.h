// The ranges of a file that somebody waits for, until the backend has brought them. The reader's lock guards all this.
//
//   auto wait = std::make_shared<RangeWait>();
//   requests.Add(range, wait);
//   lock.Wait(wait->ended, [&] { return wait->missing == 0; });      // then wait->error says how it ended
#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "cache/blocks/file_properties.h"
#include "netlib/base/function_ref.h"

namespace tarn {

// What one caller waits for.
struct RangeWait {
  int missing = 0;  // ranges
  int error = 0;
  std::condition_variable ended;
  uint64_t turn = 0;  // the lowest comes next
};

class ReadRequests {
 public:
  using WaitPtr = std::shared_ptr<RangeWait>;

  void Add(FileRange range, const WaitPtr& wait);
  // Nobody needs to wait for these bytes any more.
  void Remove(FileRange range);
  // Ends all waiting.
  void Fail(int error);

  bool IsEmpty() const { return waiting_.empty(); }
  // The start of the first range of whoever has waited longest; it is his turn again after the others. Who reads on and on in front
  // must not keep those waiting that want something behind.
  std::optional<int64_t> TakeTurn(FunctionRef<bool(int64_t start)> may_take);
  // How far ranges go on without a gap from the start of one; not looked at beyond the limit.
  int64_t EndOfRun(int64_t start, int64_t limit) const;
  // Whether a byte is wanted there or later.
  bool ReachBeyond(int64_t position) const;

 private:
  struct Request {
    int64_t end;
    WaitPtr wait;
  };
  std::multimap<int64_t, Request> waiting_;  // by start
  uint64_t last_turn_ = 0;
};

}  // namespace tarn
