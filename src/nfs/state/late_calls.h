// When a connection is lost, its client repeats by the next one what wasn't answered. A tunnel may still deliver the first copy
// later, when others have had their turn: done then, it would undo what they did. Its client has left that connection, so it can end.
//
//   const uint64_t call = LateCalls::SumOf(record);
//   if (late_calls.Has(call, connection_uid)) …          // end the connection
//   late_calls.Note(call, connection_uid);               // it was done, and changes something
//
// Only by a later connection a call comes again: then it isn't late. The last 100,000 or so are known.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "netlib/base/bytes/owned_ptr_list.h"

namespace tarn::nfs {

class LateCalls {
 public:
  static uint64_t SumOf(const OwnedPtrList& call);

  bool Has(uint64_t call, uint32_t connection_uid) const;
  void Note(uint64_t call, uint32_t connection_uid);

 private:
  struct Done {
    uint32_t rest = 0;  // of the call's sum
    uint32_t connection_uid = 0;
  };
  using Row = std::array<Done, 16>;  // the last one first; which is used, the sum tells
  static constexpr size_t kRows = size_t{1} << 14;

  std::vector<Row> rows_ = std::vector<Row>(kRows);
};

}  // namespace tarn::nfs
