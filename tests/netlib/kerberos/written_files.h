// Files with big-endian numbers and counted texts, as keytabs and credentials caches are.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include "platform/files/temp_folder.h"

namespace tarn::test {

class File {
 public:
  File& Number(uint64_t value, int width) {
    while (width-- > 0) bytes_ += static_cast<char>(value >> 8 * width);
    return *this;
  }
  File& Zeros(size_t count) {
    bytes_.append(count, 0);
    return *this;
  }
  File& Counted(std::string_view text, int width) {
    Number(text.size(), width);
    bytes_ += text;
    return *this;
  }
  const std::string& Bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

inline std::string Write(const platform::TempFolder& folder, const char* name, std::string_view bytes) {
  std::filesystem::remove(folder.Host(name));  // many disks wait when a file is emptied and written again
  std::ofstream(folder.Host(name), std::ios::binary) << bytes;
  return folder.Host(name);
}

struct Key {  // of a principal with one component
  const char* realm;
  const char* name;
  int version;
  int enctype = 18;
  std::string bytes = "the key of " + std::to_string(version);
};
inline std::string KeytabEntry(const Key& key) {
  File entry;
  entry.Number(1, 2).Counted(key.realm, 2).Counted(key.name, 2).Number(1, 4).Number(0, 4);
  entry.Number(key.version & 0xFF, 1).Number(key.enctype, 2).Counted(key.bytes, 2);
  return File().Counted(entry.Number(key.version, 4).Bytes(), 4).Bytes();
}

}  // namespace tarn::test
