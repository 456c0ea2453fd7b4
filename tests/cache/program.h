// A program with an open cache, through the public interface. The backend is in its memory, and time stands still unless the
// test moves it. The folder goes with it; `Restart` only ends the cache.
#pragma once

#include <doctest/doctest.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "cache_demo/cache.h"
#include "memory_drive/event.h"
#include "platform/clock/times.h"
#include "platform/files/temp_folder.h"
#include "vault/storage/vault_storage.h"

namespace tarn::test {

using Settings = std::vector<std::pair<int32_t, int64_t>>;  // properties

// Each changed byte can be sent alone, which some modes want.
inline Settings InMode(int64_t mode) {
  return {{TarnCache_Property_CacheMode, mode},
          {TarnCache_Property_ReadingCapabilities, 0x808},
          {TarnCache_Property_WritingCapabilities, 0x2808}};
}

class Program {
 public:
  explicit Program(Settings settings = {}, std::string config = "LogLevel")
      : settings_(std::move(settings)), config_(std::move(config)) {
    Start();
  }
  ~Program() {
    if (cache_ != nullptr) CHECK(cache_->Close() == "");
  }

  void Restart() {
    CHECK(cache_->Close() == "");
    cache_.reset();
    Start();
  }
  void Restart(Settings settings) {
    settings_ = std::move(settings);
    Restart();
  }
  // As if the program were killed: the next one finds the cache and the backend as they are now, or were at the snapshot.
  void Crash() {
    if (snapshot_ == nullptr) TakeSnapshot();
    (void)cache_->Close();  // what it does has never happened
    cache_.reset();
    const std::filesystem::path folder = temp_.Host();
    for (const auto& entry : std::filesystem::directory_iterator(folder))
      std::filesystem::remove_all(entry.path());
    std::filesystem::copy(snapshot_->folder.Host(), folder, std::filesystem::copy_options::recursive);
    files_ = snapshot_->files;
    snapshot_.reset();
    Start();
  }
  void TakeSnapshot() {  // also in an event
    auto snapshot = std::make_unique<Snapshot>();
    std::filesystem::copy(temp_.Host(), snapshot->folder.Host(), std::filesystem::copy_options::recursive);
    std::lock_guard lock(mutex_);
    snapshot->files = files_;
    snapshot_ = std::move(snapshot);
  }
  std::string Folder() const { return temp_.Host(); }
  // Restarts, but for what happens to the container in between, and a repair after that.
  Failure Repair(const std::function<void(const std::string& path)>& damage) {
    CHECK(cache_->Close() == "");
    damage(temp_.Host("box"));
    return Repair();
  }
  // The same, with a repair only when the cache can't be opened without one.
  void Reopen(const std::function<void(const std::string& path)>& damage) {
    CHECK(cache_->Close() == "");
    damage(temp_.Host("box"));
    if (cache_->Open(temp_.Host(), "box") != "") CHECK(Repair() == "");
  }
  Cache& cache() { return *cache_; }
  vault::VaultStorage& Vault() {
    int64_t answer = 0;
    REQUIRE(Do(TarnCache_Method_Config, {Address("GetVaultObject")}, &answer) == "");
    const auto* text = reinterpret_cast<const char*>(static_cast<intptr_t>(answer));
    return *reinterpret_cast<vault::VaultStorage*>(std::strtoull(text, nullptr, 10));
  }
  platform::ManualClock& clock() { return clock_; }

  // Calls on one file. Each has to succeed.
  void Open(const std::string& name, int64_t size = -1) {
    constexpr int64_t kNoPrefetch = 0;
    CHECK(Do(TarnCache_Method_OpenFile, {Address(name), Address(&size), Address(&kNoPrefetch), 0}) == "");
  }
  Failure OpenLocal(const std::string& name, int64_t size) {
    constexpr int64_t kIsLocal = 1, kNothing = 0;
    return Do(TarnCache_Method_OpenFileEx,
              {Address(name), Address(&size), kIsLocal, 0, 0, Address(&kNothing), 0});
  }
  void Close(const std::string& name) { CHECK(Do(TarnCache_Method_CloseFile, {Address(name)}) == ""); }
  void Write(const std::string& name, int64_t position, const std::string& text) {
    CHECK(cache_->WriteFile(name, position, text.data(), static_cast<int32_t>(text.size())) == "");
  }
  std::string Read(const std::string& name, int64_t position, int64_t count) {
    std::string text(static_cast<size_t>(count), '?');
    CHECK(cache_->ReadFile(name, position, text.data(), static_cast<int32_t>(count)) == "");
    return text;
  }
  std::string ReadAll(const std::string& name) {
    int64_t size = 0;
    CHECK(cache_->GetSize(name, &size) == "");
    return size == 0 ? "" : Read(name, 0, size);
  }
  void Resize(const std::string& name, int64_t size, bool keeps_tail = false) {
    CHECK(Do(TarnCache_Method_SetFileSize, {Address(name), Address(&size), keeps_tail}) == "");
  }
  Failure Flush(const std::string& name) {
    constexpr int64_t kWait = 0, kAtOnce = 0, kUnused = 0;
    return Do(TarnCache_Method_FlushFile, {Address(name), kWait, kAtOnce, kUnused});
  }
  // While the next bytes are on their way. Replaces on_transfer.
  void RenameAtTransfer(const std::string& name, const std::string& new_name) {
    on_transfer = [this, name, new_name, is_first = true](bool, Event&) mutable -> int64_t {
      if (std::exchange(is_first, false))
        CHECK(Do(TarnCache_Method_ChangeFileId, {Address(name), Address(new_name)}) == "");
      return 0;
    };
  }
  void SetLogLevel(int level) {
    CHECK(Do(TarnCache_Method_Config, {Address("LogLevel=" + std::to_string(level))}) == "");
  }
  bool HasChanges(const std::string& name) {
    constexpr int64_t kHasChanges = 1;
    int64_t answer = 0;
    CHECK(Do(TarnCache_Method_GetFileStatus, {Address(name), kHasChanges}, &answer) == "");
    return answer != 0;
  }
  Failure Do(int32_t method, std::vector<int64_t> parameters, int64_t* answer = nullptr) {
    return cache_->Do(method, std::move(parameters), answer);
  }

  // The backend's files, and what was asked of it: "read 0+100 1100", with the flags in hexadecimal.
  std::string Stored(const std::string& name) {
    std::lock_guard lock(mutex_);
    return files_[name];
  }
  void Store(const std::string& name, const std::string& text) {
    std::lock_guard lock(mutex_);
    files_[name] = text;
  }
  std::vector<std::string> TakeCalls() {
    std::lock_guard lock(mutex_);
    return std::exchange(calls_, {});
  }

  // Runs first in each of the two events. Anything but 0 is the answer instead of a transfer; fewer bytes to read or write
  // make a short one.
  std::function<int64_t(bool reads, Event& event)> on_transfer;
  std::function<int32_t(bool reads)> on_error;  // the same for the handler's own failure
  std::function<void(const std::string& name)> before_purge;
  std::function<void(const std::string& line)> on_log;  // on many threads; only inside of SetLogLevel
  std::atomic<int32_t> flush_postponed{0};              // seconds, the next time that it is asked
  std::atomic<int32_t> purge_postponed{0};              // the same
  std::atomic<int> flushes_asked{0};

 private:
  Failure Repair() {
    constexpr int64_t kNoFlags = 0;
    const Failure failure = Do(TarnCache_Method_CheckAndRepair, {Address(""), kNoFlags});
    cache_.reset();
    Start();
    return failure;
  }

  void Start() {
    cache_ = std::make_unique<Cache>(&OnEvent, Address(this));
    for (const auto& [property, value] : settings_) REQUIRE(cache_->Set(property, value) == "");
    REQUIRE(Do(TarnCache_Method_Config, {Address(config_)}) == "");
    REQUIRE(cache_->Open(temp_.Host(), "box") == "");
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* program = reinterpret_cast<Program*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    const bool reads = event_id == TarnCache_Event_ReadData;
    if ((reads || event_id == TarnCache_Event_WriteData) && program->on_error != nullptr)
      if (const int32_t error = program->on_error(reads)) return error;
    if (reads) program->Transfer(true, event);
    if (event_id == TarnCache_Event_WriteData) program->Transfer(false, event);
    if (event_id == TarnCache_Event_BeforeFlush) {
      event.Set(TarnCache_BeforeFlush_Postpone, program->flush_postponed.exchange(0));
      ++program->flushes_asked;
    }
    if (event_id == TarnCache_Event_Log && program->on_log != nullptr)
      program->on_log(event.Text(TarnCache_Log_Message));
    if (event_id == TarnCache_Event_BeforePurge) {
      if (program->before_purge != nullptr) program->before_purge(event.Text(TarnCache_BeforePurge_FileId));
      event.Set(TarnCache_BeforePurge_Postpone, program->purge_postponed.exchange(0));
    }
    return 0;
  }

  void Transfer(bool reads, Event& event) {
    const auto position = static_cast<size_t>(event.Int64(TarnCache_ReadData_Position));
    auto count = static_cast<size_t>(event.Int(TarnCache_ReadData_BytesToRead));
    char line[80];
    std::snprintf(line, sizeof line, "%s %zu+%zu %x", reads ? "read" : "write", position, count,
                  static_cast<unsigned>(event.Int(TarnCache_ReadData_Flags)));
    {
      std::lock_guard lock(mutex_);
      calls_.emplace_back(line);
    }
    if (on_transfer != nullptr)
      if (const int64_t answer = on_transfer(reads, event)) return event.Answer(static_cast<int>(answer));
    count = static_cast<size_t>(event.Int(TarnCache_ReadData_BytesToRead));

    std::lock_guard lock(mutex_);
    std::string& file = files_[event.Text(TarnCache_ReadData_FileId)];
    size_t done = count;
    if (reads) {
      done = file.copy(event.Buffer(TarnCache_ReadData_Buffer), count, std::min(position, file.size()));
    } else if (count > 0) {
      file.resize(std::max(file.size(), position + count));
      file.replace(position, count, event.Buffer(TarnCache_WriteData_Buffer), count);
      file.resize(static_cast<size_t>(event.Int(TarnCache_WriteData_FileSize)));
    }
    event.Set(TarnCache_ReadData_BytesRead, static_cast<int64_t>(done));
  }

  struct Snapshot {
    platform::TempFolder folder;
    std::map<std::string, std::string> files;
  };

  Settings settings_;
  std::string config_;
  platform::ManualClock clock_;
  platform::TempFolder temp_;
  std::mutex mutex_;  // guards the next two
  std::map<std::string, std::string> files_;
  std::vector<std::string> calls_;
  std::unique_ptr<Snapshot> snapshot_;
  std::unique_ptr<Cache> cache_;
};

// Lets time pass until something has come of it.
template <typename Condition>
bool Await(Program& program, const Condition& condition, uint64_t milliseconds = 100) {
  for (int i = 0; i < 3000 && !condition(); ++i) {
    program.clock().Advance(milliseconds);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return condition();
}

}  // namespace tarn::test
