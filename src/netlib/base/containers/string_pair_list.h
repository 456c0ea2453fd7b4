// Names with values, in order: header fields, and the table that HTTP/2 keeps of them, newest first.
#pragma once

#include <string_view>

#include "netlib/base/containers/ptr_array.h"
#include "netlib/base/text/string.h"

namespace tarn {

struct StringPair {
  String name;
  String value;
};

class StringPairList : public PtrArray<StringPair> {
 public:
  // From the second pair on; the first one is never found. -1 for none.
  int IndexOf(std::string_view name) const {
    return Find([&](const StringPair& pair) { return pair.name.View() == name; });
  }
  int IndexOf(std::string_view name, std::string_view value) const {
    return Find(
        [&](const StringPair& pair) { return pair.name.View() == name && pair.value.View() == value; });
  }

  // As HTTP/2 counts it.
  int Size() const {
    int size = 0;
    for (const StringPair& pair : Elements()) size += SizeOf(pair);
    return size;
  }
  // Takes pairs off the end until the rest has at most this size.
  void TrimToSize(int limit) {
    for (int size = Size(); size > limit && Count() > 0; RemoveAt(Count() - 1))
      size -= SizeOf(*GetAt(Count() - 1));
  }

 private:
  static int SizeOf(const StringPair& pair) {
    constexpr int kOverhead = 32;
    return static_cast<int>(pair.name.View().size() + pair.value.View().size()) + kOverhead;
  }
  template <typename Matches>
  int Find(Matches matches) const {
    for (int i = 1; i < Count(); ++i)
      if (matches(*GetAt(i))) return i;
    return -1;
  }
};

}  // namespace tarn
