// The number by which a client tells whether what it keeps of a file still holds (RFC 7530, 5.8.1.4). What the application says
// of the file isn't enough for that: its times may go in steps, and anybody may put one back. So what clients do counts, too.
//
//   files.ChangeOf(file).Note();  // a client changes it
//   files.ChangeOf(file).Hear(ChangeNumber::kAnswer, state, modification_time, &lists_all);  // the application says how it is
//   reply.PutUInt64(files.ChangeOf(file).Value());
//
// A file that stays as it was found has its number again after a restart of the server, and clients what they keep. Any other
// has the time at which the change was seen: that never comes back.
#pragma once

#include <array>
#include <cstdint>

namespace tarn::nfs {

class ChangeNumber {
 public:
  enum Teller { kAnswer, kListing };

  void Note() { is_noted_ = true; }
  // `state` stands for all that clients see of the file; `modification_time` is in 100 nanoseconds since 1601. Some applications say
  // less in a listing than when they are asked: until listings are found to say all, only what the same teller says otherwise is a change.
  void Hear(Teller teller, uint64_t state, int64_t modification_time, bool* lists_all);
  uint64_t Value() const { return value_; }

 private:
  uint64_t value_ = 0;                // 0: nothing was heard yet
  uint64_t seen_ = 0;                 // when it last changed
  std::array<uint64_t, 2> states_{};  // as last heard from each
  Teller newest_ = kAnswer;           // who has told last
  bool is_noted_ = false;
  bool is_unsure_ = false;  // it may have changed since without another time
};

}  // namespace tarn::nfs
