#include "tarnapi/mcache.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "drvsuplib/misc/log.h"
#include "platform/devices.h"
#include "platform/errors.h"
#include "platform/memory.h"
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
  std::thread thread_;
};

std::unique_ptr<MemoryService> MemoryService::Start(int64_t size) {
  if (size < 0) {
    platform::SetLastError(SystemError::kInvalidParameter);
    return nullptr;
  }
  size_t region_size = (static_cast<size_t>(size) + kGranularity - 1) / kGranularity * kGranularity;
  for (; region_size >= kGranularity; region_size = region_size / 2 / kGranularity * kGranularity) {
    auto region = std::make_unique<platform::ReservedMemory>(region_size);
    if (region->is_valid()) return std::make_unique<MemoryService>(std::move(region));
  }
  platform::SetLastError(SystemError::kNotEnoughMemory);
  return nullptr;
}

MemoryService::MemoryService(std::unique_ptr<platform::ReservedMemory> region)
    : region_(std::move(region)), used_(region_->size() / page_size_) {
  thread_ = std::thread([this] { Run(); });
}

MemoryService::~MemoryService() {
  stop_.Set();
  thread_.join();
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
int users = 0;
std::unique_ptr<MemoryService>& Service() {
  static auto& service = *new std::unique_ptr<MemoryService>;  // a thread runs in it to the process's end
  return service;
}

}  // namespace

bool TarnEnableUserModeFileCache(uint32_t storage, int64_t size) {
  constexpr int64_t kUsualSize = 314572800;
  std::lock_guard lock(mutex);
  if (users == 0) Service() = MemoryService::Start(size ? size : kUsualSize);
  if (Service() == nullptr) {
    DsLogCallFailure("TarnMemoryServiceAcquire");
    return false;
  }
  ServiceRecord record = Service()->Record();
  if (StorLibSend(storage, TarnControl::kFileCacheMode3, uint64_t{reinterpret_cast<uintptr_t>(&record)})) {
    ++users;
    return true;
  }
  int error = platform::GetLastError();
  if (users == 0) Service().reset();
  platform::SetLastError(error);
  return false;
}

void TarnMemoryServiceRelease() {
  std::lock_guard lock(mutex);
  if (users > 0 && --users == 0) Service().reset();
}

}  // namespace tarn
