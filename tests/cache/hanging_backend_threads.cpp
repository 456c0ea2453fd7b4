// One call of the backend that doesn't come back holds up nobody else.
#include <latch>
#include <thread>

#include "cache/program.h"

using namespace tarn::test;

namespace {

// Works on other files in every way that there is.
void UseOthers(Program& program, const std::string& name) {
  program.Store(name, "0123456789");
  program.Open(name, 10);
  CHECK(program.ReadAll(name) == "0123456789");
  program.Write(name, 3, "abc");
  CHECK(program.Flush(name) == "");
  CHECK(program.Stored(name) == "012abc6789");
  program.Write(name, 0, "x");
  program.Resize(name, 5);
  program.Close(name);
  program.Open(name);
  CHECK(program.ReadAll(name) == "x12ab");
  program.Close(name);
  CHECK(program.Do(TarnCache_Method_DeleteFile, {Address(name)}) == "");
}

}  // namespace

TEST_CASE("while one call of the backend hangs, other files go on") {
  for (const bool hangs_reading : {true, false}) {
    CAPTURE(hangs_reading);
    Program program;
    std::latch is_hanging(1), goes_on(1);
    program.on_transfer = [&](bool reads, Event& event) {
      if (reads == hangs_reading && std::string(event.Text(TarnCache_ReadData_FileId)) == "hanging") {
        if (!is_hanging.try_wait()) is_hanging.count_down();
        goes_on.wait();
      }
      return int64_t{0};
    };
    program.Store("hanging", "0123456789");
    program.Open("hanging", 10);
    std::thread caller([&] {
      if (hangs_reading) {
        CHECK(program.ReadAll("hanging") == "0123456789");
      } else {
        program.Write("hanging", 0, "0123456789");
        CHECK(program.Flush("hanging") == "");
      }
    });
    is_hanging.wait();
    UseOthers(program, "other");
    std::thread closer([&] { program.Close("hanging"); });
    for (int i = 0; i < 10; ++i) {
      program.clock().Advance(1000);  // the saving and the control task have their turns
      UseOthers(program, "another " + std::to_string(i));
    }
    goes_on.count_down();
    caller.join();
    closer.join();
  }
}

TEST_CASE("what is saved is sent by itself while many files are fetched, and another cache's backend hangs") {
  constexpr int kMany = 20;
  constexpr int64_t kBegin = 1, kAtOnce = 0, kUnused = 0, kAll = -1, kSize = 10;
  Program other, program;
  std::latch goes_on(1);
  other.on_transfer = [&](bool, Event&) { return goes_on.wait(), int64_t{0}; };
  program.on_transfer = [&](bool reads, Event&) { return reads ? goes_on.wait() : void(), int64_t{0}; };
  const auto save = [&](Program& where, const std::string& name) {
    where.Open(name, 0);
    where.Write(name, 0, "Dear reader");
    CHECK(where.Do(TarnCache_Method_FlushFile, {Address(name), kBegin, kAtOnce, kUnused}) == "");
  };
  for (int i = 0; i < kMany; ++i) {
    const std::string name = std::to_string(i);
    save(other, name);
    program.Store(name, "0123456789");
    CHECK(program.Do(TarnCache_Method_OpenFile, {Address(name), Address(&kSize), Address(&kAll), 0}) == "");
  }
  save(program, "letter");
  CHECK(Await(program, [&] { return program.Stored("letter") == "Dear reader"; }));
  goes_on.count_down();
}
