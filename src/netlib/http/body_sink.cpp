/*
 * Passes a response's body to a file, a caller's stream or a text. A success's first Write opens
 * the destination through Begin, and the open file or uses_stream_ then directs the writes up to
 * Close. While neither is in use, as with a failure's body, bytes go to AppendText.
 */
#include "netlib/http/body_sink.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/files/wide_name.h"
#include "netlib/base/out_of_memory.h"
#include "netlib/http/errors.h"

namespace tarn {

int BodySink::OpenFile() {
  const auto open = [this](const char16_t* name) {
    return appends ? file_.OpenForWriteW(name) : file_.CreateW(name, static_cast<unsigned>(file_attributes));
  };
  if (WithWideName(file_name.c_str(), code_page, open) == 0) return 0;
  error_text_ = "Can't open local file for writing.";
  return HttpError::kFileFailed;
}

int BodySink::Begin() {
  if (file_.IsOpen() || uses_stream_) return 0;
  if (!file_name.empty()) return OpenFile();
  uses_stream_ = stream != nullptr;
  return 0;
}

int BodySink::Write(ByteView data, bool is_success) {
  if (int error = is_success ? Begin() : 0) return error;
  if (!file_.IsOpen() && !uses_stream_) return AppendText(data);
  StreamSource target{.stream = stream, .file = file_.IsOpen() ? &file_ : nullptr};
  error_text_ = "Error writing to LocalFile.";
  return target.Write(data.data(), static_cast<int>(data.size()));
}

// Who wants the body elsewhere has no room for it here: of a failure's text the beginning is enough.
int BodySink::AppendText(ByteView data) {
  constexpr int64_t kMostFailureText = 1 << 20;
  const bool is_wanted_here = file_name.empty() && stream == nullptr;
  int64_t most = is_wanted_here ? 0 : kMostFailureText;
  if (most_text > 0) most = is_wanted_here ? most_text : std::min(most_text, most);
  size_t size = data.size();
  if (most > 0) {
    // With a limit of 10 and 8 characters held, a piece of 5 gives its first 2. Once full, the
    // size is 0 and the call still succeeds.
    const int64_t room = most - static_cast<int64_t>(text.size());
    size = static_cast<size_t>(std::clamp<int64_t>(room, 0, static_cast<int64_t>(size)));
  }
  error_text_ = "Error appending to TransferredData.";
  return CatchOutOfMemory([&] {
    text += TextOf(data.first(size));
    return 0;
  });
}

int BodySink::Close() {
  error_text_ = "Error writing to LocalFile.";
  // A stream released here is gone for the next body too, which needs a new one or goes into the
  // text.
  if (uses_stream_ && closes_stream) {
    stream->Release();
    stream = nullptr;
  }
  uses_stream_ = false;
  return file_.Close();
}

}  // namespace tarn
