// What opening, reading and writing files ends with. A failed read or write closes the file.
#pragma once

namespace tarn {

struct FileError {
  enum : int {
    kNone = 0,
    kOpenFailed = 3,    // an existing file, for reading
    kCreateFailed = 4,  // or opening one for writing
    kNotOpen = 5,
    kReadFailed = 6,
    kWriteFailed = 7,
    kSeekFailed = 8,  // to the start that was asked for
    kTooShort = 10,
  };
};

}  // namespace tarn
