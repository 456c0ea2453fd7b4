// A disk in memory as an application's callbacks show it: for what can't be given a store.
#pragma once

#include "vault/crash_store.h"
#include "vault/io/callback_io.h"

namespace tarn::vault::test {

inline CrashDisk& DiskOf(void* context) {
  return *static_cast<CrashDisk*>(context);
}

inline VaultUserIoCallbacks Behind(CrashDisk* disk) {
  return {
      .context = disk,
      .create = [](void*, const char16_t*, int64_t* file, bool) { return *file = 1, 0; },
      .open = [](void*, const char16_t*, int64_t* file, uint8_t*) { return *file = 1, 0; },
      .close = [](void*, int64_t*) { return 0; },
      .flush = [](void*, int64_t) { return 0; },
      .get_size = [](void* context, int64_t, uint64_t* size) { return *size = DiskOf(context).Size(), 0; },
      .set_size = [](void* context, int64_t, uint64_t size) { return DiskOf(context).SetSize(size); },
      .read = [](void* context, int64_t, uint64_t offset, void* buffer,
                 uint32_t count) { return DiskOf(context).Read(offset, buffer, count); },
      .write = [](void* context, int64_t, uint64_t offset, const void* buffer,
                  uint32_t count) { return DiskOf(context).Write(offset, buffer, count); }};
}

}  // namespace tarn::vault::test
