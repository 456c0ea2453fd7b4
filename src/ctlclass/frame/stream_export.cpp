// TarnConnect_Stream: the application's way to a stream that the library handed out.
#include <memory>

#include "netlib/base/files/exported_stream.h"
#include "platform/errors.h"
#include "tarnconnect.h"

using tarn::ExportedStream;

namespace {

// Closing takes this code as a sign that the handle was closed before, not as a failure.
constexpr int kVaultHandleGone = -29;

template <typename T>
T* Pointer(int64_t value) {
  return reinterpret_cast<T*>(static_cast<intptr_t>(value));
}

// T fixes how many bytes land in the caller's variable, so calls with a bare number name it: Can
// writes one byte, an error code four. With a null result the value is dropped and the answer is
// still 0.
template <typename T>
int32_t Answer(void* result, T value) {
  if (result != nullptr) *static_cast<T*>(result) = value;
  return 0;
}

// Closing nothing succeeds, and a few questions get fixed answers. Other operations, such as Read
// or Length, return -1 and leave result as it was.
int32_t WithoutStream(int32_t operation, void* result) {
  switch (operation) {
    case TarnConnect_Stream_Close:
      return 0;
    case TarnConnect_Stream_Can:
      return Answer<uint8_t>(result, 0);
    case TarnConnect_Stream_LastError:
      return Answer(result, "Invalid stream pointer.");
    case TarnConnect_Stream_LastErrorCode:
      return Answer<int32_t>(result, -1);
    default:
      return -1;
  }
}

// Closing writes what is pending: a failure there is lost data, and the caller's last chance to hear of it.
int32_t CloseAndFree(ExportedStream* stream) {
  // Ownership is taken before Close, so the stream is freed on every way out. The code has to be
  // read while the stream still exists.
  std::unique_ptr<ExportedStream> owned(stream);
  owned->Close();
  int32_t code = owned->GetLastErrorCode();
  // Either of these codes gives 0; any other goes to the caller, though the stream is freed all
  // the same.
  bool was_closed = code == kVaultHandleGone || code == tarn::platform::SystemError::kInvalidHandle;
  return was_closed ? 0 : code;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) int32_t TarnConnect_Stream(void* object, int32_t operation,
                                                                             int64_t* values, void* result) {
  auto* stream = static_cast<ExportedStream*>(object);
  if (stream == nullptr) return WithoutStream(operation, result);
  switch (operation) {
    case TarnConnect_Stream_Read:
      return stream->Read(Pointer<void>(values[0]), static_cast<int32_t>(values[1]),
                          static_cast<int32_t*>(result));
    case TarnConnect_Stream_Write:
      return stream->Write(Pointer<void>(values[0]), static_cast<int32_t>(values[1]),
                           static_cast<int32_t*>(result));
    case TarnConnect_Stream_Seek:
      // values[0] holds the address of the offset, not the offset itself. SetLength takes its
      // length the same way.
      return stream->Seek(*Pointer<int64_t>(values[0]), static_cast<int>(values[1]),
                          static_cast<int64_t*>(result));
    case TarnConnect_Stream_Flush:
      return stream->Flush();
    case TarnConnect_Stream_Close:
      // The application's pointer is dead after this, whatever code comes back.
      return CloseAndFree(stream);
    case TarnConnect_Stream_Can:
      return Answer<uint8_t>(result, stream->Can(static_cast<tarn::StreamAbility>(values[0])));
    case TarnConnect_Stream_Length:
      return Answer(result, stream->GetLength());
    case TarnConnect_Stream_SetLength:
      return stream->SetLength(*Pointer<int64_t>(values[0]));
    case TarnConnect_Stream_LastError:
      return Answer(result, stream->GetLastErrorText());
    case TarnConnect_Stream_LastErrorCode:
      return Answer<int32_t>(result, stream->GetLastErrorCode());
    default:
      return 0;
  }
}
