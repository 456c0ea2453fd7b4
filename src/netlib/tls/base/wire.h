// Reading and writing the bodies of handshake messages: big-endian numbers, and lists behind their length.
//
//   WireReader body(message);
//   const uint32_t version = body.Number(2);
//   const ByteView session_id = body.List(1);
//   if (!body.IsWhole()) return DecodeError();       // once, for everything that was read
#pragma once

#include <concepts>
#include <vector>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::tls {

// Never reads past the end: a number or a list that isn't wholly there is 0 or empty, and so is all that would follow it.
class WireReader {
 public:
  explicit WireReader(ByteView bytes) : rest_(bytes) {}

  uint32_t Number(int width);  // 1 to 4 bytes
  ByteView Bytes(size_t count);
  ByteView List(int width) { return Bytes(Number(width)); }  // a length, and as many bytes
  ByteView Rest() { return Bytes(rest_.size()); }

  size_t Left() const { return rest_.size(); }
  bool IsAtEnd() const { return rest_.empty(); }
  bool HasFailed() const { return has_failed_; }
  bool IsWhole() const { return !has_failed_ && rest_.empty(); }  // all was there, and nothing is left

 private:
  ByteView rest_;
  bool has_failed_ = false;
};

class WireWriter {
 public:
  void Number(uint32_t value, int width);
  void Bytes(ByteView bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
  void List(int width, ByteView bytes) {
    List(width, [&] { Bytes(bytes); });
  }
  // What `write` writes, behind its length.
  template <std::invocable Write>
  void List(int width, Write&& write) {
    const size_t start = bytes_.size();
    Number(0, width);
    write();
    SetLength(start, width);
  }

  ByteView View() const { return bytes_; }
  size_t Size() const { return bytes_.size(); }
  bool HasFailed() const { return has_failed_; }  // a list was longer than its length can tell

 private:
  void SetLength(size_t start, int width);

  std::vector<uint8_t> bytes_;
  bool has_failed_ = false;
};

// A list of numbers, behind its length, that makes up all of the data. False when it doesn't.
[[nodiscard]] bool ParseIntList(ByteView data, int length_width, int item_width, std::vector<int>* items);

struct TlsExtension {
  int type;
  ByteView data;
};
using TlsExtensionList = std::vector<TlsExtension>;

// The same for pairs of a number and a list, as extensions and key shares are.
[[nodiscard]] bool ParseExtensionList(ByteView data, TlsExtensionList* items);
[[nodiscard]] bool ParseExtensionItems(ByteView items_data,
                                       TlsExtensionList* items);                  // without the list's length
const TlsExtension* FindExtension(const TlsExtensionList& extensions, int type);  // null without one
bool HasTwice(const TlsExtensionList& extensions);                                // any type

}  // namespace tarn::tls
