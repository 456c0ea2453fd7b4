#include "platform/driver/kernel/listing.h"

#include <doctest/doctest.h>
#include <sys/stat.h>

#include <string>

using namespace tarn::platform::driver;

namespace {

// As the kernel reads them: where to go on and the name's length stand at 8 and 16, the name at 24, all in eights.
std::vector<std::string> NamesIn(std::span<const char> records, size_t* last) {
  std::vector<std::string> names;
  while (!records.empty()) {
    uint32_t length;
    std::memcpy(last, &records[8], sizeof *last);
    std::memcpy(&length, &records[16], sizeof length);
    names.emplace_back(&records[24], length);
    records = records.subspan((24 + length + 7) / 8 * 8);
  }
  return names;
}

}  // namespace

TEST_CASE("a listing is read in pieces, and goes on behind any of its names") {
  for (size_t count : {0, 1, 500, 40'000}) {  // no block, a small one, and larger ones
    CAPTURE(count);
    KernelListing listing;
    for (size_t i = 0; i < count; ++i) listing.Add(std::to_string(i).c_str(), S_IFREG);
    size_t read = 0, last = 0;
    for (std::span<const char> piece; !(piece = listing.Behind(last, 1000)).empty();)
      for (const std::string& name : NamesIn(piece, &last)) CHECK(name == std::to_string(read++));
    CHECK(read == count);
    if (count > 1) CHECK(NamesIn(listing.Behind(count - 2, 100), &last).front() == std::to_string(count - 2));
    CHECK(listing.Behind(count + 5, 1000).empty());  // a program may seek anywhere
  }
}
