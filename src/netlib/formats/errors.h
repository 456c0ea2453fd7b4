// The result codes of the XML, JSON and archive code.
#pragma once

namespace tarn::formats {

struct FormatError {
  enum : int {
    kNothingSelected = 207,
    kInvalidJson = 10232,
    kInvalidPath = 10233,
    kNoDocument = 10234,
  };
};

}  // namespace tarn::formats
