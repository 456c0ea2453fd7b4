// A folder of the host for one test, with the machine whose C: it is. Both go with the object.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include "platform/files/machine.h"

namespace tarn::platform {

class TempFolder {
 public:
  TempFolder() : path_(Make()), machine_(path_) {}
  ~TempFolder() { std::filesystem::remove_all(path_); }
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  // The host's path of something in the folder.
  std::string Host(const std::string& name = "") const { return path_ + "/" + name; }
  std::u16string Wide(const std::string& name = "") const {
    return std::filesystem::path(Host(name)).u16string();
  }

 private:
  static std::string Make() {
    std::string path = std::filesystem::temp_directory_path().string() + "/tarn-XXXXXX";
    return mkdtemp(path.data()) ? path : throw std::runtime_error("no temporary folder");
  }

  std::string path_;
  Machine machine_;
};

}  // namespace tarn::platform
