/*
 * Keeps the resources that tests register in one map under a mutex, keyed by number and type.
 * LoadResource hands out a copy, so the data outlasts its TestResource.
 */
#include "platform/modules/resources.h"

#include <map>
#include <mutex>
#include <utility>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

std::mutex mutex;  // guards Resources()
std::map<std::pair<uint32_t, std::u16string>, std::vector<uint8_t>>& Resources() {
  // Never destroyed, so objects that end during exit can still use it.
  static auto& resources = *new std::map<std::pair<uint32_t, std::u16string>, std::vector<uint8_t>>;
  return resources;
}

}  // namespace

int LoadResource(uint32_t number, std::u16string_view type, std::vector<uint8_t>* data) {
  std::lock_guard lock(mutex);
  auto found = Resources().find({number, std::u16string(type)});
  if (found == Resources().end()) return FailWith(kNoSuchResource);
  *data = found->second;
  return 0;
}

TestResource::TestResource(uint32_t number, std::u16string type, std::vector<uint8_t> data)
    : number_(number), type_(std::move(type)) {
  std::lock_guard lock(mutex);
  Resources()[{number_, type_}] = std::move(data);
}

// Erases by key: a second object with the same number and type replaces the data, and the first to
// end removes it.
TestResource::~TestResource() {
  std::lock_guard lock(mutex);
  Resources().erase({number_, type_});
}

}  // namespace tarn::platform
