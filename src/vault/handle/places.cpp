// The ways to a container in a file, in memory and behind callbacks.

#include <algorithm>

#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/io/file_io.h"
#include "vault/io/memory_image.h"

namespace tarn::vault {

namespace {

int Finish(HandleOwner made, int error, HandleOwner* handle) {
  if (error == 0) *handle = std::move(made);
  return error;
}

// A look at a container: nothing in it is changed, nothing is asked of the user.
const VaultOptions kForLooking = {.journaling = false, .separator = u'/'};

int Look(VaultHandle& handle, const std::u16string& name, VaultInfo* info) {
  if (int error = VaultOpenHandle(handle, {.name = name, .read_only = true})) return error;
  return VaultGetInfo(handle, info);
}

// Callbacks know nothing of parts.
int UsePlace(VaultHandle& handle, uint64_t part_size, const VaultUserIoCallbacks* callbacks) {
  if (callbacks != nullptr) {
    VaultSetCallbacks(handle, *callbacks);
    return part_size == 0 ? 0 : int{VaultError::kInvalidParameter};
  }
  if (part_size > UINT32_MAX) return VaultError::kInvalidParameter;
  if (part_size != 0)
    VaultUseSplitIo(handle, static_cast<uint32_t>(part_size));
  else
    VaultUseFileIo(handle);
  return 0;
}

int Create(const FormatRequest& request, const VaultOptions& options, const VaultUserIoCallbacks* callbacks,
           HandleOwner* handle) {
  HandleOwner made = VaultCreateHandle(options);
  int error = UsePlace(*made, request.part_size, callbacks);
  if (error == 0) error = VaultFormat(*made, request);
  return Finish(std::move(made), error, handle);
}

int SetFixedSize(VaultHandle& handle, uint32_t page_count, const VaultProgress& progress) {
  VaultBitmap& bitmap = *handle.mount->bitmap;
  if (int error = VaultTxManagerFinishCommits(*handle.mount->transactions)) return error;
  if (int error = VaultBitmapResize(bitmap, page_count, progress)) return error;
  const uint32_t total = VaultBitmapCounts(bitmap).total;
  VaultBitmapSetBounds(bitmap, total, total);
  return 0;
}

}  // namespace

void VaultUseFileIo(VaultHandle& handle) {
  handle.io = std::make_unique<FileIo>(VaultOsDisk(handle.options.owner_only));
  handle.io_mode = IoMode::kDiskFile;
}

void VaultUseSplitIo(VaultHandle& handle, uint32_t part_size, PartNamer namer) {
  handle.io = std::make_unique<VaultPartFileSet>(part_size, std::move(namer));
  handle.io_mode = IoMode::kPartFiles;
  handle.part_size = part_size;
}

int VaultUseMemoryIo(VaultHandle& handle, uint32_t page_size) {
  std::unique_ptr<VaultMemoryImage> image;
  if (int error = VaultMemoryImage::Create(page_size, kMemoryChunk, &image)) return error;
  handle.io = std::move(image);
  handle.io_mode = IoMode::kMemory;
  handle.space_query = {.is_enabled = true};
  return 0;
}

int VaultCreate(const FormatRequest& request, const VaultOptions& options, HandleOwner* handle) {
  return Create(request, options, nullptr, handle);
}

int VaultCreateCallbacks(const FormatRequest& request, const VaultOptions& options,
                         const VaultUserIoCallbacks& callbacks, HandleOwner* handle) {
  return Create(request, options, &callbacks, handle);
}

int VaultOpen(const OpenRequest& request, const VaultOptions& options, HandleOwner* handle) {
  HandleOwner made = VaultCreateHandle(options);
  VaultUseFileIo(*made);
  int error = VaultOpenHandle(*made, request);
  return Finish(std::move(made), error, handle);
}

int VaultOpenCallbacks(const OpenRequest& request, const VaultOptions& options,
                       const VaultUserIoCallbacks& callbacks, HandleOwner* handle) {
  HandleOwner made = VaultCreateHandle(options);
  VaultSetCallbacks(*made, callbacks);
  int error = VaultOpenHandle(*made, request);
  return Finish(std::move(made), error, handle);
}

int VaultFormatFixedSize(const FormatRequest& request, uint64_t size, const VaultProgress& progress,
                         const VaultUserIoCallbacks* callbacks) {
  if (int error = VaultCheckPageSize(request.page_size)) return error;
  if (size / request.page_size > UINT32_MAX) return VaultError::kInvalidParameter;
  FormatRequest fixed = request;
  fixed.overwrite = true;
  fixed.recognition = true;
  fixed.prepare = [&](VaultHandle& made) {
    return SetFixedSize(made, static_cast<uint32_t>(size / request.page_size), progress);
  };
  HandleOwner handle = VaultCreateHandle(kForLooking);
  if (int error = UsePlace(*handle, request.part_size, callbacks)) return error;
  if (int error = VaultFormat(*handle, fixed)) return error;
  return VaultCloseAndFree(std::move(handle));
}

int VaultOpenMemory(const FormatRequest& request, const VaultOptions& options, HandleOwner* handle) {
  HandleOwner made = VaultCreateHandle(options);
  if (int error = VaultUseMemoryIo(*made, request.page_size)) return error;
  int error = 0;
  if (request.name.empty()) {
    error = VaultFormat(*made, request);
  } else {
    error = static_cast<VaultMemoryImage&>(*made->io).Load(request.name);
    if (error == 0) error = VaultOpenHandle(*made, {.name = request.name});
  }
  return Finish(std::move(made), error, handle);
}

int VaultSaveMemory(VaultHandle& handle, const std::u16string& file, bool final) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (handle.io_mode != IoMode::kMemory) return VaultError::kInvalidParameter;
  // The file holds a container that was closed, so the image has to be one for the moment.
  if (int error = VaultStopWork(handle)) return error;
  if (int error = handle.mount->Stop()) return error;
  const int saved = static_cast<VaultMemoryImage&>(*handle.io).Save(file);
  if (saved == 0 && final) return VaultClose(handle);
  handle.mount.reset();
  handle.is_open = false;
  const std::u16string name = handle.name;
  int opened = VaultOpenHandle(handle, {.name = name});
  return saved != 0 ? saved : opened;
}

int VaultCheckFile(const std::u16string& name, VaultInfo* info) {
  HandleOwner handle = VaultCreateHandle(kForLooking);
  VaultUseFileIo(*handle);
  return Look(*handle, name, info);
}

int VaultCheckFileCallbacks(const std::u16string& name, const VaultUserIoCallbacks& callbacks,
                            VaultInfo* info) {
  HandleOwner handle = VaultCreateHandle(kForLooking);
  VaultSetCallbacks(*handle, callbacks);
  return Look(*handle, name, info);
}

int VaultGetInfo(VaultHandle& handle, VaultInfo* info) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  const HeaderPage header = handle.mount->container->Header();
  std::u16string label;
  for (uint32_t i = 0; i < kLabelUnits; ++i) {
    const char16_t unit = header.Get<char16_t>(HeaderOffset::kLabel + 2 * i);
    if (unit == 0) break;
    label.push_back(unit);
  }
  *info = {.page_size = header.size(),
           .part_size = header.Get32(HeaderOffset::kPartPages) * header.size(),
           .random_value = header.Get32(HeaderOffset::kRandomValue),
           .state = VaultGetStateFlags(handle),
           .name_limit = header.Get<uint16_t>(HeaderOffset::kNameLimit),
           .encryption_mode = header.Get<uint8_t>(HeaderOffset::kEncryptionMode),
           .separator = handle.options.separator,
           .last_write = header.Get<uint64_t>(HeaderOffset::kLastWrite),
           .label = std::move(label)};
  return 0;
}

uint32_t VaultGetStateFlags(VaultHandle& handle) {
  if (!handle.is_open) return 0;
  const struct {
    bool is_set;
    uint32_t flag;
  } flags[] = {
      {handle.read_only, VaultState::kReadOnly},
      {handle.options.name_case == 1, VaultState::kCaseSensitive},
      {handle.options.name_case == 2, VaultState::kCaseInsensitiveLookup},
      {handle.options.full_journaling, VaultState::kFullJournaling},
      {handle.options.journaling, VaultState::kJournaling},
      {handle.options.update_access_time, VaultState::kUpdateAccessTime},
      {handle.options.os_caching, VaultState::kOsCaching},
      {handle.mount->accessible, VaultState::kAccessible},
      {handle.space_query.is_enabled, VaultState::kSpaceQuery},
  };
  uint32_t state = handle.mount->container->Header().Get32(HeaderOffset::kFlags) & 0xFFFF;
  for (const auto& row : flags)
    if (row.is_set) state |= row.flag;
  return state;
}

}  // namespace tarn::vault
