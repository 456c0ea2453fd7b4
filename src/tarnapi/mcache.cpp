#include "tarnapi/mcache.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/modules/devices.h"
#include "platform/system/memory.h"
#include "platform/threads/thread.h"
#include "storlib/bus.h"
#include "tarnapi/control.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr size_t kGranularity = 65536;

// What the driver gets to know. It writes a request into the page, sets the first event and waits for the second.
struct ServiceRecord {
  platform::DeviceHandle request_event;
  platform::DeviceHandle done_event;
  uint64_t thread;  // nobody needs it here
  uint64_t region_size;
  uint64_t request_page;
};

class MemoryService {
 public:
  // Null with the last error set.
  static std::unique_ptr<MemoryService> Start(int64_t size);
  explicit MemoryService(std::unique_ptr<platform::ReservedMemory> region);
  ~MemoryService();

  ServiceRecord Record() {
    return {request_handle_, done_handle_, 0, region_->size(), reinterpret_cast<uintptr_t>(&request_)};
  }

 private:
  struct Request {
    enum : uint32_t { kCommit = 1, kRelease = 2 };
    uint32_t operation;
    uint32_t size;
    uint64_t address;
  };

  static std::unique_ptr<platform::ReservedMemory> Reserve(uint64_t size);
  void Run();
  uint64_t Commit(size_t pages);
  void Release(uint64_t address, size_t pages);
  size_t FindFree(size_t pages, size_t from) const;

  const std::unique_ptr<platform::ReservedMemory> region_;
  const size_t page_size_ = platform::PageSize();
  std::vector<bool> used_;  // by page; the service's thread alone touches it
  size_t hint_ = 0;
  Request request_ = {};

  std::shared_ptr<platform::Event> wanted_ =
      std::make_shared<platform::Event>(platform::EventReset::kAutomatic);
  std::shared_ptr<platform::Event> done_ =
      std::make_shared<platform::Event>(platform::EventReset::kAutomatic);
  platform::Event stop_{platform::EventReset::kManual};
  const platform::DeviceHandle request_handle_ = platform::AddEventHandle(wanted_);
  const platform::DeviceHandle done_handle_ = platform::AddEventHandle(done_);
  std::unique_ptr<platform::Thread> thread_;
};

std::unique_ptr<MemoryService> MemoryService::Start(int64_t size) {
  if (size < 0) {
    platform::SetLastError(SystemError::kInvalidParameter);
    return nullptr;
  }
  std::unique_ptr<platform::ReservedMemory> region = Reserve(static_cast<uint64_t>(size));
  if (region == nullptr) {
    platform::SetLastError(SystemError::kNotEnoughMemory);
    return nullptr;
  }
  constexpr size_t kUsualStack = 0;
  auto service = std::make_unique<MemoryService>(std::move(region));
  service->thread_ = platform::Thread::Start(kUsualStack, [its = service.get()] { its->Run(); });
  return service->thread_ ? std::move(service) : nullptr;
}

// As much as the system gives, up to the wanted size; null for none.
std::unique_ptr<platform::ReservedMemory> MemoryService::Reserve(uint64_t size) {
  constexpr uint64_t kMostPages = 0xFFFFFFFF;
  auto reserve = [](uint64_t blocks) {
    return std::make_unique<platform::ReservedMemory>(blocks * kGranularity);
  };
  size = std::min(size, kMostPages * platform::PageSize());
  uint64_t refused = (size + kGranularity - 1) / kGranularity, given = 0;
  auto region = reserve(refused);
  if (region->is_valid()) return region;
  while (refused - given > 1) {
    const uint64_t blocks = given + (refused - given) / 2;
    region.reset();
    region = reserve(blocks);
    (region->is_valid() ? given : refused) = blocks;
  }
  if (!region->is_valid()) region = reserve(given);
  return region->is_valid() ? std::move(region) : nullptr;
}

MemoryService::MemoryService(std::unique_ptr<platform::ReservedMemory> region)
    : region_(std::move(region)), used_(region_->size() / page_size_) {}

MemoryService::~MemoryService() {
  stop_.Set();
  thread_.reset();
  platform::CloseDevice(request_handle_);
  platform::CloseDevice(done_handle_);
}

void MemoryService::Run() {
  platform::Event* events[] = {wanted_.get(), &stop_};
  while (platform::WaitForMultipleObjects(events, false, platform::kWaitForever) == 0) {
    const size_t pages = request_.size / page_size_;
    if (request_.operation == Request::kCommit)
      request_.address = Commit(pages);
    else if (request_.operation == Request::kRelease)
      Release(request_.address, pages);
    else
      continue;  // nobody waits for an answer
    done_->Set();
  }
}

size_t MemoryService::FindFree(size_t pages, size_t from) const {
  size_t run = 0;
  for (size_t i = from; i < used_.size(); ++i) {
    run = used_[i] ? 0 : run + 1;
    if (run == pages) return i + 1 - pages;
  }
  return used_.size();
}

uint64_t MemoryService::Commit(size_t pages) {
  if (pages == 0) return 0;
  size_t first = FindFree(pages, hint_);
  if (first == used_.size()) first = FindFree(pages, 0);
  if (first == used_.size() || !region_->Commit(first * page_size_, pages * page_size_)) return 0;
  std::fill_n(used_.begin() + first, pages, true);
  hint_ = first + pages;
  return reinterpret_cast<uintptr_t>(region_->base() + first * page_size_);
}

void MemoryService::Release(uint64_t address, size_t pages) {
  const uint64_t base = reinterpret_cast<uintptr_t>(region_->base());
  const size_t first = address < base ? used_.size() : (address - base) / page_size_;
  if (first >= used_.size() || pages > used_.size() - first) return;
  std::fill_n(used_.begin() + first, pages, false);
  region_->Decommit(first * page_size_, pages * page_size_);
}

std::mutex mutex;  // guards all below
struct Lent {
  std::set<uint32_t> storages;
  std::unique_ptr<MemoryService> service;  // while there are any
};
Lent& Memory() {
  static auto& memory = *new Lent;  // a thread runs in it to the process's end
  return memory;
}

}  // namespace

bool TarnEnableUserModeFileCache(uint32_t storage, int64_t size) {
  constexpr int64_t kUsualSize = 314572800;
  std::lock_guard lock(mutex);
  Lent& memory = Memory();
  if (memory.service == nullptr) memory.service = MemoryService::Start(size ? size : kUsualSize);
  if (memory.service == nullptr) {
    DsLogCallFailure("TarnMemoryServiceAcquire");
    return false;
  }
  ServiceRecord record = memory.service->Record();
  if (StorLibSend(storage, TarnControl::kFileCacheMode3, uint64_t{reinterpret_cast<uintptr_t>(&record)})) {
    memory.storages.insert(storage);
    return true;
  }
  int error = platform::GetLastError();
  if (memory.storages.empty()) memory.service.reset();
  platform::SetLastError(error);
  return false;
}

void TarnMemoryServiceRelease(uint32_t storage) {
  std::lock_guard lock(mutex);
  Lent& memory = Memory();
  if (memory.storages.erase(storage) > 0 && memory.storages.empty()) memory.service.reset();
}

}  // namespace tarn
