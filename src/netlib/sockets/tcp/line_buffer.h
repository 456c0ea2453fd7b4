// Received bytes on their way to the application, cut into lines or taken as they come.
//
//   room = buffer.Room();                                       // receive into it
//   buffer.Commit(received);
//   while (buffer.NextLine(&line)) …                            // without its end; valid until the next call
//
// A large one takes memory only as it fills.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class LineBuffer {
 public:
  [[nodiscard]] int Allocate(int capacity);  // 1 or more; what is in it is lost
  int Capacity() const { return capacity_; }
  bool IsEmpty() const { return count_ == 0; }
  int Count() const { return count_; }
  void Clear();

  // What ends a line; an empty text takes everything received as one.
  void SetEol(std::string_view eol) { eol_ = eol; }
  std::string_view Eol() const { return eol_; }
  // Any of CR, LF, CR LF and LF CR ends one, also when the two arrive apart.
  void SetSplitCrLf(bool on);
  bool SplitsCrLf() const { return splits_cr_lf_; }

  bool NextLine(ByteView* line);
  bool TakeAll(ByteView* data);  // false when there is nothing
  // The same for a line that doesn't fit; an end that has begun stays, since its rest may follow.
  bool TakePart(ByteView* data);

  std::span<uint8_t> Room();  // empty only when the buffer is full
  void Commit(int count) { count_ += count; }
  bool Append(ByteView bytes);  // all or, when there is no room, nothing

 private:
  void Compact();
  ByteView Take(int length, int with_end);
  bool NextSplitLine(ByteView* line);

  std::unique_ptr<uint8_t[]> data_;
  int capacity_ = 0;
  int start_ = 0;  // of the bytes that nobody has taken yet
  int count_ = 0;
  std::string eol_;
  bool splits_cr_lf_ = false;
  char other_half_ = 0;  // would complete the end of the last line
};

// The line that starts at an offset of a text, and where the next one starts.
int ReadLine(std::string_view text, int offset, std::string_view* line);

}  // namespace tarn
