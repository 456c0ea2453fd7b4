// What the backend is asked for when a cached file is read, for each way in which it can be read.
#include <cinttypes>
#include <cstdio>
#include <functional>
#include <thread>

#include "cache/program.h"

using namespace tarn::test;

namespace {

// Reads cached files from a backend that the test plays itself, and checks both the bytes that
// arrive and the requests that were made for them. Program holds what the backend has, set by
// Store, and notes each request as text, which TakeCalls hands over. Where a test sets
// on_transfer, that hook sees a request before it is answered and can shorten it, fail it, or
// change the file in the midst of it. The usual text has ten bytes and the usual block four, so a
// whole read falls into the pieces 0+4, 4+4 and 8+2.
const std::string kText = "0123456789";

// The block size is that small so that ten bytes have a first, a middle and a short last piece,
// which differ in their flags.
Settings WithCapabilities(int64_t reading, int64_t serialization = 3) {
  return {{TarnCache_Property_ReadingCapabilities, reading},
          {TarnCache_Property_ReadBlockSize, 4},
          {TarnCache_Property_SerializationMode, serialization}};
}

// The last call gets its "; " as well, so texts that are compared with this must end with one,
// too.
std::string Join(const std::vector<std::string>& calls) {
  std::string all;
  for (const std::string& call : calls) all += call + "; ";
  return all;
}

// The calls until the file is closed. A series can go on after the read that began it: all that is expected has its time.
std::string CloseAndTakeCalls(Program& program, size_t expected) {
  // Expects at least as many calls as it is told: with fewer it goes on waiting. Those already
  // taken are kept, because taking them removes them from the program.
  std::vector<std::string> calls;
  const auto take = [&] {
    for (std::string& call : program.TakeCalls()) calls.push_back(std::move(call));
  };
  for (take(); calls.size() < expected; take()) std::this_thread::yield();
  program.Close("file");
  // Taken once more after closing, so that the calls which closing itself causes, or which are too
  // many, are in the comparison as well.
  take();
  return Join(calls);
}

}  // namespace

TEST_CASE("each way of reading asks for its pieces with their flags") {
  // A call is written as position+count and then its flags in hexadecimal. For a read of byte 5
  // alone, 0x808 gives 5+1, 0x408 a full block's length from there, 5+4, and 0x804 the block
  // around it, 4+4. With 0x404 byte 9 is asked for as 8+4, although the file ends at 10.
  struct {
    int64_t capabilities, position, count;
    std::vector<std::string> calls;
    int64_t serialization = 3;
  } cases[] = {
      // what is missing alone, anywhere
      {0x808, 5, 1, {"read 5+1 1300"}},
      {0x808, 0, 10, {"read 0+4 2100", "read 4+4 2001", "read 8+2 2200"}},
      // as many bytes as the block size has, also behind the end
      {0x408, 5, 1, {"read 5+4 1300"}},
      {0x408, 0, 10, {"read 0+4 2100", "read 4+4 2001", "read 8+4 2200"}},
      {0x208, 9, 1, {"read 9+1 2300"}},
      // blocks around it
      {0x804, 5, 1, {"read 4+4 1300"}},
      {0x404, 9, 1, {"read 8+4 2300"}},
      {0x404, 3, 2, {"read 0+4 1100", "read 4+4 1200"}},
      // from the start to the end
      {0x801, 5, 1, {"read 0+4 2010", "read 4+4 2001", "read 8+2 2040"}},
      {0x401, 5, 1, {"read 0+4 2010", "read 4+4 2001", "read 8+4 2040"}},
      {0x108, 5, 1, {"read 0+10 2004"}},
      // by several tasks, which begin and end together
      {0x808,
       0,
       10,
       {"read 0+0 2100", "read 0+4 2001", "read 4+4 2001", "read 8+2 2001", "read 0+0 2200"},
       4},
  };
  for (const auto& c : cases) {
    CAPTURE(c.capabilities);
    CAPTURE(c.position);
    CAPTURE(c.serialization);
    // A new program for each case, so that nothing is cached from the one before.
    Program program(WithCapabilities(c.capabilities, c.serialization));
    program.Store("file", kText);
    program.Open("file", 10);
    const std::string expected = kText.substr(static_cast<size_t>(c.position), static_cast<size_t>(c.count));
    CHECK(program.Read("file", c.position, c.count) == expected);
    CHECK(program.Read("file", c.position, c.count) == expected);  // asks nobody
    // Compares the whole series, so a request made by the second read would show up here.
    CHECK(CloseAndTakeCalls(program, c.calls.size()) == Join(c.calls));
  }
}

// Bytes 3 to 5 are written here. What is missing before them is 0+3, which stops short of them.
// What is missing behind them begins at 6, which is rounded down to its block and asked for as
// 4+4. The backend's "45" that comes with it must not replace the "bc" that was written, as the
// text read shows.
TEST_CASE("only what is missing is asked for") {
  Program program(WithCapabilities(0x804));
  program.Store("file", kText);
  program.Open("file", 10);
  program.Write("file", 3, "abc");
  CHECK(program.Read("file", 3, 3) == "abc");
  CHECK(program.TakeCalls().empty());
  CHECK(program.ReadAll("file") == "012abc6789");
  CHECK(CloseAndTakeCalls(program, 3) == "read 0+3 2100; read 4+4 2001; read 8+2 2200; ");
}

TEST_CASE("what the backend answers decides how a read ends, and whether the next one tries again") {
  // Each row gives the backend's answer, the most bytes that it delivers for one request, the
  // failure that the read then ends with, the text that it leaves, and whether the failure stays
  // when the backend works again.
  struct {
    const char* what;
    int64_t answer;
    size_t most;  // bytes for each request
    std::string failure;
    std::string text;
    bool lasts;
  } cases[] = {
      {"the file ends there", 0x81, 3, "", "01234" + std::string(5, '\0'), false},
      {"the rest comes when it is asked for", 0x80, 3, "", kText, false},
      {"nothing ever comes", 0x80, 0, "0x48000010", "", false},
      {"some failure", 0x01, 0, "0x48000010", "", false},
      {"a failure of the file", 0x8E, 0, "0x48000006", "", true},
      {"a failure for good", 0x8F, 0, "0x48000005", "", true},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    Program program(WithCapabilities(0x808));
    program.Store("file", kText);
    program.Open("file", 10);
    // Makes the first two bytes local, so that what is missing begins at 2. With 3 bytes for a
    // request, the file that ends there gives "01" and "234" and then zeros, while the one whose
    // rest can be asked for goes on at 5 and at 8.
    program.Write("file", 0, "01");
    program.on_transfer = [&](bool reads, Event& event) {
      // Requests without bytes, and those that write, have no piece to deliver and simply succeed.
      if (!reads || event.Int(TarnCache_ReadData_BytesToRead) == 0) return int64_t{0};
      const size_t count = kText.copy(event.Buffer(TarnCache_ReadData_Buffer), c.most,
                                      static_cast<size_t>(event.Int64(TarnCache_ReadData_Position)));
      event.Set(TarnCache_ReadData_BytesRead, static_cast<int64_t>(count));
      return c.answer;
    };
    std::string text(10, '?');
    // A failure begins with its code, such as 0x48000010, which has ten characters. Cutting there
    // leaves out what follows it, and an empty result stays empty.
    const auto read = [&] { return program.cache().ReadFile("file", 0, text.data(), 10).substr(0, 10); };
    CHECK(read() == c.failure);
    if (c.failure.empty()) CHECK(text == c.text);
    // A failure to get the rest doesn't spoil the bytes that are already here.
    CHECK(program.Read("file", 0, 2) == "01");

    program.on_transfer = nullptr;
    // The backend works again from here on, yet a failure of the lasting kind is still reported
    // until the errors are reset.
    if (c.lasts) {
      CHECK(read() == c.failure);
      CHECK(program.Do(TarnCache_Method_ResetErrors, {Address(c.answer == 0x8F ? "" : "file")}) == "");
    }
    CHECK(read() == "");
    // A file that was said to end early keeps its zeros, though the backend would now deliver the
    // rest. After a failure nothing was kept, so the whole text comes this time.
    CHECK(text == (c.text.empty() ? kText : c.text));
    program.Close("file");
  }
}

TEST_CASE(
    "a download that only reads on and stops short has failed, also where the cache has its bytes already") {
  // The piece 0+4 is in the cache already by the write. The hook cuts the first request to a
  // single byte and reports success. A backend that only reads on would then stand at byte 1 and
  // not at 4, so the read has to fail even though none of the missing bytes was part of that
  // piece.
  Program program(WithCapabilities(0x801));
  program.Store("file", kText);
  program.Open("file", 10);
  program.Write("file", 0, kText.substr(0, 4));
  program.on_transfer = [is_first = true](bool, Event& event) mutable {
    if (std::exchange(is_first, false)) event.Set(TarnCache_ReadData_BytesToRead, 1);
    return int64_t{0};
  };
  std::string text(10, '?');
  CHECK(program.cache().ReadFile("file", 0, text.data(), 10).substr(0, 10) == "0x48000010");
  // The hook cuts only once, so a new attempt gets everything.
  CHECK(program.ReadAll("file") == kText);
  program.Close("file");
}

// The id changes while the request for "old" is under way, when the backend has another file under
// that name. Bytes of that one would read "of a"; those of the file itself are "0123". It is
// closed by its new id, the only one it then has.
TEST_CASE("a file that gets another id while it is read is read under that") {
  Program program(WithCapabilities(0x808));
  program.Store("old", "of another");  // which took its name
  program.Store("new", kText);
  program.Open("old", 10);
  program.RenameAtTransfer("old", "new");
  CHECK(program.Read("old", 0, 4) == "0123");
  program.Close("new");
}

TEST_CASE("who can only read on begins anew when the file gets another id") {
  Program program(WithCapabilities(0x801));
  program.Store("old", kText);
  program.Store("new", kText);
  program.Open("old", 10);
  bool is_renamed = false;
  program.on_transfer = [&](bool, Event& event) -> int64_t {
    // The exchange is reached only at position 4 and is true there only the first time, so the
    // download that begins anew passes this position without another renaming.
    if (event.Int64(TarnCache_ReadData_Position) == 4 && !std::exchange(is_renamed, true))
      CHECK(program.Do(TarnCache_Method_ChangeFileId, {Address("old"), Address("new")}) == "");
    return 0;
  };
  CHECK(program.Read("old", 0, 10) == kText);
  // Two pieces are asked for under the old id. Then the series starts at 0 again, with 2020 where
  // the first start had 2010, and the piece 0+4 is fetched a second time.
  CHECK(Join(program.TakeCalls()) ==
        "read 0+4 2010; read 4+4 2001; read 0+4 2020; read 4+4 2001; read 8+2 2040; ");
  program.Close("new");
}

TEST_CASE(
    "who can only read on begins anew also when a file grows, or loses a piece, while its last one comes") {
  for (const bool grows : {true, false}) {
    CAPTURE(grows);
    // The backend has the longer text from the start. The cache is told 10 bytes when the file is
    // opened, and learns of 14 only during the piece at 8.
    const std::string text = kText + (grows ? "abcd" : "");
    Program program(WithCapabilities(0x801));
    program.Store("file", text);
    program.Open("file", 10);
    bool is_first = true;
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      if (event.Int64(TarnCache_ReadData_Position) != 8 || !std::exchange(is_first, false)) return 0;
      if (grows)
        program.Resize("file", 14, true);
      else
        CHECK(program.Do(TarnCache_Method_PurgeFile, {Address("file")}) == "");
      return 0;
    };
    CHECK(program.Read("file", 0, 10) == kText);
    CHECK(program.ReadAll("file") == text);
    // Such a backend can't jump: each request has to begin where the one before ended, or at 0 if
    // its flags say that it starts or restarts. After 8+2, for instance, the next one may be at 10
    // or be a restart at 0, but never at 8 again.
    int64_t next = 0;
    for (const std::string& call : program.TakeCalls()) {
      CAPTURE(call);
      int64_t position = 0, count = 0;
      int32_t flags = 0;
      REQUIRE(std::sscanf(call.c_str(), "read %" SCNd64 "+%" SCNd64 " %" SCNx32, &position, &count, &flags) ==
              3);
      CHECK(position == ((flags & (TarnCache_Flag_First | TarnCache_Flag_Restarted)) != 0 ? 0 : next));
      next = position + count;
    }
    program.Close("file");
  }
}

TEST_CASE("a backend whose downloads go on in the version that they began with doesn't bring a mix of two") {
  // The file has ten blocks and the cache may keep two, so in the last case most of what was
  // written has to leave the cache once it is sent.
  constexpr int64_t kBlock = 65536, kSize = 10 * kBlock, kLimit = 2 * kBlock, kTransferred = 0x80;
  const std::string old_version(kSize, 'a'), new_version(kSize, 'b');
  const struct {
    const char* what;
    // Done once, while the second block of the first download is being asked for.
    std::function<void(Program& program)> change;
  } cases[] = {
      {"a colleague has saved it",
       [&](Program& program) {
         program.Store("file", new_version);
         CHECK(program.Do(TarnCache_Method_PurgeFile, {Address("file")}) == "");
       }},
      {"it was emptied, and has grown again",
       [&](Program& program) {
         program.Store("file", new_version);
         program.Resize("file", 0, true);
         program.Resize("file", kSize, true);
       }},
      {"it has grown",
       [&](Program& program) {
         program.Store("file", old_version + new_version);
         program.Resize("file", 2 * kSize, true);
       }},
      {"it has grown, and was written to at its old end and behind its new one",
       [&](Program& program) {
         program.Store("file", old_version + new_version);
         program.Resize("file", 2 * kSize, true);
         // Leaves a hole of one block behind the new end, while the next write fills the first
         // block behind the old one. A download begun before has nothing to give for either place.
         program.Write("file", 2 * kSize + kBlock, "end");
         program.Write("file", kSize, std::string(kBlock, 'c'));
       }},
      {"what was written to it is at the backend, and not here any more",
       [&](Program& program) {
         // The second half, five blocks of 'b', is sent and then shrinks to at most two blocks
         // here. The rest must be read again, but the download under way still has 'a' in those
         // places.
         program.Write("file", kSize / 2, new_version.substr(kSize / 2));
         CHECK(program.Flush("file") == "");
         CHECK(Await(program, [&] {
           CHECK(program.Do(TarnCache_Method_RefreshStatistics, {}) == "");
           return program.cache().GetInt64(TarnCache_Property_CachedDataSize) <= kLimit;
         }));
       }},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.what));
    Program program({{TarnCache_Property_ReadingCapabilities, 0x201},
                     {TarnCache_Property_ReadBlockSize, kBlock},
                     {TarnCache_Property_WritingCapabilities, 0x2808},
                     {TarnCache_Property_FileDataSizeLimit, Address(&kLimit)}});
    program.Store("file", old_version);
    program.Open("file", kSize);
    std::string download;
    // Set on the thread that runs the hook and awaited by the test's own.
    std::atomic<bool> is_changed{false};
    program.on_transfer = [&](bool reads, Event& event) -> int64_t {
      const auto position = static_cast<size_t>(event.Int64(TarnCache_ReadData_Position));
      const auto count = static_cast<size_t>(event.Int(TarnCache_ReadData_BytesToRead));
      // Has to come first: the changes below flush, which calls this hook again for writing.
      if (!reads || count == 0) return 0;
      // The backend's version is fixed here: the download copies the file when it starts, and
      // later pieces come from that copy, whatever is stored meanwhile.
      if ((event.Int(TarnCache_ReadData_Flags) & (TarnCache_Flag_First | TarnCache_Flag_Restarted)) != 0)
        download = program.Stored("file");
      // The flag is set after the change is complete, so that who waits for it finds everything
      // done.
      if (position == kBlock && !is_changed) {
        c.change(program);
        is_changed = true;
      }
      // Copying from behind the end of a string throws, so a position there counts as no bytes.
      const size_t read = position > download.size()
                              ? 0
                              : download.copy(event.Buffer(TarnCache_ReadData_Buffer), count, position);
      event.Set(TarnCache_ReadData_BytesRead, static_cast<int64_t>(read));
      return read < count ? int64_t{TarnCache_Result_EndOfFile} : kTransferred;
    };
    std::string text(kSize, '?');
    (void)program.cache().ReadFile("file", 0, text.data(), kSize);  // may end when the file does
    while (!is_changed) std::this_thread::yield();
    // Read only after the change. Whatever the first read brought, no block of the older version
    // may be left among the newer ones.
    text = program.ReadAll("file");
    CHECK(program.Flush("file") == "");
    // The second pair of parentheses keeps doctest from printing both texts, of 655360 characters
    // or more, when they differ.
    CHECK((text == program.Stored("file")));
    program.Close("file");
  }
}

TEST_CASE("who wants the end of a log gets it also when that never stops growing") {
  constexpr int64_t kBlock = 65536;
  Program program(
      {{TarnCache_Property_ReadingCapabilities, 0x201}, {TarnCache_Property_ReadBlockSize, kBlock}});
  program.Store("file", std::string(kBlock, 'a') + kText);
  program.Open("file", kBlock + 10);
  int asked = 0;
  // The file grows by one byte with each request for data. If every growth made the download begin
  // anew, the read would never end. After 100 requests the growing stops, so that even then the
  // test ends, and fails by the count below.
  program.on_transfer = [&](bool, Event& event) -> int64_t {
    constexpr int kMost = 100;
    // Requests without bytes are sorted out before the counting.
    if (event.Int(TarnCache_ReadData_BytesToRead) == 0 || ++asked > kMost) return 0;
    program.Store("file", program.Stored("file") + "+");
    program.Resize("file", std::ssize(program.Stored("file")), true);
    return 0;
  };
  CHECK(program.Read("file", kBlock, 10) == kText);
  CHECK(asked < 10);
  program.Close("file");
}

TEST_CASE("who wants the end of a file doesn't wait until others have read all before it") {
  Program program(WithCapabilities(0x808));
  program.Store("file", std::string(40, 'a'));
  program.Open("file", 40);
  std::atomic<bool> is_asked{false};
  // Stays set once the line was seen, whatever is logged after it. The line needs the log level
  // that is set below.
  program.on_log = [&](const std::string& line) { is_asked = is_asked || line.starts_with("enqueueing 36"); };
  program.SetLogLevel(4);
  std::thread other;
  program.on_transfer = [&](bool, Event& event) -> int64_t {
    if (event.Int64(TarnCache_ReadData_Position) != 0) return 0;
    // Holds back the first piece until the log shows that the other read is in the queue. Without
    // that, the first reader might be through before the other one has asked.
    other = std::thread([&] { (void)program.Read("file", 36, 4); });
    while (!is_asked) std::this_thread::yield();
    return 0;
  };
  (void)program.Read("file", 0, 36);
  other.join();
  program.SetLogLevel(0);
  // The first reader has nine pieces, 0+4 to 32+4. The other's is the third call and not the
  // tenth.
  CHECK(program.TakeCalls().at(2).starts_with("read 36+4 "));  // in his turn
  program.Close("file");
}

TEST_CASE("more than the cache keeps of a file can be read at once from a slow backend") {
  constexpr int64_t kBlock = 65536, kBlocks = 12, kLimit = 4 * kBlock, kGivesUp = 0x8F;
  Program program({{TarnCache_Property_ReadingCapabilities, 0x208},
                   {TarnCache_Property_ReadBlockSize, kBlock},
                   {TarnCache_Property_FileDataSizeLimit, Address(&kLimit)}});
  program.Store("file", std::string(kBlocks * kBlock, 'a'));
  program.Open("file", kBlocks * kBlock);
  std::atomic<int> purges{0};
  program.before_purge = [&](const std::string&) { ++purges; };
  int64_t asked = 0;
  program.on_transfer = [&](bool, Event&) -> int64_t {
    // From the sixth request on, each waits for a purge that comes after it was made. Blocks that
    // were read for the same call thus leave the cache before the last one has arrived, as 12 are
    // wanted and 4 may stay.
    const int before = purges;
    if (++asked > 5) (void)Await(program, [&] { return purges > before; });
    // Reading purged blocks over and over would pass 48 requests for 12 blocks. It then ends with
    // a failure rather than never.
    return asked > 4 * kBlocks ? kGivesUp : 0;
  };
  CHECK((program.ReadAll("file") == program.Stored("file")));
  program.Close("file");
}

TEST_CASE("what others change at the backend while it is asked is read once the cache has heard of it") {
  const struct {
    std::string text;
    // Runs inside the request, before the older answer is back.
    std::function<Failure(Program& program)> tell;
  } cases[] = {
      {kText + "more",  // it ends later by now
       [](Program& program) { return program.Resize("file", 14, true), Failure(); }},
      {"9876543210",
       [](Program& program) { return program.Do(TarnCache_Method_PurgeFile, {Address("file")}); }},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    Program program({{TarnCache_Property_ReadingCapabilities, 0x404}});
    program.Store("file", kText);
    program.Open("file", 10);
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      // Once the newer text is stored, requests are left to the program, which answers from that.
      if (program.Stored("file") == c.text) return 0;
      // Delivers the older ten bytes and says that the file ends there, though the cache has been
      // told of the change by then. An answer overtaken in this way must not be kept: the next
      // whole read has to bring the newer text.
      event.Set(TarnCache_ReadData_BytesRead,
                static_cast<int64_t>(kText.copy(event.Buffer(TarnCache_ReadData_Buffer), kText.size())));
      program.Store("file", c.text);
      CHECK(c.tell(program) == "");
      return TarnCache_Result_EndOfFile;
    };
    (void)program.Read("file", 0, 1);
    CHECK(program.ReadAll("file") == c.text);
    program.Close("file");
  }
}

TEST_CASE("what was purged is read anew, also when a flush that has nothing left to send is yet to begin") {
  constexpr int64_t kBegins = 1, kDelay = 30, kUnused = 0;
  Program program;
  program.Store("file", "older");
  program.Open("file", 5);
  program.Write("file", 0, "text");
  CHECK(program.Do(TarnCache_Method_FlushFile, {Address("file"), kBegins, kDelay, kUnused}) == "");
  // Takes away the written text before its flush has begun. The size alone comes back, so the
  // bytes have to come from the backend, and "text" must not turn up in them.
  program.Resize("file", 0);
  program.Resize("file", 5, true);
  CHECK(program.ReadAll("file") == "older");
  program.Store("file", "newer");
  // The flush may still be waiting at this point, with nothing to send. It must not keep the older
  // bytes from being dropped.
  CHECK(program.Do(TarnCache_Method_PurgeFile, {Address("file")}) == "");
  CHECK(program.ReadAll("file") == "newer");
  program.Close("file");
}

TEST_CASE("a file that passes through the cache is asked for each time") {
  Program program({{TarnCache_Property_CacheMode, 2},
                   {TarnCache_Property_ReadingCapabilities, 0x808},
                   {TarnCache_Property_WritingCapabilities, 0x2808}});
  program.Store("file", kText);
  program.Open("file", 10);
  // The same read twice makes two requests, since nothing is kept from the first.
  CHECK(program.Read("file", 2, 3) == "234");
  CHECK(program.Read("file", 2, 3) == "234");
  constexpr int64_t kStart = 0, kIsOrphan = 4;
  // Starts as 1, so that the 0 checked below can only come from the call.
  int64_t is_orphan = 1;
  CHECK(program.Do(TarnCache_Method_TouchFile, {Address("file"), Address(&kStart), 10, 0}) == "");
  CHECK(program.Do(TarnCache_Method_GetFileStatus, {Address("file"), kIsOrphan}, &is_orphan) == "");
  CHECK(is_orphan == 0);  // the backend has all
  program.Close("file");
  // Taken after closing, because the request without bytes that ends the series is among those
  // expected.
  CHECK(Join(program.TakeCalls()) == "read 2+3 100; read 2+3 1; read 0+0 200; ");
}
