#include "platform/driver/bus/volume_client.h"

#include <thread>

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/links.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

template <typename Result>
Result WaitFor(Task<Result> work) {
  auto call = std::make_shared<BlockingCall<Result>>();
  Start(std::move(work), call);
  return call->Wait();
}

template <typename Value>
int WaitFor(Task<Outcome<Value>> work, Value* value) {
  Outcome<Value> result = WaitFor(std::move(work));
  if (result.error == 0 || result.error == SystemError::kMoreData) *value = std::move(result.value);
  return result.error;
}

}  // namespace

int VolumeFile::Close() {
  HandlePtr handle = std::exchange(handle_, nullptr);
  return handle ? WaitFor(driver::Close(std::move(handle))) : 0;
}

int VolumeFile::CloseEarly() {
  return WaitFor(driver::CloseEarly(handle_));
}

int VolumeFile::Read(uint64_t position, std::span<uint8_t> bytes, uint32_t* read) {
  Buffer data;
  int error = WaitFor(driver::Read(handle_, position, static_cast<uint32_t>(bytes.size())), &data);
  *read = error ? 0 : static_cast<uint32_t>(data.size());
  if (*read > 0) std::memcpy(bytes.data(), data.data(), *read);
  return error;
}

int VolumeFile::Write(uint64_t position, std::span<const uint8_t> bytes, uint32_t* written) {
  *written = 0;
  return WaitFor(driver::Write(handle_, position, Buffer(bytes)), written);
}

int VolumeFile::SetSize(uint64_t size) {
  return WaitFor(driver::SetSize(handle_, size));
}

int VolumeFile::SetAttributes(Times times, uint32_t attributes) {
  return WaitFor(driver::SetAttributes(handle_, times, attributes));
}

int VolumeFile::SetValidLength(uint64_t length) {
  return WaitFor(driver::SetValidLength(handle_, length));
}

int VolumeFile::Flush() {
  return WaitFor(driver::Flush(handle_));
}

int VolumeFile::List(std::u16string mask, DirectoryEntries* entries) {
  return WaitFor(driver::List(handle_, std::move(mask)), entries);
}

int VolumeFile::Rename(std::u16string path, bool replace) {
  return WaitFor(driver::Rename(handle_, std::move(path), replace));
}

int VolumeFile::Delete() {
  return WaitFor(driver::Delete(handle_));
}

int VolumeFile::CreateLink(std::u16string path) {
  return WaitFor(driver::CreateLink(handle_, std::move(path)));
}

int VolumeFile::Lock(LockRequest lock) {
  for (;;) {
    int error = WaitFor(driver::Lock(handle_, lock));
    if (error != SystemError::kLockViolation || lock.fail_at_once) return error;
    std::this_thread::sleep_for(std::chrono::milliseconds(handle_->volume->lock_retry_milliseconds));
  }
}

int VolumeFile::Unlock(ByteRange range, uint32_t key) {
  return WaitFor(driver::Unlock(handle_, range, key));
}

int VolumeFile::Ask(Query query, Answer* answer) {
  return WaitFor(driver::Ask(handle_, std::move(query)), answer);
}

int VolumeFile::ZeroRange(ByteRange range) {
  return WaitFor(driver::ZeroRange(handle_, range));
}

int VolumeClient::Connect(std::u16string_view link) {
  uint32_t storage;
  std::u16string_view rest;
  return FindLink(link, &storage, &rest) ? Connect(storage) : int{SystemError::kFileNotFound};
}

int VolumeClient::Connect(uint32_t storage) {
  std::shared_ptr<Storage> found = FindStorage(storage);
  VolumePtr volume = found ? found->volume() : nullptr;
  if (volume == nullptr || !volume->is_mounted) return SystemError::kNotReady;
  volume_ = std::move(volume);
  return 0;
}

int VolumeClient::Open(OpenParameters parameters, VolumeFile* file) {
  HandlePtr handle;
  int error = WaitFor(driver::Open(volume_, std::move(parameters)), &handle);
  if (error == 0) handle->is_kept = true;
  if (error == 0) *file = VolumeFile(std::move(handle));
  return error;
}

int VolumeClient::GetInformation(std::u16string path, NamedInformation* information) {
  return WaitFor(driver::GetInformation(volume_, std::move(path)), information);
}

int VolumeClient::GetSize(ByteCount* size) {
  return WaitFor(GetVolumeSize(volume_), size);
}

int VolumeClient::SetLabel(std::u16string label) {
  return WaitFor(SetVolumeLabel(volume_, std::move(label)));
}

int VolumeClient::GetNameById(uint64_t id, std::u16string* path) {
  return WaitFor(driver::GetNameById(volume_, id), path);
}

int VolumeClient::Flush() {
  return WaitFor(FlushVolume(volume_));
}

int VolumeClient::Ask(Query query, std::u16string device, Answer* answer) {
  return WaitFor(AskVolume(volume_, std::move(query), std::move(device)), answer);
}

}  // namespace tarn::platform::driver
