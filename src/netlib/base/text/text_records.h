// Small records around a string that several components keep.
#pragma once

#include <cstdint>

#include "netlib/base/text/string.h"

namespace tarn {

struct TextPair {
  String first;
  String second;
  int flag = 0;

  [[nodiscard]] int SetSecond(const char* text) {
    first.Clear();
    second.Clear();
    flag = 0;
    return second.AssignSz(text);
  }
};

struct MarkedString {
  String text;
  int64_t mark = 0;  // the text's length once it is whole

  [[nodiscard]] int Assign(const void* bytes, int count) {
    mark = 0;
    if (int error = text.Assign(bytes ? count : 0, bytes)) return error;
    mark = text.Length();
    return 0;
  }
};

}  // namespace tarn
