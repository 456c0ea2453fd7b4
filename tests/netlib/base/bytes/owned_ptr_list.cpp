#include "netlib/base/bytes/owned_ptr_list.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <string>

using namespace tarn;

TEST_CASE("chunks give back what was appended, and borrowed ones stay the caller's") {
  std::mt19937 random(5);
  const std::string borrowed(5000, 'b');
  OwnedPtrList list;
  std::string expected;
  int borrowed_chunks = 0;
  for (int step = 0; step < 500; ++step) {
    int length = static_cast<int>(random() % (step % 7 == 0 ? 2000 : 9)) - 1;
    std::string bytes(std::max(length, 0), static_cast<char>('c' + step % 20));
    if (step % 5 == 0) {
      CHECK(list.AppendBorrowed(borrowed.data(), length) == 0);
      expected.append(borrowed, 0, bytes.size());
      borrowed_chunks += length > 0;
    } else {
      CHECK(list.Append(bytes.data(), length) == 0);
      expected += bytes;
    }
  }
  CHECK(list.Append(nullptr, 3) == 0);
  CHECK(list.Total() == static_cast<int64_t>(expected.size()));

  std::string joined;
  for (const OwnedPtrList::Chunk& chunk : list.Chunks()) {
    joined.append(reinterpret_cast<const char*>(chunk.bytes), chunk.size);
    bool is_callers = chunk.bytes == reinterpret_cast<const uint8_t*>(borrowed.data());
    CHECK(is_callers == chunk.is_borrowed);
    borrowed_chunks -= is_callers;
  }
  CHECK(joined == expected);
  CHECK(borrowed_chunks == 0);

  list.Clear();
  CHECK(list.Chunks().empty());
  CHECK(list.Append("x", 1) == 0);
  CHECK(list.Total() == 1);
}
