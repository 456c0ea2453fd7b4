// The keys of the machine's registry, which registry.h reads and changes: those of a new machine, of the state file once
// another process or this one has saved it, or of a test.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "platform/system/state_file.h"

namespace tarn::platform {

constexpr std::u16string_view kDriverKey = u"SYSTEM\\CurrentControlSet\\Services\\tarn24";

// Null when there is none.
const RegistryKey* FindKey(const std::vector<RegistryKey>& keys, std::u16string_view path);
RegistryKey* FindKey(std::vector<RegistryKey>* keys, std::u16string_view path);

// `read` runs while nobody changes the keys, and calls nothing of the registry.
int ReadKeys(const std::function<int(const std::vector<RegistryKey>& keys)>& read);

// All of `change` happens, for every process, or nothing. A machine is saved from its first claim on, and then with each
// change.
enum class Saving { kWhenSaved, kFromHereOn };
int ChangeKeys(const std::function<int(std::vector<RegistryKey>* keys)>& change,
               Saving saving = Saving::kWhenSaved);

}  // namespace tarn::platform
