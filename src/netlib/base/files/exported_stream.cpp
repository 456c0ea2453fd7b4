#include "netlib/base/files/exported_stream.h"

namespace tarn {

int64_t ExportedStream::GetPosition() {
  int64_t position = 0;
  return Seek(0, SeekOrigin::kCurrent, &position) == 0 ? position : -1;
}

int ExportedStream::SetPosition(int64_t position) {
  int64_t reached = 0;
  return Seek(position, SeekOrigin::kBegin, &reached);
}

int64_t ExportedStream::GetLength() {
  int64_t position = GetPosition(), length = 0;
  if (Seek(0, SeekOrigin::kEnd, &length) != 0) return -1;
  if (position >= 0 && position != length && SetPosition(position) != 0) return -1;
  return length;
}

}  // namespace tarn
