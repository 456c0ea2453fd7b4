// Cuts a connection's stream into records (RFC 5531, 11): whatever pieces the network delivers, whatever fragments the
// client makes, out come whole messages.
//
//   while (!bytes.empty()) {
//     bytes = bytes.subspan(records.Take(bytes));
//     if (records.IsTooLong()) …                       // nobody sends that: end the connection
//     if (records.IsComplete()) Run(records.Next());
//   }
#pragma once

#include <cstdint>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/bytes/owned_ptr_list.h"

namespace tarn::nfs {

class RecordReader {
 public:
  static constexpr int64_t kLongest = 0x100000 + 0x10000;  // the longest WRITE, and what may stand around it

  size_t Take(ByteView bytes);  // up to the end of a record; tells how many

  bool IsComplete() const { return is_last_ && mark_size_ == 4 && fragment_left_ == 0; }
  bool IsTooLong() const { return is_too_long_; }

  // A chunk for each piece in which it arrived, unless they were small.
  OwnedPtrList Next();

 private:
  OwnedPtrList record_;
  int64_t size_ = 0;
  uint32_t mark_ = 0;
  int mark_size_ = 0;  // bytes of the fragment's mark that are there
  uint32_t fragment_left_ = 0;
  bool is_last_ = false;
  bool is_too_long_ = false;
};

}  // namespace tarn::nfs
