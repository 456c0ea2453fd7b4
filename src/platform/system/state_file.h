// The registry of a machine where something was installed, in its state folder: a text file with a line for each key and
// each value. It is replaced as a whole, so readers need no lock; who writes has the machine's lock (machine_lock.h).
#pragma once

#include <string>
#include <vector>

#include "platform/files/files.h"
#include "platform/system/registry.h"

namespace tarn::platform {

struct RegistryKey {
  std::u16string path;
  std::vector<NamedValue> values = {};  // in the order in which they came, as enumerations show them
};

// One version of the file, held open; none while there is no file.
class StateFile {
 public:
  explicit StateFile(const std::string& folder);

  bool IsCurrent() const;  // false once another process has written a newer one

  // Lines that are damaged are passed over.
  [[nodiscard]] int Read(std::vector<RegistryKey>* keys);
  [[nodiscard]] int Write(const std::vector<RegistryKey>& keys);
  void Remove();

 private:
  std::u16string name_;
  File version_;
};

}  // namespace tarn::platform
