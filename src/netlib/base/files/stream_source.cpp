#include "netlib/base/files/stream_source.h"

namespace tarn {

int StreamSource::Read(void* buffer, int count, int* read) {
  if (file) return file->ReadSome(buffer, count, read);
  if (!stream) return FileError::kNotOpen;
  *read = stream->Read(buffer, count);
  return *read < 0 || *read > count ? FileError::kReadFailed : FileError::kNone;
}

int StreamSource::ReadExact(void* buffer, int count) {
  if (file) {
    int error = file->Read(buffer, count);
    if (error == FileError::kTooShort) *this = {};
    return error;
  }
  if (!stream) return FileError::kNotOpen;
  int done = 0;
  while (done < count) {
    int read = stream->Read(static_cast<char*>(buffer) + done, count - done);
    if (read <= 0 || read > count - done) break;
    done += read;
  }
  if (done >= count) return FileError::kNone;
  if (owns_stream) stream->Release();
  stream = nullptr;
  return FileError::kTooShort;
}

int StreamSource::Write(const void* bytes, int count) {
  if (file) return file->Write(bytes, count);
  if (!stream) return FileError::kNotOpen;
  int done = 0;
  while (done < count) {
    int written = stream->Write(static_cast<const char*>(bytes) + done, count - done);
    if (written <= 0 || written > count - done) return FileError::kWriteFailed;
    done += written;
  }
  return FileError::kNone;
}

int64_t StreamSource::Length() const {
  if (file) return file->Length();
  return stream ? stream->Length() : 0;
}

int64_t StreamSource::Seek(int64_t offset, platform::SeekFrom origin) {
  if (file) return file->Seek(offset, origin);
  return stream ? stream->Seek(offset, static_cast<int>(origin)) : 0;
}

}  // namespace tarn
