// Keeps the kernel from reading a file's old bytes while it writes new ones.
//
// A write changes the kernel's pages before it is sent. When another program's look at the file shows that it has changed, the
// kernel forgets them at once, and may read them again before the write has been served. The old bytes would stay then: who has
// the file mapped goes on with them, and puts them back over the new ones.
//
//   int pauses = 1000;
//   PageOrder::Call reading(order, PageOrder::Kind::kRead, {node, begin, end, thread});
//   do {
//     for (; !reading.MayBegin() && pauses > 0; --pauses) co_await Pause(std::chrono::milliseconds(1));
//     if (pauses == 0) reading.BeginAnyway();  // who writes may be waiting for this read
//     …  // read
//   } while (reading.IsOvertaken());
//
// A read may even be over before the write is sent. So one that comes soon after another thread's read counts as overtaken: the
// kernel has to forget what it read.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace tarn::platform::driver {

class PageOrder {
 public:
  enum class Kind { kRead, kWrite };

  struct Range {
    uint64_t node = 0;
    uint64_t begin = 0, end = 0;
    uint32_t thread = 0;  // of the program
    bool Touches(const Range& other) const;
  };

  // Any thread may call. It takes no memory.
  class Call {
   public:
    Call(PageOrder& order, Kind kind, const Range& range);
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    bool IsBehindWrite();  // an earlier one of some of these bytes isn't over: its program may have given up
    bool MayBegin();       // false while some of it is being written
    void BeginAnyway();    // and that write counts as overtaken
    // To be asked once the application has answered. A write is over then: reads need not wait until the kernel has the answer, as
    // that may wait for them. So is a read that isn't overtaken: later writes see to what it has read.
    bool IsOvertaken();
    // The kernel was told to forget all that it had read of the file when IsOvertaken() was asked: later writes need not see to that.
    void EndReads();

   private:
    void Overtake(Kind kind);
    bool TouchesWrite(const Call* call) const;  // that one or an earlier one

    PageOrder& order_;
    const Kind kind_;
    const Range range_;
    bool is_overtaken_ = false, is_over_ = false;
    size_t reads_until_then_ = 0;
    Call* next_;
  };

 private:
  std::mutex mutex_;                  // guards all below, and what calls know of each other
  Call* first_ = nullptr;             // of those under way
  std::array<Range, 64> last_reads_;  // that are over, each in the place of its number
  size_t read_count_ = 0;
};

}  // namespace tarn::platform::driver
