/*
 * Turns one secret of a connection into a line of text and adds it at the end of a log file. The
 * line is complete before the lock is taken and the file opened, so an error while building it is
 * returned as it is and leaves the file alone.
 */
#include "netlib/tls/keys/key_log.h"

#include <mutex>

#include "netlib/base/files/errors.h"
#include "netlib/base/files/wide_name.h"
#include "netlib/base/text/hex.h"
#include "platform/files/files.h"
#include "platform/text/text.h"

namespace tarn::tls {

int WriteKeyLogLine(const char* file, const char* label, ByteView client_random, ByteView secret) {
  String line;
  line.MakeSecure();
  int error = line.AssignSz(label);
  if (error == 0) error = line.Append(" ");
  if (error == 0) error = BytesAppendHex(line, client_random.data(), static_cast<int>(client_random.size()));
  if (error == 0) error = line.Append(" ");
  if (error == 0) error = BytesAppendHex(line, secret.data(), static_cast<int>(secret.size()));
  if (error == 0) error = line.Append("\n");
  if (error != 0) return error;

  static std::mutex mutex;  // two connections must not write to the same place
  std::lock_guard lock(mutex);
  platform::File log;
  constexpr platform::FileOptions kOptions = {.access = platform::FileAccess::kWrite,
                                              .disposition = platform::Disposition::kOpenAlways,
                                              .owner_only = true};
  // Opening, seeking and writing stay under one lock, since the end found by the seek must still
  // be the end when the line is written.
  if (WithWideName(file, platform::CodePage::kSystem,
                   [&](const char16_t* name) { return platform::CreateFile(name, kOptions, &log); }) != 0)
    return FileError::kCreateFailed;
  // An existing file is opened with its position at the start, so without this seek the line would
  // overwrite earlier ones.
  int64_t end = 0;
  if (platform::SetFilePointer(log, 0, platform::SeekFrom::kEnd, &end) != 0) return FileError::kSeekFailed;
  return platform::WriteFile(log, line.Data(), static_cast<size_t>(line.Length())) == 0
             ? FileError::kNone
             : FileError::kWriteFailed;
}

}  // namespace tarn::tls
