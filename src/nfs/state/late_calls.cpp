#include "nfs/state/late_calls.h"

#include <algorithm>
#include <functional>
#include <string_view>

namespace tarn::nfs {

// Of its head, where all is but the data of a WRITE.
uint64_t LateCalls::SumOf(const OwnedPtrList& call) {
  char head[512];
  size_t size = 0;
  for (const OwnedPtrList::Chunk& chunk : call.Chunks()) {
    const size_t count = std::min(static_cast<size_t>(chunk.size), sizeof head - size);
    std::copy_n(chunk.bytes, count, head + size);
    size += count;
  }
  return std::hash<std::string_view>()({head, size});
}

bool LateCalls::Has(uint64_t call, uint32_t connection_uid) const {
  const Row& row = rows_[call % kRows];
  const auto done = std::ranges::find(row, static_cast<uint32_t>(call >> 32), &Done::rest);
  return done != row.end() && done->connection_uid > connection_uid;
}

void LateCalls::Note(uint64_t call, uint32_t connection_uid) {
  Row& row = rows_[call % kRows];
  const auto rest = static_cast<uint32_t>(call >> 32);
  const auto known = std::ranges::find(row.begin(), row.end() - 1, rest, &Done::rest);
  std::move_backward(row.begin(), known, known + 1);
  row.front() = {rest, connection_uid};
}

}  // namespace tarn::nfs
