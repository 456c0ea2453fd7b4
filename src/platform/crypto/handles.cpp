/*
 * Maps handles to shared objects in one table for the process; the lock covers only the table, and
 * callers use what they found through a reference of their own.
 */
#include "platform/crypto/handles.h"

#include <mutex>
#include <unordered_map>

namespace tarn::platform {

namespace {

struct HandleTable {
  std::mutex mutex;  // guards what follows
  std::unordered_map<CryptoHandle, std::shared_ptr<CryptoObject>> objects;
  CryptoHandle last = 0;
};

// Never destroyed: other threads may still close handles while the process ends.
HandleTable& Table() {
  static auto* table = new HandleTable;
  return *table;
}

}  // namespace

CryptoHandle AddCryptoObject(std::shared_ptr<CryptoObject> object) {
  HandleTable& table = Table();
  std::lock_guard lock(table.mutex);
  // Counts up before use, so the first handle is 1 and 0 stays free to mean none.
  table.objects[++table.last] = std::move(object);
  return table.last;
}

std::shared_ptr<CryptoObject> FindCryptoObject(CryptoHandle handle) {
  HandleTable& table = Table();
  std::lock_guard lock(table.mutex);
  auto found = table.objects.find(handle);
  return found != table.objects.end() ? found->second : nullptr;
}

void RemoveCryptoObject(CryptoHandle handle) {
  HandleTable& table = Table();
  // Locals are destroyed in reverse order, so the lock, declared later, is released first.
  std::shared_ptr<CryptoObject> removed;  // destroyed outside the lock
  std::lock_guard lock(table.mutex);
  auto found = table.objects.find(handle);
  if (found == table.objects.end()) return;
  removed = std::move(found->second);
  table.objects.erase(found);
}

}  // namespace tarn::platform
