#include "netlib/base/text/packed_string_list.h"

#include <algorithm>
#include <charconv>

#include "netlib/base/errors.h"
#include "netlib/base/out_of_memory.h"
#include "netlib/base/text/numbers.h"

namespace tarn {

namespace {

constexpr size_t kLongestEntry = 0xFFFFFF;

std::string_view ViewOf(const char* text) {
  return text ? text : "";
}

// Calls `use` with each piece until it reports an error.
template <class Use>
int ForEachPiece(std::string_view text, std::string_view separator, Use use) {
  for (;;) {
    size_t end = separator.empty() ? text.npos : text.find(separator);
    if (int error = use(text.substr(0, end))) return error;
    if (end == text.npos) return 0;
    text.remove_prefix(end + separator.size());
  }
}

}  // namespace

const char* PackedStringList::GetAt(int index) const {
  return Contains(index) ? entries_[index].Data() : "";
}

int PackedStringList::GetLengthAt(int index) const {
  return Contains(index) ? entries_[index].Length() : 0;
}

int32_t PackedStringList::GetIntAt(int index) const {
  return StrToInt(GetAt(index));
}

int64_t PackedStringList::GetInt64At(int index) const {
  return StrToInt64(GetAt(index));
}

int PackedStringList::IndexOf(std::string_view entry, int start) const {
  if (start < 0 || start >= Count()) return -1;
  auto found = std::find(begin() + start, end(), entry);
  return found == end() ? -1 : static_cast<int>(found - begin());
}

int PackedStringList::AppendSz(const char* text) {
  return Append(ViewOf(text));
}

int PackedStringList::AppendInt64(int64_t value) {
  return InsertInt64At(Count(), value);
}

int PackedStringList::InsertInt64At(int index, int64_t value) {
  Entry text;
  if (int error = text.AppendInt64(value)) return error;
  return InsertAt(index, text.View());
}

int PackedStringList::InsertAt(int index, std::string_view entry) {
  if (index < 0 || index > Count()) return Error::kBadRange;
  if (entry.size() > kLongestEntry) return Error::kOutOfMemory;
  return CatchOutOfMemory([&] {
    entries_.insert(begin() + index, Entry(entry));  // copied first: the bytes may be the list's own
    return 0;
  });
}

int PackedStringList::SetAt(int index, std::string_view entry) {
  if (!Contains(index)) return Error::kBadRange;
  if (entry.size() > kLongestEntry) return Error::kOutOfMemory;
  return entries_[index].Assign(entry);
}

int PackedStringList::SetSzAt(int index, const char* text) {
  return SetAt(index, ViewOf(text));
}

int PackedStringList::SetIntAt(int index, int32_t value) {
  Entry text;
  if (int error = text.AppendInt(value)) return error;
  return SetAt(index, text.View());
}

int PackedStringList::RemoveAt(int index) {
  if (!Contains(index)) return Error::kBadRange;
  entries_.erase(begin() + index);
  return 0;
}

int PackedStringList::SetCount(int count) {
  if (count < 0) return 0;
  return CatchOutOfMemory([&] {
    entries_.resize(count);
    return 0;
  });
}

int PackedStringList::Split(const char* text, const char* separator, bool drop_empty) {
  PackedStringList pieces;  // the text may be one of the old entries
  int result = ForEachPiece(ViewOf(text), ViewOf(separator), [&](std::string_view piece) {
    Entry entry;
    if (int error = entry.Assign(piece)) return error;
    entry.TrimBlanks();
    return entry.IsEmpty() && drop_empty ? 0 : pieces.Append(entry.View());
  });
  *this = std::move(pieces);
  return result;
}

int PackedStringList::SplitTrimmed(const char* text, char separator) {
  return ForEachPiece(ViewOf(text), {&separator, 1}, [&](std::string_view piece) {
    Entry entry;
    if (int error = entry.Assign(piece)) return error;
    entry.Trim(' ');
    return entry.IsEmpty() ? 0 : Append(entry.View());
  });
}

}  // namespace tarn
