/*
 * Keeps the table of storages and answers the control codes that create, delete, count, find and
 * open them. A storage's index is its slot in the table and stays the same while it exists; its
 * place is only its position among the slots in use. Bus objects hold no state, so handles to the
 * bus all work on the same table. The mutex isn't recursive: FindStorage and AllStorages lock it
 * themselves and must not be called with it held.
 */
#include "platform/driver/bus/bus.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "platform/driver/bus/device_names.h"
#include "platform/driver/bus/links.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"
#include "platform/setup/services.h"
#include "platform/system/registry.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t {
    kCreateStorage = 0x2A2004,
    kDeleteStorage = 0x2A2008,
    kCountStorages = 0x2A200C,
    kStorageAtPlace = 0x2A2010,
    kOpenStorage = 0x2A2014,
    kOpenByName = 0x2A2018,
  };
};

// Byte offsets in the input. The data starts at kData and the name follows it directly, so the
// name's offset depends on kDataBytes.
struct CreationRecord {
  enum : uint32_t {
    kType = 0,
    kCharacteristics = 4,
    kMoreCharacteristics = 6,
    kSectorSize = 8,
    kDataBytes = 12,
    kNameBytes = 14,
    kGuid = 16,
    kData = 32,
  };
};

// Two layouts that share offset 8: opening by index reads four bytes there, opening by name a
// two-byte length with the characters behind it.
struct OpenRecord {
  enum : uint32_t { kIndex = 8, kSize = 12, kNameBytes = 8, kName = 10 };
};

constexpr size_t kMostStorages = 255;
std::mutex mutex;  // guards storages
std::array<std::shared_ptr<Storage>, kMostStorages> storages;

class Bus : public DriverDevice {
 public:
  int Control(ControlCall& call) override {
    switch (call.code) {
      case Code::kCreateStorage:
        return Create(call);
      case Code::kDeleteStorage:
        return Delete(call);
      case Code::kCountStorages:
        return call.Answer(static_cast<uint32_t>(AllStorages().size()));
      case Code::kStorageAtPlace:
        return AnswerStorageAt(call);
      case Code::kOpenStorage:
        return Open(call);
      case Code::kOpenByName:
        return OpenByName(call);
    }
    return SystemError::kInvalidFunction;
  }

 private:
  static int Create(ControlCall& call) {
    if (call.input.size() < CreationRecord::kData) return SystemError::kInvalidParameter;
    StorageProperties properties = {
        .device_type = call.Input<uint32_t>(CreationRecord::kType),
        .characteristics = call.Input<uint16_t>(CreationRecord::kCharacteristics),
        .more_characteristics = call.Input<uint16_t>(CreationRecord::kMoreCharacteristics),
        .sector_size = call.Input<uint32_t>(CreationRecord::kSectorSize),
        .guid = call.Input<Guid>(CreationRecord::kGuid),
        .data = {},
        .name = {},
    };
    size_t data_bytes = call.Input<uint16_t>(CreationRecord::kDataBytes);
    size_t name_bytes = call.Input<uint16_t>(CreationRecord::kNameBytes);
    // The size must match exactly: 4 bytes of data and a name of 5 characters need 32 + 4 + 10 =
    // 46 bytes. Both lengths come from 16-bit fields, so the sum can't overflow.
    if (name_bytes % 2 != 0 || call.input.size() != CreationRecord::kData + data_bytes + name_bytes)
      return SystemError::kInvalidParameter;
    const uint8_t* data = call.input.data() + CreationRecord::kData;
    properties.data.assign(data, data + data_bytes);
    properties.name.resize(name_bytes / 2);
    std::memcpy(properties.name.data(), data + data_bytes, name_bytes);

    std::lock_guard lock(mutex);
    // The lowest free slot is taken, so the index of a deleted storage is given out again.
    for (uint32_t index = 0; index < kMostStorages; ++index) {
      if (storages[index]) continue;
      // Answered before the slot is filled: if the index can't be delivered, no storage is left
      // behind that the caller doesn't know of.
      if (int error = call.Answer(index)) return error;
      storages[index] = std::make_shared<Storage>(index, std::move(properties));
      CountStorages(1);
      return 0;
    }
    return SystemError::kNoSystemResources;
  }

  static int Delete(const ControlCall& call) {
    if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidParameter;
    auto index = call.Input<uint32_t>();
    std::shared_ptr<Storage> storage;
    {
      std::lock_guard lock(mutex);
      if (index >= kMostStorages || !storages[index]) return SystemError::kNoSuchDevice;
      // Moving the pointer out frees the slot. The count changes under the same lock, so that it
      // keeps step with the table.
      storage = std::move(storages[index]);
      CountStorages(-1);
    }
    // A storage may have vanished by another way while it still had its slot. The slot is freed
    // all the same, but the caller hears that there was no such device.
    bool was_there = !storage->HasVanished();
    // Called without the mutex, so that what runs here may look up storages.
    storage->Vanish();
    return was_there ? 0 : SystemError::kNoSuchDevice;
  }

  // Turns a place, counted from 0, into an index, so that callers can walk the storages without
  // knowing the gaps: with slots 0, 2 and 5 in use, place 1 answers 2 and place 3 gives
  // kPastTheLast.
  static int AnswerStorageAt(ControlCall& call) {
    if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidParameter;
    std::vector<std::shared_ptr<Storage>> all = AllStorages();
    auto place = call.Input<uint32_t>();
    return place < all.size() ? call.Answer(all[place]->index()) : SystemError::kPastTheLast;
  }

  static int Open(ControlCall& call) {
    if (call.input.size() < OpenRecord::kSize) return SystemError::kInvalidParameter;
    std::shared_ptr<Storage> storage = FindStorage(call.Input<uint32_t>(OpenRecord::kIndex));
    return storage ? call.Answer(AddDevice(storage->Open())) : SystemError::kFileNotFound;
  }

  static int OpenByName(ControlCall& call) {
    if (call.input.size() < OpenRecord::kName) return SystemError::kInvalidParameter;
    size_t name_bytes = call.Input<uint16_t>(OpenRecord::kNameBytes);
    // The first check on the size keeps this subtraction from wrapping. Bytes after the name are
    // allowed here, unlike in Create: 16 bytes of input have room for up to 3 characters.
    if (name_bytes % 2 != 0 || name_bytes > call.input.size() - OpenRecord::kName)
      return SystemError::kInvalidParameter;
    std::u16string name(name_bytes / 2, u'\0');
    std::memcpy(name.data(), call.input.data() + OpenRecord::kName, name_bytes);
    std::shared_ptr<Device> device;
    // Takes the same way as opening by path elsewhere, so the name may also lead to something
    // other than a storage.
    if (int error = OpenByPath(name, &device)) return error;
    return call.Answer(AddDevice(std::move(device)));
  }
};

}  // namespace

std::shared_ptr<Device> OpenBus() {
  return std::make_shared<Bus>();
}

std::u16string BusGuidText() {
  return IsBusRunning() ? std::u16string(kBusGuid) : std::u16string();
}

std::shared_ptr<Storage> FindStorage(uint32_t index) {
  std::lock_guard lock(mutex);
  return index < kMostStorages ? storages[index] : nullptr;
}

// A copy in the order of the slots. Its pointers keep the storages alive, even those that are
// deleted while the caller goes through them.
std::vector<std::shared_ptr<Storage>> AllStorages() {
  std::lock_guard lock(mutex);
  std::vector<std::shared_ptr<Storage>> all;
  std::ranges::copy_if(storages, std::back_inserter(all),
                       [](const auto& storage) { return storage != nullptr; });
  return all;
}

}  // namespace tarn::platform::driver
