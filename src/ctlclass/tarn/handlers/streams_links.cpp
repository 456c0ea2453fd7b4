// TarnCore: a file's streams, its hard links, and its path by its id.
#include <algorithm>
#include <memory>
#include <utility>

#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int kMostPathCharacters = 32767;

}  // namespace

void TarnCore::CloseStreams(TarnFile& file, TarnHandle& handle) {
  HandleFileEvent(file, &handle, [&](TarnEventFile* about, int32_t* result_code) {
    events_.FireCloseNamedStreamsEnumeration(about, handle.streams.context, result_code);
  });
  handle.streams.context = 0;
  handle.streams.is_open = false;
}

int TarnCore::EnumerateNamedStreams(TarnHandleRecord& record, uint32_t room, TarnStream* stream) {
  TarnFile* file = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (file == nullptr || handle == nullptr) return SystemError::kOperationAborted;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  auto name = std::make_unique_for_overwrite<char16_t[]>(kMostPathCharacters + 1);
  name[0] = 0;
  TarnEvents::Stream found;
  found.name = {name.get(), kMostPathCharacters, 0};
  int status = HandleFileEvent(
                   *file, handle,
                   [&](TarnEventFile* about, int32_t* result_code) {
                     events_.FireEnumerateNamedStreams(about, &found, &handle->streams.context, result_code);
                   },
                   {SystemError::kFileNotFound, SystemError::kNoMoreFiles, SystemError::kInsufficientBuffer})
                   .status;
  if (status == 0 && found.found == 0)
    status = handle->streams.found_any ? SystemError::kNoMoreFiles : SystemError::kFileNotFound;
  if (status != 0) {
    CloseStreams(*file, *handle);  // the next list begins at the beginning
    return status;
  }
  stream->name.assign(name.get(), std::clamp(found.name.length, 0, kMostPathCharacters));
  if (!stream->name.starts_with(u':')) stream->name.insert(0, 1, u':');
  stream->size = found.size;
  stream->allocation_size = found.allocation_size;
  if (stream->name.size() * sizeof(char16_t) > room) {
    CloseStreams(*file, *handle);
    return SystemError::kInsufficientBuffer;
  }
  handle->streams.is_open = handle->streams.found_any = true;
  return 0;
}

int TarnCore::EnumerateHardLinks(TarnHandleRecord& record, std::vector<TarnHardLink>* links) {
  TarnFile* file = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (file == nullptr || handle == nullptr) return SystemError::kOperationAborted;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  std::u16string name(settings_.max_file_name_length + 1, 0);
  int64_t context = 0;
  int status = 0;
  bool is_open = false;
  for (;;) {
    TarnEvents::Link found;
    found.name = {name.data(), settings_.max_file_name_length, 0};
    Outcome outcome = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
      events_.FireEnumerateHardLinks(about, &found, &context, result_code);
    });
    status = outcome.status;
    if (status != 0) break;
    is_open = true;
    if (found.found == 0) break;
    if (found.name.length < 1 || found.name.length > settings_.max_file_name_length) {
      status = SetErrorFromSystem(SystemError::kInvalidParameter);
      break;
    }
    links->push_back({found.parent_id, name.substr(0, found.name.length)});
  }
  if (is_open) {
    int closed = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
                   *result_code = status;
                   events_.FireCloseHardLinksEnumeration(about, context, result_code);
                 }).status;
    if (closed != 0) status = closed;
  }
  if (status == SystemError::kFileInvalid) CheckStaleFile(file->name);
  return status;
}

int TarnCore::CreateHardLink(TarnHandleRecord& handle, std::u16string_view link_name) {
  std::u16string name(link_name);
  return RaiseOnFile(handle.file, &handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireCreateHardLink(about, name.c_str(), result_code);
                     });
}

int TarnCore::GetFileNameByFileId(uint64_t file_id, std::u16string* path) {
  auto buffer = std::make_unique_for_overwrite<char16_t[]>(kMostPathCharacters + 1);
  buffer[0] = 0;
  TarnEventText text = {buffer.get(), kMostPathCharacters, 0};
  int status = HandleEvent(nullptr, [&](int32_t* result_code) {
                 events_.FireGetFileNameByFileId(static_cast<int64_t>(file_id), &text, result_code);
               }).status;
  if (status != 0) return status;
  if (text.length < 1 || text.length >= kMostPathCharacters)
    return SetErrorFromSystem(SystemError::kFileNotFound);
  path->assign(buffer.get(), text.length);
  return 0;
}

}  // namespace tarn
