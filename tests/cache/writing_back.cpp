// What the backend gets of a changed file, for each way in which it can be written.
#include "cache/program.h"

using namespace tarn::test;

namespace {

constexpr int64_t kSize = 200'000, kPiece = 65536;

std::string Digits() {
  std::string text;
  for (int64_t at = 0; at < kSize; ++at) text += static_cast<char>('0' + at % 10);
  return text;
}

Settings WithCapabilities(int64_t writing, int64_t resizing = 0x13) {
  return {{TarnCache_Property_WritingCapabilities, writing},
          {TarnCache_Property_ResizingCapabilities, resizing},
          {TarnCache_Property_ReadBlockSize, kPiece},
          {TarnCache_Property_WriteBlockSize, kPiece}};
}

std::vector<std::string> TakeWrites(Program& program) {
  std::vector<std::string> calls = program.TakeCalls();
  std::erase_if(calls, [](const std::string& call) { return call.starts_with("read"); });
  return calls;
}

}  // namespace

TEST_CASE("each way of writing sends its pieces with their flags, and leaves the backend equal") {
  struct {
    int64_t writing, resizing;
    std::vector<int64_t> changes;  // of three bytes
    std::vector<std::string> calls;
  } cases[] = {
      // changed bytes alone, anywhere
      {0x2808, 0x13, {10, 100'000}, {"write 10+3 1100", "write 100000+3 1200"}},
      {0x2808, 0x13, {10, 199'997}, {"write 10+3 2100", "write 199997+3 2200"}},
      {0x2808, 0x13, {kPiece - 1}, {"write 65535+3 1300"}},
      // the same from a multiple of the block size on
      {0x2804, 0x13, {70'000}, {"write 65536+4467 1300"}},
      // whole blocks, the last one filled with zeros
      {0x2408, 0x13, {10, 199'000}, {"write 10+65536 2100", "write 199000+65536 2200"}},
      {0x2204, 0x13, {10, 199'000}, {"write 0+65536 2100", "write 196608+3392 2200"}},
      // the file in one call
      {0x108, 0x13, {10}, {"write 0+200000 2004"}},
      // from the start to the end
      {0x1801,
       0x13,
       {100'000},
       {"write 0+65536 2010", "write 65536+65536 2001", "write 131072+65536 2001", "write 196608+3392 2040"}},
      // from the start as far as something changed
      {0x2801, 0x13, {100'000}, {"write 0+65536 1010", "write 65536+34467 1040"}},
      // from the change to the end, if the file can be cut there
      {0x1802, 0x13, {140'000}, {"write 131072+65536 2010", "write 196608+3392 2040"}},
      {0x1802,
       0x10,
       {140'000},
       {"write 0+65536 2010", "write 65536+65536 2001", "write 131072+65536 2001", "write 196608+3392 2040"}},
      {0x1808, 0x13, {140'000}, {"write 131072+65536 2010", "write 196608+3392 2040"}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.writing);
    CAPTURE(c.changes.back());
    Program program(WithCapabilities(c.writing, c.resizing));
    std::string text = Digits();
    program.Store("file", text);
    program.Open("file", kSize);
    for (const int64_t at : c.changes) {
      program.Write("file", at, "new");
      text.replace(static_cast<size_t>(at), 3, "new");
    }
    CHECK(program.HasChanges("file"));
    CHECK(program.Flush("file") == "");
    CHECK(TakeWrites(program) == c.calls);
    CHECK(!program.HasChanges("file"));
    CHECK(program.Stored("file") == text);
    CHECK(program.ReadAll("file") == text);
    program.Close("file");
  }
}
