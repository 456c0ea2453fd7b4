#include "tarnapi/tarnsup/thunks.h"

#include <array>

#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

using Type = TarnRequestType;

constexpr auto kThunks = [] {
  std::array<TarnThunk, Type::kZeroizeRange + 1> thunks = {};
  thunks[Type::kCreate] = &TarnSupCreateGroup;
  thunks[Type::kCleanup] = &TarnSupCleanupGroup;
  thunks[Type::kClose] = &TarnSupCloseGroup;
  thunks[Type::kRead] = &TarnSupRead;
  thunks[Type::kWrite] = &TarnSupWrite;
  thunks[Type::kGetInformation] = &TarnSupGetInformation;
  thunks[Type::kSetAttributes] = &TarnSupSetAttributes;
  thunks[Type::kSetSize] = &TarnSupSetSize;
  thunks[Type::kSetValidDataLength] = &TarnSupSetValidDataLength;
  thunks[Type::kGetSecurity] = &TarnSupGetFileSecurity;
  thunks[Type::kSetSecurity] = &TarnSupSetFileSecurity;
  thunks[Type::kSetEa] = &TarnSupSetEa;
  thunks[Type::kQueryEa] = &TarnSupQueryEa;
  thunks[Type::kQueryQuotas] = &TarnSupQueryQuotas;
  thunks[Type::kSetQuotas] = &TarnSupSetQuotas;
  thunks[Type::kSetDefaultQuota] = &TarnSupSetDefaultQuotaInfo;
  thunks[Type::kGetDefaultQuota] = &TarnSupGetDefaultQuotaInfo;
  thunks[Type::kRename] = &TarnSupRename;
  thunks[Type::kCanBeDeleted] = &TarnSupCanBeDeleted;
  thunks[Type::kEnumerateDirectory] = &TarnSupEnumerateDirectory;
  thunks[Type::kFlush] = &TarnSupFlush;
  thunks[Type::kVolumeSize] = &TarnSupVolumeSize;
  thunks[Type::kVolumeLabel] = &TarnSupVolumeLabel;
  thunks[Type::kSetVolumeLabel] = &TarnSupSetVolumeLabel;
  thunks[Type::kIsDirectoryEmpty] = &TarnSupIsDirectoryEmpty;
  thunks[Type::kEnumerateStreams] = &TarnSupEnumerateStreams;
  thunks[Type::kEnumerateHardLinks] = &TarnSupEnumerateHardLinks;
  thunks[Type::kCreateHardLink] = &TarnSupCreateHardLink;
  thunks[Type::kNameByFileId] = &TarnSupGetFileNameByFileId;
  thunks[Type::kLock] = &TarnSupLockControl;
  thunks[Type::kFsctl] = &TarnSupFsctl;
  thunks[Type::kIoctl] = &TarnSupIoctl;
  thunks[Type::kSetObjectId] = &TarnSupSetObjectId;
  thunks[Type::kGetObjectId] = &TarnSupGetObjectId;
  thunks[Type::kGetReparsePoint] = &TarnSupGetReparsePoint;
  thunks[Type::kSetReparsePoint] = &TarnSupSetReparsePoint;
  thunks[Type::kDeleteReparsePoint] = &TarnSupDeleteReparsePoint;
  thunks[Type::kOffloadRead] = &TarnSupOffloadReadFile;
  thunks[Type::kOffloadWrite] = &TarnSupOffloadWriteFile;
  thunks[Type::kAllocatedRanges] = &TarnSupQueryAllocatedRanges;
  thunks[Type::kCompressionInfo] = &TarnSupQueryCompressionInfo;
  thunks[Type::kZeroizeRange] = &TarnSupZeroizeFileRange;
  return thunks;
}();

}  // namespace

TarnThunk TarnThunkOf(uint16_t type) {
  return type < kThunks.size() ? kThunks[type] : nullptr;
}

// What a storage does with requests, and with what they left open.

int TarnStorage::HandleRequest(uint8_t* record) {
  TarnThunk thunk = TarnThunkOf(LoadLittle<uint16_t>(record));
  return thunk ? thunk(*this, record) : SystemError::kInvalidFunction;
}

void TarnStorage::CloseAllFiles() {
  while (!files_.empty()) {
    TarnFileRecord& file = files_.front();
    if (file.handles.empty()) {
      files_.pop_front();
      continue;
    }
    TarnHandleRecord& handle = *file.handles.front();
    if (!handle.is_closed_early) {
      if (!handle.is_cleaned_up) TarnCleanUpHandle(*this, handle);
      TarnCloseHandle(*this, handle, false);
    }
    FreeHandle(handle);
  }
}

}  // namespace tarn
