// TarnCore: the data of files, their sizes, times and attributes.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

int TarnCore::ReadFile(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t position, void* buffer,
                       uint32_t count, uint64_t* read) {
  int64_t bytes_read = 0;
  int status = RaiseOnFile(
      file, handle, SystemError::kOperationAborted, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireReadFile(about, static_cast<int64_t>(position), buffer, count, &bytes_read, result_code);
      });
  if (status == 0) *read = static_cast<uint64_t>(bytes_read);
  return status;
}

int TarnCore::WriteFile(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t position, const void* data,
                        uint32_t count, uint64_t* written) {
  int64_t bytes_written = 0;
  int status = RaiseOnFile(file, handle, SystemError::kOperationAborted,
                           [&](TarnEventFile* about, int32_t* result_code) {
                             events_.FireWriteFile(about, static_cast<int64_t>(position), data, count,
                                                   &bytes_written, result_code);
                           });
  if (status == 0) *written = static_cast<uint64_t>(bytes_written);
  return status;
}

int TarnCore::SetFileSize(TarnFileRecord& record, TarnHandleRecord* handle_record,
                          const uint64_t* allocation_size, const uint64_t* end_of_file) {
  TarnFile* file = FileOf(record);
  TarnHandle* handle = HandleOf(handle_record);
  if (int error = CheckOpen(file, handle, DriverError::kNoOpenHandle)) return error;
  int status = 0;
  if (allocation_size != nullptr)
    status = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
               events_.FireSetAllocationSize(about, static_cast<int64_t>(*allocation_size), result_code);
             }).status;
  if (status == 0 && end_of_file != nullptr)
    status = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
               events_.FireSetFileSize(about, static_cast<int64_t>(*end_of_file), result_code);
             }).status;
  if (status == SystemError::kFileInvalid) CheckStaleFile(file->name);
  return status;
}

int TarnCore::SetValidDataLength(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t length) {
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireSetValidDataLength(about, static_cast<int64_t>(length), result_code);
                     });
}

int TarnCore::SetFileAttributes(TarnFileRecord& file, TarnHandleRecord* handle, const int64_t (&times)[4],
                                uint32_t attributes, uint32_t origin) {
  constexpr uint32_t kAskedByUser = 6;
  if (!settings_.implicit_attribute_updates && origin != kAskedByUser) return 0;
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireSetFileAttributes(about, {times[0], times[1], times[2], times[3]},
                                                     attributes, static_cast<int32_t>(origin), result_code);
                     });
}

}  // namespace tarn
