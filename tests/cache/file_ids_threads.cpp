// Ids that are used again at once, and exchanged.
#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include "cache/program.h"

using namespace tarn::test;

TEST_CASE("who hears that a file isn't there can give its id to another one") {
  Program program(InMode(TarnCache_Mode_WriteBack));
  for (int round = 0; round < 300; ++round) {
    program.Open("new", 1);
    program.Close("new");
    program.Open("id", 1);
    program.Close("id");
    std::atomic<int> ready{0};
    std::atomic<bool> is_taken{false};
    Failure failure;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        ++ready;
        while (ready < 4) std::this_thread::yield();
        const bool has_deleted = program.Do(TarnCache_Method_DeleteFile, {Address("id")}) == "";
        if (!has_deleted && !is_taken.exchange(true))
          failure = program.Do(TarnCache_Method_ChangeFileId, {Address("new"), Address("id")});
      });
    for (std::thread& thread : threads) thread.join();
    REQUIRE(failure == "");
    (void)program.Do(TarnCache_Method_DeleteFile, {Address("id")});  // unless a slow one has done so
  }
}

TEST_CASE(
    "files that exchange their ids between two pieces of their downloads don't get each other's bytes") {
  constexpr int64_t kPiece = 4 << 20, kPieces = 6, kTransferred = 0x80;
  Program program(
      {{TarnCache_Property_ReadingCapabilities, 0x201}, {TarnCache_Property_ReadBlockSize, kPiece}});
  std::mutex mutex;  // guards the next two
  std::map<std::string, char> bytes{{"a", 'a'}, {"b", 'b'}}, downloads;
  std::atomic<int> delivered{0};
  program.on_transfer = [&](bool, Event& event) -> int64_t {
    const std::string id = event.Text(TarnCache_ReadData_FileId);
    const int count = event.Int(TarnCache_ReadData_BytesToRead);
    std::lock_guard lock(mutex);
    if ((event.Int(TarnCache_ReadData_Flags) & TarnCache_Flag_Next) == 0) downloads[id] = bytes[id];
    std::memset(event.Buffer(TarnCache_ReadData_Buffer), downloads[id], static_cast<size_t>(count));
    event.Set(TarnCache_ReadData_BytesRead, count);
    ++delivered;
    return kTransferred;
  };
  for (const char* id : {"a", "b"}) program.Open(id, kPieces * kPiece);
  for (int round = 0; round < 4; ++round) {
    delivered = 0;
    std::vector<std::thread> readers;
    for (const std::string id : {"a", "b"})
      readers.emplace_back([&, id] {
        const std::string text = program.ReadAll(id);
        CHECK((text.find_first_not_of(text[0]) == std::string::npos));
      });
    while (delivered < 4) std::this_thread::yield();
    {
      std::lock_guard lock(mutex);
      for (const auto& [from, to] :
           std::vector<std::pair<std::string, std::string>>{{"a", "other"}, {"b", "a"}, {"other", "b"}})
        CHECK(program.Do(TarnCache_Method_ChangeFileId, {Address(from), Address(to)}) == "");
      std::swap(bytes["a"], bytes["b"]);
    }
    for (std::thread& reader : readers) reader.join();
    for (const std::string id : {"a", "b"})
      CHECK(program.Do(TarnCache_Method_PurgeFile, {Address(id)}) == "");
  }
  for (const char* id : {"a", "b"}) program.Close(id);
}
