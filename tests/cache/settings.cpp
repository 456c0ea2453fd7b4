// What becomes of the settings that describe a backend, and of its answers.
#include "cache/base/settings.h"

#include <doctest/doctest.h>

#include "cache/base/errors.h"
#include "cache/base/status.h"

using namespace tarn;

// Tables of inputs and expected results pin down how a backend's settings are brought into a
// usable form: capability bits, block size, block limit and error codes. The functions for these
// are plain mappings from argument to result. Only LastActivity keeps state, so its test depends
// on the order of calls.
TEST_CASE("capabilities that exclude each other are sorted out") {
  // Each row names its function, so one loop serves all three. A missing choice is filled in, as
  // 0x10 becomes 0x818 for reading; of two that exclude each other one goes, as 0x3000 becomes
  // 0x2808 for writing; and a sound set such as 0x418 stays as it is.
  struct {
    int32_t (*normalize)(int32_t);
    int32_t bits, normal;
  } cases[] = {
      {NormalizeReadingCapabilities, 0, 0x808},       {NormalizeReadingCapabilities, 0x418, 0x418},
      {NormalizeReadingCapabilities, 0x10, 0x818},    {NormalizeReadingCapabilities, 0x100, 0x108},
      {NormalizeReadingCapabilities, 0x7F27, 0x804},  {NormalizeWritingCapabilities, 0, 0x2808},
      {NormalizeWritingCapabilities, 0x2428, 0x2428}, {NormalizeWritingCapabilities, 0x2, 0x1802},
      {NormalizeWritingCapabilities, 0x1000, 0x1808}, {NormalizeWritingCapabilities, 0x3000, 0x2808},
      {NormalizeWritingCapabilities, 0x4000, 0x6808}, {NormalizeWritingCapabilities, 0x5000, 0x5808},
      {NormalizeWritingCapabilities, 0x4010, 0x6808}, {NormalizeWritingCapabilities, 0x12, 0x1812},
      {NormalizeWritingCapabilities, 0x4012, 0x1802}, {NormalizeResizingCapabilities, 0x33, 0x13},
      {NormalizeResizingCapabilities, 0x2E, 0x6},     {NormalizeResizingCapabilities, 0x2D, 0x9},
      {NormalizeResizingCapabilities, 0x25, 0x21},    {NormalizeResizingCapabilities, 0, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.bits);
    CHECK(c.normalize(c.bits) == c.normal);
  }
}

TEST_CASE("a block suits both ways of access, in whole 64 KiB") {
  constexpr int32_t kBlocks = 0x408, kAny = 0x808, kMiB = 1 << 20;
  // A size counts only where its side works in blocks: 100'000 for reading beside kAny for writing
  // is rounded up to two times 65'536, which is 131'072. With kAny on both sides the sizes of 5
  // are ignored and 1 MiB results. If both sides have blocks, 3 MiB and 1 MiB give 1 MiB, which
  // fits into both.
  struct {
    int32_t reading, read_size, writing, write_size;
    int64_t size;
  } cases[] = {
      {kBlocks, kMiB, kBlocks, kMiB, kMiB},
      {kBlocks, 3 * kMiB, kBlocks, kMiB, kMiB},
      {kBlocks, 100'000, kAny, kMiB, 131'072},
      {kAny, 5, kBlocks, 65'536, 65'536},
      {kBlocks, 0, kBlocks, 65'537, 131'072},
      {kBlocks, 0, kBlocks, 0, 65'536},
      {kAny, 5, kAny, 5, kMiB},
  };
  for (auto& c : cases) {
    CAPTURE(c.read_size);
    CAPTURE(c.write_size);
    CacheSettings settings;
    settings.reading_capabilities = c.reading;
    settings.read_block_size = c.read_size;
    settings.writing_capabilities = c.writing;
    settings.write_block_size = c.write_size;
    CHECK(ComputeBlockSize(settings) == c.size);
  }
  CacheSettings settings;
  // The limit is rounded up to whole blocks, so a single byte already allows one, while 0 stays 0.
  // INT64_MAX gives 2^47, which a sum of limit and block size before the division would miss by
  // overflowing.
  for (auto [limit, blocks] :
       {std::pair<int64_t, int64_t>{0, 0}, {1, 1}, {65'536, 1}, {INT64_MAX, 1ll << 47}}) {
    settings.file_data_size_limit = limit;
    CHECK(ComputeBlockLimit(settings, 65'536) == blocks);
  }
}

TEST_CASE("answers of backend and container become the cache's errors") {
  // Not every nonzero answer of a backend is a failure: 0x80 and 0x83 become 0, and 0x84 ends as
  // the same error as -1. A container's code may also pass unchanged, as -25 does.
  struct {
    int (*map)(int);
    int code, error;
  } cases[] = {
      {MapBackendResult, 0, 0},
      {MapBackendResult, 0x80, 0},
      {MapBackendResult, 0x83, 0},
      {MapBackendResult, 0x84, 0x48000005},
      {MapBackendResult, 0x8E, 0x48000006},
      {MapBackendResult, -1, 0x48000005},
      {VaultToCacheError, -3, 0x48000014},
      {VaultToCacheError, -19, 0x08001101},
      {VaultToCacheError, -25, -25},
      {VaultToCacheError, 0, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.code);
    CHECK(c.map(c.code) == c.error);
  }
}

TEST_CASE("a cache reports that it is idle once, and its last activity again and again") {
  LastActivity last;
  CacheActivity report;
  CHECK(last.TakeReport(&report));
  CHECK(report.operation == 0);
  // Nothing was recorded since the first report, so there is no second one.
  CHECK_FALSE(last.TakeReport(&report));
  last.Record(CacheActivity::kReading, u"a");
  CHECK(last.TakeReport(&report));
  CHECK(report.file_id == u"a");
  // After a recorded activity a report is due even without a new one. It is written into the same
  // struct, so the empty id below shows that the old "a" was overwritten.
  CHECK(last.TakeReport(&report));
  CHECK(report.operation == 4);
  CHECK(report.file_id.empty());
}
