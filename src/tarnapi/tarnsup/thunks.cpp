#include "tarnapi/tarnsup/thunks.h"

#include <array>

namespace tarn {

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
  thunks[Type::kRename] = &TarnSupRename;
  thunks[Type::kCanBeDeleted] = &TarnSupCanBeDeleted;
  thunks[Type::kEnumerateDirectory] = &TarnSupEnumerateDirectory;
  thunks[Type::kFlush] = &TarnSupFlush;
  thunks[Type::kVolumeSize] = &TarnSupVolumeSize;
  thunks[Type::kVolumeLabel] = &TarnSupVolumeLabel;
  thunks[Type::kSetVolumeLabel] = &TarnSupSetVolumeLabel;
  thunks[Type::kIsDirectoryEmpty] = &TarnSupIsDirectoryEmpty;
  return thunks;
}();

}  // namespace

TarnThunk TarnThunkOf(uint16_t type) {
  return type < kThunks.size() ? kThunks[type] : nullptr;
}

}  // namespace tarn
