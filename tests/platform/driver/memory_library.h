// Stands in for the library: threads that fetch a storage's requests and answer them from files in memory. It checks
// what the library relies on: requests that must run alone do, and no record is used after its end.
#pragma once

#include <doctest/doctest.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "platform/driver/bus/volume_client.h"
#include "platform/driver/channel/request.h"
#include "platform/driver/test_storage.h"

namespace tarn::platform::driver {

struct MemoryFile {
  std::vector<uint8_t> data;
  uint32_t attributes = 0x80;
  std::mutex mutex;  // guards data
};

struct HandleRecord {
  size_t next = 0;  // in a listing
  std::vector<uint8_t> entries;
};

class MemoryLibrary {
 public:
  struct Settings {
    int threads = 2;
    uint32_t time_limit = 0;
    uint32_t features = 0x21;  // named streams, flush
    uint32_t more_features = 0;
    std::function<int(RequestType, Record&)> before = {};
  };

  MemoryLibrary() : MemoryLibrary(Settings()) {}
  explicit MemoryLibrary(Settings settings) : before(std::move(settings.before)) {
    files_[u"\\"] = MakeFile(0x10);
    Bytes media;
    media.Add(settings.time_limit).Add(uint16_t{520}).Add(uint16_t{65534}).Add(0u);
    media.Add(settings.features).Add(settings.more_features).Zeros(24);
    Bytes answer;
    answer.resize(16);
    REQUIRE(storage.device.Send(0x242004, media, &answer) == 0);
    std::memcpy(&pool, answer.data(), 8);
    std::memcpy(&medium.handle, answer.data() + 8, 8);
    for (int i = 0; i < settings.threads; ++i) AddWorker();
    int error;  // a busy machine misses a short limit
    while ((error = medium.Send(0x242008, {})) == SystemError::kTimeout) continue;
    REQUIRE(error == 0);
    REQUIRE(client.Connect(storage.id) == 0);
  }
  ~MemoryLibrary() { Stop(); }

  void AddWorker() {
    Opened registration{pool};
    auto worker = registration.Ask<DeviceHandle>(0x222000, Bytes().Add(1u));
    registration.handle = kNoDevice;
    threads_.emplace_back([this, worker] { Serve(worker); });
  }

  void RemoveMedium() { storage.device.Send(0x24200C, {}); }
  void Stop() {
    RemoveMedium();
    CloseDevice(pool);
    for (std::thread& thread : threads_) thread.join();
    threads_.clear();
    for (auto& [path, file] : records_) delete file;  // the library closes what is left by itself
    records_.clear();
  }

  // Runs ahead of the own answer; -1 lets that happen.
  std::function<int(RequestType, Record&)> before;

  TestStorage storage;
  DeviceHandle pool = kNoDevice;
  Opened medium{kNoDevice};
  VolumeClient client;
  std::atomic<int> served{0}, open_records{0}, faults{0};

 private:
  struct FileRecord {
    std::u16string path;
    std::shared_ptr<MemoryFile> file;
    std::atomic<int> handles{0}, together{0};
    std::atomic<bool> alone{false};
    std::map<HandleRecord*, std::unique_ptr<HandleRecord>> open;  // used by who is alone
  };

  static std::shared_ptr<MemoryFile> MakeFile(uint32_t attributes) {
    auto file = std::make_shared<MemoryFile>();
    file->attributes = attributes;
    return file;
  }

  void Serve(DeviceHandle worker) {
    struct {
      int status = 0;
      uint32_t reserved = 0;
      Record record;
    } block;
    static_assert(sizeof block == 160);
    while (DeviceIoControl(worker, 0x222007, &block, sizeof block)) {
      ++served;
      auto type = block.record.Get<RequestType>(Field::kType);
      int status = before ? before(type, block.record) : -1;
      block.status = status >= 0 ? status : Answer(type, block.record);
    }
    CHECK(GetLastError() == SystemError::kOperationAborted);
    CloseDevice(worker);
  }

  static std::u16string NameIn(const Record& record) {
    return reinterpret_cast<const char16_t*>(record.GetPointer(Field::kBuffer));
  }

  std::shared_ptr<MemoryFile> Find(const std::u16string& path) {
    std::lock_guard lock(mutex_);
    auto found = files_.find(path);
    return found == files_.end() ? nullptr : found->second;
  }

  // Counts who is at a file; a request that must run alone and doesn't is a fault.
  struct Guard {
    Guard(MemoryLibrary& library, FileRecord* its_file, bool is_alone) : file(its_file), alone(is_alone) {
      if (file == nullptr) return;
      bool clash = alone ? file->alone.exchange(true) || file->together > 0 : file->alone.load();
      if (!alone) ++file->together;
      if (clash) ++library.faults;
    }
    ~Guard() {
      if (file == nullptr) return;
      if (alone)
        file->alone = false;
      else
        --file->together;
    }
    FileRecord* file;
    bool alone;
  };

  int Answer(RequestType type, Record& record) {
    bool has_file = type != RequestType::kInfo && type != RequestType::kVolumeSize &&
                    type != RequestType::kVolumeLabel && type != RequestType::kDirectory;
    auto* file = has_file ? reinterpret_cast<FileRecord*>(record.Get<uint64_t>(Field::kFile)) : nullptr;
    auto* handle = reinterpret_cast<HandleRecord*>(record.Get<uint64_t>(
        type == RequestType::kDirectory ? uint32_t{Field::kFile} : uint32_t{Field::kHandle}));
    if (type == RequestType::kClose) {  // frees what the guard would look at
      return Close(file, handle, record);
    }
    bool extends = type == RequestType::kWrite && record.Get<uint8_t>(32) != 0;
    Guard guard(*this, file,
                extends || type <= RequestType::kCleanup || type == RequestType::kRename ||
                    type == RequestType::kSize);
    switch (type) {
      case RequestType::kCreate:
        return Create(file, record);
      case RequestType::kInfo:
        return Info(record);
      case RequestType::kRead:
        return Read(*file->file, record);
      case RequestType::kWrite:
        return Write(*file->file, record);
      case RequestType::kSize: {
        std::lock_guard lock(file->file->mutex);
        file->file->data.resize(record.Get<uint64_t>(24));
        return 0;
      }
      case RequestType::kRename:
        return Rename(*file, NameIn(record), record);
      case RequestType::kDirectory:
        return List(*handle, record);
      case RequestType::kVolumeSize:
        record.Set(8, uint64_t{1000});
        record.Set(16, uint64_t{500});
        return 0;
      case RequestType::kVolumeLabel:
        record.Set(Field::kBytes, 0u);
        return 0;
      default:
        return 0;
    }
  }

  int Create(FileRecord* file, Record& record) {
    std::u16string path = NameIn(record);
    auto disposition = record.Get<uint16_t>(26);
    {
      std::lock_guard lock(mutex_);
      if (!being_opened_.insert(path).second) ++faults;  // two opens of one path at once
    }
    std::this_thread::yield();
    std::unique_lock names(mutex_);
    being_opened_.erase(path);
    std::shared_ptr<MemoryFile> data = files_.contains(path) ? files_[path] : nullptr;
    if ((disposition == 2) != (data == nullptr)) return disposition == 2 ? 80 : 2;
    if (data == nullptr) {
      if (!files_.contains(std::u16string(FolderOf(path)))) return SystemError::kFileNotFound;
      files_[path] = data = MakeFile(record.Get<uint16_t>(28) | 0x80u);
    }
    if (file == nullptr) {
      file = new FileRecord;
      if (!records_.emplace(path, file).second) ++faults;  // one path, two records
      file->path = path;
      file->file = data;
      ++open_records;
    }
    names.unlock();
    if (disposition == 0 || disposition > 3) {
      std::lock_guard lock(data->mutex);
      data->data.clear();
    }
    ++file->handles;
    record.Set(Field::kFile, file);
    auto handle = std::make_unique<HandleRecord>();
    record.Set(Field::kHandle, handle.get());
    HandleRecord* key = handle.get();
    file->open[key] = std::move(handle);
    record.Set(24, uint64_t{0});
    record.Set(32, 0u);
    record.Set(108, 0u);
    return 0;
  }

  int Close(FileRecord* file, HandleRecord* handle, const Record& record) {
    if (file->alone || file->together > 0) ++faults;
    if (file->open.erase(handle) == 0) ++faults;
    if (--file->handles > 0) return 0;
    std::lock_guard lock(mutex_);
    if (record.Get<uint32_t>(32) != 0) files_.erase(file->path);
    records_.erase(file->path);
    --open_records;
    delete file;
    return 0;
  }

  int Info(Record& record) {
    std::shared_ptr<MemoryFile> file = Find(NameIn(record));
    if (file == nullptr) return SystemError::kFileNotFound;
    auto* information = reinterpret_cast<FileInformation*>(record.Get<uint64_t>(80));
    std::lock_guard lock(file->mutex);
    information->size = file->data.size();
    information->attributes = file->attributes;
    record.Set(92, uint16_t{0});
    return 0;
  }

  static int Read(MemoryFile& file, Record& record) {
    std::lock_guard lock(file.mutex);
    auto position = record.Get<uint64_t>(24);
    size_t count = position < file.data.size()
                       ? std::min<size_t>(record.Get<uint32_t>(32), file.data.size() - position)
                       : 0;
    if (count > 0)
      std::memcpy(reinterpret_cast<void*>(record.Get<uint64_t>(Field::kBuffer)), &file.data[position], count);
    record.Set(Field::kBytes, static_cast<uint32_t>(count));
    return 0;
  }

  static int Write(MemoryFile& file, Record& record) {
    std::lock_guard lock(file.mutex);
    auto position = record.Get<uint64_t>(24);
    auto count = record.Get<uint32_t>(Field::kBytes);
    bool extends = record.Get<uint8_t>(32) != 0;
    if (extends) file.data.resize(position + count);
    if (position + count > file.data.size()) return SystemError::kInternalError;
    if (count > 0) std::memcpy(&file.data[position], record.GetPointer(Field::kBuffer), count);
    record.Set(8, count);
    record.Set(12, uint32_t{extends});
    record.Set(20, 0u);
    return 0;
  }

  int Rename(FileRecord& file, const std::u16string& path, const Record& request) {
    std::lock_guard lock(mutex_);
    if (files_.contains(path)) return SystemError::kAlreadyExists;
    if (!files_.contains(std::u16string(FolderOf(path)))) return SystemError::kFileNotFound;
    const std::u16string old_path = file.path;
    std::map<std::u16string, std::shared_ptr<MemoryFile>> moved;
    for (auto& [name, data] : files_)
      if (IsAtOrBelow(name, old_path)) moved[path + name.substr(old_path.size())] = data;
    std::erase_if(files_, [&](auto& entry) { return IsAtOrBelow(entry.first, old_path); });
    files_.merge(moved);

    // The request names all that is open in a folder, and nobody is at it meanwhile.
    std::vector<FileRecord*> open = {&file};
    auto* const below = reinterpret_cast<FileRecord* const*>(request.GetPointer(Field::kMoreBuffer));
    open.insert(open.end(), below, below + request.Get<uint32_t>(Field::kMoreBytes) / sizeof *below);
    for (FileRecord* each : open) {
      if (each != &file && (each->alone || each->together > 0)) ++faults;
      auto record = records_.extract(each->path);
      record.key() = each->path = path + each->path.substr(old_path.size());
      if (!records_.insert(std::move(record)).inserted) ++faults;
    }
    for (auto& [name, record] : records_)
      if (IsAtOrBelow(name, old_path) && !IsAtOrBelow(path, old_path)) ++faults;
    return 0;
  }

  // One entry for each request: the last one ends the list.
  int List(HandleRecord& handle, Record& record) {
    if (record.Get<uint8_t>(24) & 1) handle.next = 0;
    std::lock_guard lock(mutex_);
    FileRecord* folder = nullptr;
    for (auto& [path, file] : records_)
      if (file->file->attributes & 0x10) folder = folder && folder->path.size() > path.size() ? folder : file;
    size_t index = 0;
    for (auto& [path, data] : files_) {
      if (path == folder->path || FolderOf(path) != folder->path || index++ < handle.next) continue;
      ++handle.next;
      std::u16string name(NameOf(path));
      handle.entries.assign(104 + name.size() * 2, 0);
      handle.entries[56] = static_cast<uint8_t>(data->attributes);
      handle.entries[60] = static_cast<uint8_t>(name.size() * 2);
      std::memcpy(&handle.entries[104], name.data(), name.size() * 2);
      record.SetBuffer(handle.entries.data(), handle.entries.size());
      return 0;
    }
    return handle.next == 0 ? SystemError::kFileNotFound : SystemError::kNoMoreFiles;
  }

  std::mutex mutex_;  // guards the maps
  std::map<std::u16string, std::shared_ptr<MemoryFile>> files_;
  std::map<std::u16string, FileRecord*> records_;
  std::set<std::u16string> being_opened_;
  std::vector<std::thread> threads_;
};

}  // namespace tarn::platform::driver
