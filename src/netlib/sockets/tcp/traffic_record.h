// What a connection exchanged with its peer, written down as a script that plays the peer: into a file, into the
// client's own text, and as dumps into the debug log. Each only when a setting asks for it.
#pragma once

#include <string>
#include <vector>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/files/local_file.h"

namespace tarn {

class TcpClient;

// The data as text, with asterisks for secrets that are parts of them.
std::string MaskedText(ByteView data, const std::vector<ByteView>& secrets);

class TrafficRecord {
 public:
  enum class Direction { kReceived, kSent };

  explicit TrafficRecord(TcpClient& client) : client_(client) {}

  [[nodiscard]] int Open();  // the file that RecordToFile names, made anew
  void Close();

  int Add(Direction direction, ByteView data, const std::vector<ByteView>& secrets = {});

 private:
  int Write(std::string_view text);
  int Dump(Direction direction, std::string_view data);

  TcpClient& client_;
  LocalFile file_;
};

}  // namespace tarn
