// One open file of the machine, and whole files at once.
//
//   LocalFile file;
//   if (int error = file.OpenReadNarrow(name, 0, code_page)) return error;
//   if (int error = file.Read(header, sizeof header)) return error;       // all of it, or kTooShort
//
// Results are FileError codes; the thread's last platform error tells more. Names are UTF-16, or narrow in a code
// page (0: the machine's), which gives Error::kConversionFailed for a name that isn't text there. An open closes
// what was open before. One thread at a time; the file closes with its object.
#pragma once

#include <cstdint>

#include "netlib/base/files/errors.h"
#include "netlib/base/text/string.h"
#include "platform/files/files.h"

namespace tarn {

class LocalFile {
 public:
  // Existing files, shared with everybody; `start` is where reading or writing begins. With a start other than 0
  // a file that can't be opened gives kSeekFailed too.
  [[nodiscard]] int OpenRead(const char16_t* name, int64_t start);
  [[nodiscard]] int OpenReadNarrow(const char* name, int64_t start, int code_page);
  // For writing, and for reading too unless `create` is set and the start is 0: then as Create.
  [[nodiscard]] int Open(const char16_t* name, int64_t start, bool create);
  [[nodiscard]] int OpenEx(const char* name, int64_t start, int code_page, bool create);

  // For adding to a file, which is made when there is none. Others may add to it at the same time.
  [[nodiscard]] int OpenForWrite(const char* name);
  [[nodiscard]] int OpenForWriteW(const char16_t* name);

  // For writing, while nobody else has the file open: a new file, or an existing one that is emptied. Of the
  // attributes only FileAttribute::kReadOnly counts here.
  [[nodiscard]] int CreateNew(const char* name);
  [[nodiscard]] int CreateNewW(const char16_t* name);
  [[nodiscard]] int Create(const char* name, unsigned attributes);
  [[nodiscard]] int CreateW(const char16_t* name, unsigned attributes);

  bool IsOpen() const { return file_.IsOpen(); }
  int Close();  // kWriteFailed when the file system reports a lost write only now

  [[nodiscard]] int Read(void* buffer, int count);
  [[nodiscard]] int ReadSome(void* buffer, int count, int* read);  // one read; 0 bytes at the end
  [[nodiscard]] int Write(const void* bytes, int count);

  // The new position or the size; -1 when that fails.
  int64_t SeekCurrent(int64_t distance);
  int64_t Seek(int64_t distance, platform::SeekFrom from);
  int64_t Length() const;
  [[nodiscard]] int SetLength(int64_t length);  // kWriteFailed; the position stays

  // Local time in milliseconds since 1970; a failure shows nowhere.
  void SetTimesLocal(int64_t local_millis);

 private:
  int OpenWith(const char16_t* name, const platform::FileOptions& options, int64_t start, int open_error);

  platform::File file_;
};

// `out` becomes the file's contents. A narrow name is UTF-8, or else text of the machine's code page.
[[nodiscard]] int ReadWholeFile(const char* name, ByteString& out);
[[nodiscard]] int ReadWholeFileW(const char16_t* name, ByteString& out);

}  // namespace tarn
