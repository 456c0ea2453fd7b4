// What the backend gets of a changed file, for each way in which it can be written.
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <thread>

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

TEST_CASE("what the backend doesn't take stays changed, and its answer decides about the next try") {
  constexpr char kBackendFailed[] = "0x48000005", kFileFailed[] = "0x48000006";
  struct {
    const char* what;
    int64_t answer;       // of the first call; -1: it takes two bytes and says nothing
    const char* failure;  // of the flush
    bool is_kept;         // until the errors are reset
  } cases[] = {
      {"some of it", -1, kBackendFailed, false},
      {"not now", TarnCache_Result_Failed, kBackendFailed, false},
      {"not this file", TarnCache_Result_FileFailed, kFileFailed, true},
      {"nothing", TarnCache_Result_BackendFailed, kBackendFailed, true},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.what));
    Program program(WithCapabilities(0x2808));
    program.Open("file", 0);
    program.Write("file", 0, "changes");
    int calls = 0;
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      if (event.Int(TarnCache_WriteData_BytesToWrite) == 0 || calls++ > 0) return 0;
      if (c.answer > 0) return c.answer;
      event.Set(TarnCache_WriteData_BytesToWrite, 2);
      return 0;
    };
    const Failure first = program.Flush("file");
    CAPTURE(first);
    CHECK(first.starts_with(c.failure));
    CHECK(program.HasChanges("file"));
    CHECK(program.Flush("file").starts_with(c.is_kept ? c.failure : ""));
    CHECK(program.HasChanges("file") == c.is_kept);
    for (const char* name : {"", "file"})
      CHECK(program.Do(TarnCache_Method_ResetErrors, {Address(name)}) == "");
    CHECK(program.Flush("file") == "");
    CHECK(program.Stored("file") == "changes");
    program.Close("file");
  }
}

TEST_CASE("bytes that change again while they are sent are sent again") {
  Program program(WithCapabilities(0x2808));
  program.Open("file", 0);
  program.Write("file", 0, "first text");
  bool is_first = true;
  program.on_transfer = [&](bool, Event&) -> int64_t {
    if (std::exchange(is_first, false)) program.Write("file", 6, "word");
    return 0;
  };
  CHECK(program.Flush("file") == "");
  CHECK(TakeWrites(program) == std::vector<std::string>{"write 0+10 2300", "write 6+4 2300"});
  CHECK(program.Stored("file") == "first word");
  CHECK(!program.HasChanges("file"));
  program.Close("file");
}

TEST_CASE("a flush ends while the file is written all the time, and has sent what was there before") {
  for (const int64_t writing : {0x2808, 0x2404, 0x2801, 0x1201, 0x1801, 0x1808, 0x108}) {
    CAPTURE(writing);
    Program program(WithCapabilities(writing));
    program.Open("file", 0);
    program.Write("file", 0, Digits());
    std::atomic<bool> is_over{false};
    std::thread writer([&] {
      for (int64_t size = kSize; !is_over; ++size)
        for (const int64_t at : {int64_t{5}, size}) program.Write("file", at, "x");
    });
    CHECK(program.Flush("file") == "");
    is_over = true;
    writer.join();
    CHECK(program.Stored("file").substr(6, kSize - 6) == Digits().substr(6));
    CHECK(program.Flush("file") == "");
    CHECK((program.Stored("file") == program.ReadAll("file")));
    program.Close("file");
  }
}

TEST_CASE("who waits for a flush doesn't wait for all that others ask for meanwhile") {
  constexpr int64_t kBegins = 1, kAtOnce = 0, kUnused = 0;
  constexpr int kMany = 100;
  Program program(WithCapabilities(0x2808));
  program.Open("file", 0);
  program.Write("file", 0, "text");
  int calls = 0;
  program.on_transfer = [&](bool, Event&) -> int64_t {
    if (++calls > kMany) return 0;
    program.Write("file", 0, "x");
    CHECK(program.Do(TarnCache_Method_FlushFile, {Address("file"), kBegins, kAtOnce, kUnused}) == "");
    return 0;
  };
  CHECK(program.Flush("file") == "");
  CHECK(calls < kMany);
  program.on_transfer = {};
  program.Close("file");
}

TEST_CASE("a flush that says it is done has sent what the backend took only in part") {
  constexpr int64_t kSome = 0x82;  // a success
  for (const int64_t writing : {0x2808, 0x2404, 0x2801, 0x1201, 0x1801, 0x1808, 0x108}) {
    CAPTURE(writing);
    Program program(WithCapabilities(writing));
    program.Open("file", 0);
    program.Write("file", 0, Digits());
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      const int64_t count = event.Int(TarnCache_WriteData_BytesToWrite);
      if (count < 10'000) return 0;
      event.Set(TarnCache_WriteData_BytesWritten, count / 2);
      return kSome;
    };
    const bool is_done = program.Flush("file") == "";
    CHECK(is_done == !program.HasChanges("file"));
    program.on_transfer = {};
    CHECK(program.Flush("file") == "");
    program.Close("file");
  }
}

TEST_CASE("a backend that takes whole files gets all of one again that it didn't get to its end") {
  constexpr int64_t kLimit = kPiece, kNoPolicy = 0;
  for (const bool is_cut : {false, true}) {
    CAPTURE(is_cut);
    Settings settings = WithCapabilities(0x1201);
    settings.emplace_back(TarnCache_Property_FileDataSizeLimit, Address(&kLimit));
    settings.emplace_back(TarnCache_Property_FlushPolicy, kNoPolicy);
    Program program(settings);
    program.Open("file", 0);
    program.Write("file", 0, Digits());
    std::atomic<int> looks{0};
    program.before_purge = [&](const std::string&) { ++looks; };
    std::thread cutter;
    bool is_first = true;
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      if (event.Int64(TarnCache_WriteData_Position) != kPiece || !std::exchange(is_first, false)) return 0;
      cutter = std::thread([&] {
        if (is_cut) program.Resize("file", 2 * kPiece);
      });
      std::this_thread::sleep_for(std::chrono::milliseconds(50));  // it waits for this piece
      return is_cut ? 0 : TarnCache_Result_Failed;
    };
    CHECK((program.Flush("file") == "") == is_cut);
    cutter.join();
    // What is beyond the limit is dropped between two looks, but for changes.
    for (int i = 0; i < 1000 && !is_cut && looks < 2; ++i) {
      program.clock().Advance(1000);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    CHECK(program.Flush("file") == "");
    std::vector<std::string> calls = program.TakeCalls();
    for (const std::string& call : calls) CHECK(call.starts_with("write"));
    CHECK(std::ranges::count(calls, "write 0+65536 2010") == 2);
    CHECK(calls.back() == (is_cut ? "write 65536+65536 2040" : "write 196608+3392 2040"));
    program.Close("file");
  }
}

TEST_CASE("a file gets another size when nothing of its old one is on its way any more") {
  for (const std::string& text : {std::string("0123"), Digits().substr(0, 20)}) {
    CAPTURE(text);
    Program program(WithCapabilities(0x2808));
    program.Open("file", 0);
    program.Write("file", 0, "0123456789");
    std::atomic<bool> is_resized{false};
    std::thread resizer;
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      if (resizer.joinable() || event.Int(TarnCache_WriteData_BytesToWrite) == 0) return 0;
      resizer = std::thread([&] {
        program.Resize("file", static_cast<int64_t>(text.size()), true);
        program.Store("file", text);  // no event tells of it
        is_resized = true;
      });
      for (int i = 0; i < 50 && !is_resized; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      return 0;
    };
    CHECK(program.Flush("file") == "");
    resizer.join();
    CHECK(program.Stored("file") == text);
    program.Close("file");
  }
}

TEST_CASE("a backend that appends isn't asked to go on behind a cut, though the file has grown again") {
  Program program(WithCapabilities(0x1802));
  program.Store("file", Digits());
  program.Open("file", kSize);
  program.Write("file", 150'000, "changed");
  std::atomic<bool> is_saved{false};
  program.on_transfer = [&](bool reads, Event& event) -> int64_t {
    if (reads && !is_saved) {  // what follows the change, to send it anew
      program.Resize("file", 0);
      program.Store("file", "");  // no event tells of it
      program.Write("file", 0, Digits());
      is_saved = true;
      is_saved.notify_all();
    }
    const auto end = static_cast<int64_t>(program.Stored("file").size());
    return !reads && event.Int64(TarnCache_WriteData_Position) > end ? TarnCache_Result_FileFailed : 0;
  };
  CHECK(program.Flush("file") == "");  // or nothing is left to send, for a moment
  is_saved.wait(false);
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == Digits());
  program.on_transfer = nullptr;
  program.Close("file");
}

static int64_t TakeHalf(Event& event) {
  constexpr int64_t kSome = 0x82;  // a success
  const int64_t count = event.Int(TarnCache_WriteData_BytesToWrite);
  event.Set(TarnCache_WriteData_BytesWritten, count / 2);
  return count > 0 ? kSome : 0;
}

TEST_CASE("a document that is saved anew while its pieces are sent isn't sent behind zeros, nor for ever") {
  Program program(WithCapabilities(0x2808));
  program.Open("file", 0);
  program.Write("file", 0, Digits());
  int64_t end = 0;  // of the backend's file
  program.on_log = [&](const std::string& line) {
    if (!line.starts_with("\tnot all data was written")) return;  // between two pieces
    program.Resize("file", 0);
    end = 0;
    program.Write("file", 0, Digits());
  };
  program.on_transfer = [&](bool, Event& event) {
    const int64_t position = event.Int64(TarnCache_WriteData_Position);
    CHECK(position <= end);
    end = position + event.Int(TarnCache_WriteData_BytesToWrite) / 2;
    return TakeHalf(event);
  };
  program.SetLogLevel(4);
  CHECK(program.Flush("file") == "");
  program.SetLogLevel(0);
  program.on_transfer = nullptr;
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == Digits());
  program.Close("file");
}

// By the next version of the document, which begins between two pieces.
static void BreakUploadOff(Program& program, bool is_renamed) {
  const std::string name = is_renamed ? "renamed" : "document";
  program.Open("document", 0);
  program.Write("document", 0, Digits());
  program.on_log = [&program, name](const std::string& line) {
    if (line.starts_with("\tnot all data was written")) program.Resize(name, 0);
  };
  program.on_transfer = [](bool, Event& event) { return TakeHalf(event); };
  if (is_renamed) program.RenameAtTransfer("document", name);
  program.SetLogLevel(4);
  CHECK(program.Flush("document") == "");
  program.SetLogLevel(0);
  program.on_transfer = nullptr;
  if (is_renamed)
    CHECK(program.Do(TarnCache_Method_ChangeFileId, {Address(name), Address("document")}) == "");
}

// Of which one has arrived before the other is there.
static void SaveInParts(Program& program) {
  program.Write("document", 0, "new");
  CHECK(Await(program, [&] { return program.Stored("document") == "new"; }));
  program.Write("document", 3, "er");
}

TEST_CASE("a version that breaks the last one's upload off arrives without a flush, however it is saved") {
  constexpr int64_t kNoPolicy = 0;
  const auto save = [](Program& program) { program.Write("document", 0, "newer"); };
  const struct {
    const char* how;
    std::function<void(Program&)> save;
    int64_t writing = 0x2808;
    bool is_renamed = false;
  } cases[] = {
      {"at once", save},
      {"at once, to a backend that appends", save, 0x1802},
      {"under another name", save, 0x2808, true},
      {"by two programs, of which one empties it",
       [&](Program& program) {
         program.Close("document");
         program.Open("document", 0);
         save(program);
       }},
      {"in two parts, of which one has arrived", SaveInParts},
      {"twice, and the second time when the upload of the first one begins",
       [&](Program& program) {
         std::atomic<bool> is_cut{false};
         program.on_log = [&](const std::string& line) {
           if (line == "Writer task started") program.Resize("document", 0), is_cut = true;
         };
         program.SetLogLevel(4);
         program.Write("document", 0, "new");
         CHECK(Await(program, [&] { return is_cut.load(); }));
         program.SetLogLevel(0);
         save(program);
       }},
      {"again and again, without a rest",
       [&](Program& program) {
         CHECK(Await(program, [&] {
           program.Resize("document", 0);
           save(program);
           return program.Stored("document") == "newer";
         }));
       }},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.how));
    Settings settings = WithCapabilities(c.writing);
    settings.emplace_back(TarnCache_Property_FlushPolicy, kNoPolicy);
    Program program(settings);
    BreakUploadOff(program, c.is_renamed);
    c.save(program);
    CHECK(Await(program, [&] { return program.Stored("document") == "newer"; }));
    program.Close("document");
  }
}

TEST_CASE(
    "the rest of such a version also follows the part that a backend of whole files has taken for all of "
    "it") {
  constexpr int64_t kNoPolicy = 0, kPiece = 1;
  Settings settings = WithCapabilities(0x1201);
  settings.emplace_back(TarnCache_Property_FlushPolicy, kNoPolicy);
  settings.emplace_back(TarnCache_Property_WriteBlockSize, kPiece);
  Program program(settings);
  program.Open("document", 0);
  program.Write("document", 0, Digits());
  std::jthread cutting;
  program.on_transfer = [&](bool, Event&) {
    if (!cutting.joinable()) cutting = std::jthread([&] { program.Resize("document", 0); });
    return 0;
  };
  CHECK(program.Flush("document") == "");
  cutting.join();
  program.on_transfer = nullptr;
  SaveInParts(program);
  CHECK(Await(program, [&] { return program.Stored("document") == "newer"; }));
  program.Close("document");
}

TEST_CASE("nor does the rest of one wait that is saved just before the last one's upload begins") {
  constexpr int64_t kNoPolicy = 0, kBegins = 1, kLater = 30, kUnused = 0;
  Program program({{TarnCache_Property_FlushPolicy, kNoPolicy}});
  program.Open("document", 0);
  program.Write("document", 0, Digits());
  CHECK(program.Do(TarnCache_Method_FlushFile, {Address("document"), kBegins, kLater, kUnused}) == "");
  program.Resize("document", 0);
  SaveInParts(program);
  CHECK(Await(program, [&] { return program.Stored("document") == "newer"; }));
  program.Close("document");
}

TEST_CASE("nor does the rest of one whose first part is sent in the middle of its save") {
  constexpr int64_t kNoPolicy = 0, kBySize = 1, kAnHour = 3600;
  for (const bool is_new : {false, true}) {
    CAPTURE(is_new);
    Program program({{TarnCache_Property_FlushPolicy, is_new ? kBySize : kNoPolicy},
                     {TarnCache_Property_CloseFlushDelay, kAnHour}});
    program.Open("document", is_new ? 0 : kSize);
    if (!is_new) program.Resize("document", 0);
    program.Write("document", 0, "new");
    CHECK(program.Flush("document") == "");
    program.Write("document", 3, "er");
    program.Close("document");
    CHECK(Await(program, [&] { return program.Stored("document") == "newer"; }));
  }
}

TEST_CASE("a file that grows while it is sent goes on in the same series") {
  Program program(WithCapabilities(0x1802));
  program.Open("file", 0);
  program.Write("file", 0, Digits());
  program.on_transfer = [&](bool, Event& event) -> int64_t {
    if (event.Int64(TarnCache_WriteData_Position) == 0)
      program.Write("file", kSize, std::string(kPiece, 'x'));
    return 0;
  };
  CHECK(program.Flush("file") == "");
  CHECK(TakeWrites(program) == std::vector<std::string>{"write 0+65536 2010", "write 65536+65536 2001",
                                                        "write 131072+65536 2001", "write 196608+65536 2001",
                                                        "write 262144+3392 2040"});
  program.Close("file");
}

TEST_CASE("a file that grows while its piece waits for its turn ends at the backend where that ends") {
  constexpr int64_t kOneAtATime = 1, kBegin = 1;
  const struct {
    int64_t writing;
    bool has_grown_there;  // a piece must not cut off what others have added
    std::vector<int64_t> sizes;
  } cases[] = {{0x1201, false, {4, 8}}, {0x2808, false, {4, 8}}, {0x2808, true, {8}}};
  for (const auto& c : cases) {
    CAPTURE(c.writing);
    CAPTURE(c.has_grown_there);
    Settings settings = WithCapabilities(c.writing);
    settings.emplace_back(TarnCache_Property_SerializationMode, kOneAtATime);
    Program program(settings);
    for (const char* name : {"file", "other"}) program.Open(name, 0), program.Write(name, 0, "text");
    std::atomic<bool> is_taken{false};
    program.on_log = [&](const std::string& line) {
      is_taken = is_taken || line == "\tthe fragment removed";
    };
    std::vector<int64_t> sizes;
    program.on_transfer = [&](bool, Event& event) -> int64_t {
      if (std::string(event.Text(TarnCache_WriteData_FileId)) == "file")
        return sizes.push_back(event.Int(TarnCache_WriteData_FileSize)), 0;
      is_taken = false;
      CHECK(program.Do(TarnCache_Method_FlushFile, {Address("file"), kBegin, 0, 0}) == "");
      while (!is_taken) std::this_thread::yield();
      program.Resize("file", 8, c.has_grown_there);
      return 0;
    };
    program.SetLogLevel(4);
    CHECK(program.Flush("other") == "");
    CHECK(program.Flush("file") == "");
    program.SetLogLevel(0);
    CHECK(sizes == c.sizes);
    for (const char* name : {"file", "other"}) program.Close(name);
  }
}

TEST_CASE("a log that grows while its pieces are sent doesn't end in zeros at the backend") {
  Program program(WithCapabilities(0x2808));
  program.Store("file", "0123456789");
  program.Open("file", 10);
  program.Write("file", 0, "abc");
  program.Write("file", 7, "xyz");
  int calls = 0;
  program.on_transfer = [&](bool, Event&) -> int64_t {
    if (calls++ == 0) program.Write("file", 10, "more");
    CHECK(program.Stored("file").find('\0') == std::string::npos);
    return 0;
  };
  CHECK(program.Flush("file") == "");
  CHECK(calls == 3);
  CHECK(program.Stored("file") == "abc3456xyzmore");
  program.Close("file");
}

TEST_CASE("a file that gets another id while it is sent arrives under that") {
  for (const int64_t capabilities : {0x2808, 0x108, 0x1201}) {
    CAPTURE(capabilities);
    Program program(WithCapabilities(capabilities));
    program.Open("old", 0);
    const std::string text = Digits();
    program.Write("old", 0, text);
    int calls = 0;
    program.on_transfer = [&](bool reads, Event&) -> int64_t {
      if (!reads && ++calls == 2 - (capabilities == 0x108))
        CHECK(program.Do(TarnCache_Method_ChangeFileId, {Address("old"), Address("new")}) == "");
      return 0;
    };
    CHECK(program.Flush("old") == "");
    CHECK(program.Stored("new").size() == text.size());
    if (capabilities != 0x2808) CHECK(program.Stored("new") == text);
    CHECK(!program.HasChanges("new"));
    program.Close("new");
  }
}

TEST_CASE("a file that was cut and grew again has zeros there, also at the backend") {
  Program program(WithCapabilities(0x2808));
  program.Store("file", "0123456789");
  program.Open("file", 10);
  CHECK(program.ReadAll("file") == "0123456789");
  program.Resize("file", 4);
  program.Resize("file", 8);
  program.Write("file", 9, "x");
  const std::string text("0123\0\0\0\0\0x", 10);
  CHECK(program.ReadAll("file") == text);
  program.Close("file");
  program.Restart();
  program.Open("file");
  CHECK(program.ReadAll("file") == text);
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == text);
  program.Close("file");
}

TEST_CASE("zeros take no room in the cache, also when the backend has them") {
  constexpr int64_t kLength = 8 << 20;
  for (const char* config : {"StoreDataInFiles=False", "StoreDataInFiles=True"}) {
    CAPTURE(std::string(config));
    Program program({{TarnCache_Property_WritingCapabilities, 0x2808}}, config);
    program.Open("file", 0);
    program.Write("file", kLength, "end");
    CHECK(program.Flush("file") == "");
    CHECK(!program.HasChanges("file"));
    const std::string text = std::string(kLength, '\0') + "end";
    CHECK((program.Stored("file") == text));
    program.Close("file");
    program.Restart();
    program.Open("file");
    CHECK((program.ReadAll("file") == text));
    program.Write("file", kLength / 2, "middle");
    CHECK(program.Read("file", kLength / 2 - 1, 8) == std::string("\0middle\0", 8));
    program.Close("file");
    int64_t taken = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(program.Folder())) {
      struct stat status;
      if (stat(entry.path().c_str(), &status) == 0) taken += status.st_blocks * 512;
    }
    CHECK(taken < kLength / 4);
  }
}

TEST_CASE("what was touched is sent again, also after a new start") {
  Program program(WithCapabilities(0x2808));
  program.Store("file", "0123456789");
  program.Open("file", 10);
  CHECK(program.ReadAll("file") == "0123456789");
  constexpr int64_t kStart = 0, kNotYet = 0;
  CHECK(program.Do(TarnCache_Method_TouchFile, {Address("file"), Address(&kStart), 10, kNotYet}) == "");
  program.Close("file");
  program.Store("file", "");  // the backend has lost it
  program.Restart();
  program.Open("file");
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == "0123456789");
  program.Close("file");
}

TEST_CASE("a crash after a flush doesn't undo it at the backend") {
  Program program(WithCapabilities(0x2808));
  program.Store("file", "aaaa");
  program.Open("file", 4);
  CHECK(program.Read("file", 0, 4) == "aaaa");
  program.Close("file");
  program.Restart();
  program.Open("file");
  program.Write("file", 1, "bbbbb");
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == "abbbbb");
  program.Crash();
  program.Open("file");
  CHECK(program.Flush("file") == "");
  CHECK(program.ReadAll("file") == "abbbbb");
  CHECK(program.Stored("file") == "abbbbb");
  program.Close("file");
}

TEST_CASE("who waits for a flush doesn't wait out the delay of another one") {
  Program program(WithCapabilities(0x2808));
  program.Open("file", 0);
  program.Write("file", 0, "older");
  std::atomic<bool> is_begun{false}, is_over{false};
  program.on_log = [&](const std::string& line) {
    if (line == "Writer task finished") is_over = true;
    if (line != "Writer task added" || is_begun.exchange(true)) return;
    while (!is_over) std::this_thread::yield();  // before its call has looked
    program.Write("file", 0, "newer");
    constexpr int64_t kBegin = 1, kDelay = 30;
    CHECK(program.Do(TarnCache_Method_FlushFile, {Address("file"), kBegin, kDelay, 0}) == "");
  };
  program.SetLogLevel(4);
  CHECK(program.Flush("file") == "");
  program.SetLogLevel(0);
  CHECK(program.Stored("file") == "newer");
  program.Close("file");
}

TEST_CASE("what is cut off while the rest of its file is fetched for the upload leaves nothing to send") {
  for (const int64_t capabilities : {0x1201, 0x1101}) {
    CAPTURE(capabilities);
    Program program({{TarnCache_Property_ReadingCapabilities, 0x208},
                     {TarnCache_Property_WritingCapabilities, capabilities}});
    program.Store("file", "older text");
    program.Open("file", 10);
    program.Write("file", 9, "!");
    bool is_first = true;
    program.on_transfer = [&](bool reads, Event&) -> int64_t {
      if (!reads || !std::exchange(is_first, false)) return 0;
      program.Resize("file", 5);
      CHECK_FALSE(program.HasChanges("file"));
      return 0;
    };
    CHECK(program.Flush("file") == "");
    for (const std::string& call : program.TakeCalls()) CHECK(call.starts_with("read"));
    program.Close("file");
  }
}
