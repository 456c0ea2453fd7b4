// What the tests of certificates and keys share: bytes from digits, files in a folder of their own, and other people's
// programs to compare with.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/hex.h"
#include "platform/files/temp_folder.h"

namespace tarn::pki {

inline String FromHex(std::string digits) {
  std::erase(digits, ' ');
  String bytes;
  REQUIRE(BytesAppendFromHex(bytes, digits.c_str()) == 0);
  return bytes;
}

// A folder, and a machine, that go with their object. Other people's programs run in the folder.
class WorkFolder : public platform::TempFolder {
 public:
  std::string Path(const std::string& name) const { return Host(name); }

  void Write(const std::string& name, std::string_view bytes) const {
    std::ofstream(Path(name), std::ios::binary) << bytes;
  }
  String Read(const std::string& name) const {
    std::ifstream file(Path(name), std::ios::binary);
    REQUIRE(file);
    std::stringstream bytes;
    bytes << file.rdbuf();
    return String(bytes.str());
  }

  // Whether the command ends with 0. What it prints stands in the files "out" and "err".
  bool Runs(const std::string& command) const {
    const std::string line = "cd " + Host() + " && { " + command + "; } >out 2>err </dev/null";
    return std::system(line.c_str()) == 0;
  }
  std::string Output(const std::string& command) const {
    REQUIRE_MESSAGE(Runs(command), command << ": " << Read("err").Data());
    return std::string(Read("out").View());
  }
};

}  // namespace tarn::pki
