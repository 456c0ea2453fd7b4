// A list of short byte strings: names of ciphers, header fields, directory entries. An entry may hold
// zeros and is followed by one. Pairs of names and values are two lists of equal length, or one in which
// they take turns.
//
//   PackedStringList names;
//   if (int error = names.Split("AES256, AES128", ",", true)) return error;
//   for (const auto& name : names) Enable(name.Data());
//
// Functions that return an int return 0, kOutOfMemory (also for an entry of 16 MiB or more) or, for an
// index outside the list, kBadRange. Reading outside the list gives an empty entry. One thread at a time.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "netlib/base/text/string.h"

namespace tarn {

class PackedStringList {
 public:
  using Entry = BasicString<20>;

  int Count() const { return static_cast<int>(entries_.size()); }
  const char* GetAt(int index) const;
  int GetLengthAt(int index) const;
  int32_t GetIntAt(int index) const;
  int64_t GetInt64At(int index) const;
  int IndexOf(std::string_view entry, int start = 0) const;  // -1 when none equals it from there on
  std::vector<Entry>::const_iterator begin() const { return entries_.begin(); }
  std::vector<Entry>::const_iterator end() const { return entries_.end(); }

  // Sz: a text, where null counts as empty.
  [[nodiscard]] int Append(std::string_view entry) { return InsertAt(Count(), entry); }
  [[nodiscard]] int AppendSz(const char* text);
  [[nodiscard]] int AppendInt(int32_t value) { return AppendInt64(value); }
  [[nodiscard]] int AppendInt64(int64_t value);
  [[nodiscard]] int InsertAt(int index, std::string_view entry);  // moves the later ones up
  [[nodiscard]] int InsertInt64At(int index, int64_t value);

  [[nodiscard]] int SetAt(int index, std::string_view entry);
  [[nodiscard]] int SetSzAt(int index, const char* text);
  [[nodiscard]] int SetIntAt(int index, int32_t value);

  [[nodiscard]] int RemoveAt(int index);
  [[nodiscard]] int SetCount(int count);  // new entries are empty; a negative count changes nothing
  void Clear() { entries_.clear(); }

  // Becomes the pieces of the text between the separators, without their outer blanks and control
  // characters. A text that ends with a separator has an empty last piece, an empty text one empty piece.
  [[nodiscard]] int Split(const char* text, const char* separator, bool drop_empty);
  // Appends the pieces that are not empty, without their outer blanks.
  [[nodiscard]] int SplitTrimmed(const char* text, char separator);

 private:
  bool Contains(int index) const { return index >= 0 && index < Count(); }

  std::vector<Entry> entries_;
};

}  // namespace tarn
