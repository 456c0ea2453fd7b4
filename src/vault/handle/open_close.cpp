#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/entries/directory.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/io/file_io.h"
#include "vault/pages/recovery.h"

namespace tarn::vault {

namespace {

int BindName(VaultHandle& handle, const std::u16string& name) {
  handle.name = name;
  return IsOnDisk(handle) && !name.empty() ? VaultOsFolderOfPath(name, &handle.folder) : 0;
}

void StartWork(VaultHandle& handle) {
  handle.is_open = true;
  handle.compaction->StartThread();
}

// Closes what an operation that fails has opened.
class CloseUnlessDone {
 public:
  explicit CloseUnlessDone(VaultHandle& handle) : handle_(&handle) {}
  ~CloseUnlessDone() {
    if (handle_ == nullptr) return;
    (void)VaultStopWork(*handle_);
    handle_->is_open = false;
    handle_->entries.reset();
    handle_->mount.reset();
    handle_->compaction.reset();
    (void)handle_->io->Close();  // the error that led here is the one to report
  }
  int Done() {
    handle_ = nullptr;
    return 0;
  }

 private:
  VaultHandle* handle_;
};

VaultTreeDescriptor DescribeNames(const HeaderPage& header) {
  return VaultDescribeTree(header.size(), header.Get<uint16_t>(HeaderOffset::kNameLimit));
}

// A higher tree needs more room to change in, so more pages are kept for that.
int NoteTreeHeight(VaultMount& mount, uint32_t height) {
  if (height <= mount.container->Header().Get<uint16_t>(HeaderOffset::kTreeHeight)) return 0;
  mount.container->ChangeHeader(
      [height](HeaderPage& header) { header.Set(HeaderOffset::kTreeHeight, static_cast<uint16_t>(height)); });
  return VaultBitmapSetReserve(*mount.bitmap, mount.container->Header().Reserve());
}

int Mount(VaultHandle& handle, HeaderPage header, uint32_t header_page, PageCipherPtr cipher = nullptr) {
  std::copy_n(header.bytes() + HeaderOffset::kIdentifier, handle.crypt.identifier.size(),
              handle.crypt.identifier.begin());
  VaultTreeDescriptor names = DescribeNames(header);
  handle.descriptors = DescribePages(names);
  const bool has_own_types = handle.page_types != PageTypes{};
  handle.mount = std::make_unique<VaultMount>();
  VaultMount& mount = *handle.mount;
  if (int error = mount.Start(
          *handle.io,
          {.header = std::move(header),
           .header_page = header_page,
           .read_only = handle.read_only,
           .journaling = handle.options.journaling || handle.options.full_journaling,
           .page_types = has_own_types ? handle.page_types : handle.descriptors.by_type,
           .page_moved = [&handle](uint8_t, uint32_t from,
                                   uint32_t to) { VaultEntryTableRelocate(*handle.entries, from, to); },
           .cipher = std::move(cipher)}))
    return error;
  names.node_created = [&mount](uint32_t level) { return NoteTreeHeight(mount, level + 1); };
  handle.entries = std::make_shared<VaultEntryTable>(
      EntryTableSettings{.transactions = mount.transactions.get(),
                         .names = std::move(names),
                         .name_case = static_cast<NameCase>(handle.options.name_case),
                         .root = RootPage(handle),
                         .keeps_access_times = handle.options.update_access_time && !handle.read_only,
                         .free_data =
                             [](VaultTx& tx, uint32_t root, const SizeRecord& size) {
                               DataIndex data{.root = root, .pages = size.pages, .held = size.held_pages};
                               return VaultDataSetSize(tx, &data, 0);
                             },
                         .when_idle = [&handle] { handle.compaction->WhenIdle(); }});
  handle.compaction = std::make_unique<AutoCompaction>(handle);
  return 0;
}

// Its page is always the one after the first bitmap page, and never encrypted.
int MakeRootFolder(VaultMount& mount) {
  return VaultRunInTransaction(*mount.transactions, [](VaultTx& tx) {
    uint32_t root = 0;
    return VaultEntryCreate(tx, {.attributes = EntryAttribute::kDirectory, .mode = 040777},
                            PageType::kRecords | PageType::kPlain, &root);
  });
}

int WriteFirstPages(VaultHandle& handle, const FormatRequest& request, HeaderPage* header,
                    uint32_t* header_page) {
  const uint32_t page_size = request.page_size;
  handle.recognition.reset();
  if (request.recognition) handle.recognition = VaultInitRecognitionRecord(page_size);
  *header_page = handle.recognition ? handle.recognition->HeaderAt() / page_size : 0;
  HeaderRequest wanted{.page_size = page_size,
                       .header_page = *header_page,
                       .part_pages = static_cast<uint32_t>(request.part_size / page_size),
                       .name_limit = request.name_limit};
  if (!request.label.empty()) wanted.label = request.label;
  if (int error = VaultWriteHeader(wanted, header)) return error;
  if (int error = handle.io->SetSize(uint64_t{*header_page + 1} * page_size)) return error;
  if (*header_page != 0) {
    std::vector<uint8_t> page(page_size);
    std::copy_n(handle.recognition->bytes, kRecognitionSize, page.data());
    if (int error = handle.io->Write(0, page.data(), page_size)) return error;
  }
  return handle.io->Write(uint64_t{*header_page} * page_size, header->bytes(), page_size);
}

int ReadHeader(VaultHandle& handle, HeaderPage* header, uint32_t* header_page) {
  uint64_t size = 0;
  if (int error = handle.io->GetSize(&size)) return error;
  if (size < kSmallestPage) return VaultError::kNotAVault;
  HeaderPage first(kSmallestPage);
  if (int error = handle.io->Read(0, first.bytes(), kSmallestPage)) return error;
  VaultRecognitionRecord record;
  std::copy_n(first.bytes(), kRecognitionSize, record.bytes);
  handle.recognition.reset();
  uint64_t offset = 0;
  if (VaultCheckRecognitionRecord(record)) {
    handle.recognition = record;
    offset = record.HeaderAt();
    if (size < offset + kSmallestPage) return VaultError::kNotAVault;
    if (int error = handle.io->Read(offset, first.bytes(), kSmallestPage)) return error;
  }
  if (int error = VaultCheckHeader(first, false)) return error;
  const uint32_t page_size = first.Get32(HeaderOffset::kPageSize);
  if (offset % page_size != 0) return VaultError::kInvalidParameter;
  if (size < offset + page_size) return VaultError::kNotAVault;
  HeaderPage whole(page_size);
  if (int error = handle.io->Read(offset, whole.bytes(), page_size)) return error;
  if (int error = VaultCheckHeader(whole, true)) return error;
  *header = std::move(whole);
  *header_page = static_cast<uint32_t>(offset / page_size);
  return 0;
}

int UseParts(VaultHandle& handle, const HeaderPage& header) {
  const uint64_t part_size = uint64_t{header.Get32(HeaderOffset::kPartPages)} * header.size();
  if (part_size == 0 || handle.io_mode == IoMode::kPartFiles) return 0;
  if (handle.io_mode != IoMode::kDiskFile || part_size > UINT32_MAX) return VaultError::kNotAVault;
  FileOwner first = static_cast<FileIo&>(*handle.io).TakeFile();
  auto parts = std::make_unique<VaultPartFileSet>(static_cast<uint32_t>(part_size));
  const int error = parts->OpenRest(handle.name, std::move(first), handle.read_only);
  handle.io = std::move(parts);
  handle.io_mode = IoMode::kPartFiles;
  handle.part_size = static_cast<uint32_t>(part_size);
  return error;
}

int FlushNewContainer(VaultMount& mount) {
  if (int error = VaultTxManagerFinishCommits(*mount.transactions)) return error;
  if (int error = VaultCacheFlushAll(*mount.cache)) return error;
  const BitmapCounts counts = VaultBitmapCounts(*mount.bitmap);
  if (int error =
          mount.container->WriteHeader([&counts](HeaderPage& header) { StoreBitmapCounts(counts, &header); }))
    return error;
  return mount.container->Barrier(BarrierPoint::kNewContainer);
}

}  // namespace

uint32_t RootPage(const VaultHandle& handle) {
  return VaultBitmapCounts(*handle.mount->bitmap).first_page + 1;
}

FileDataSettings DataSettings(VaultHandle& handle) {
  return {.page_size = handle.mount->container->page_size(),
          .journals_data = handle.options.full_journaling,
          .crypt = &handle.crypt,
          .compression = &handle.compression,
          .keys = &handle.file_keys};
}

void DeleteHandle::operator()(VaultHandle* handle) const {
  if (handle->is_open) (void)VaultClose(*handle);
  delete handle;
}

HandleOwner VaultCreateHandle(const VaultOptions& options) {
  HandleOwner handle(new VaultHandle);
  handle->options = options;
  if (options.name_case < 0 || options.name_case > 2) handle->options.name_case = 1;
  if (options.separator == 0) handle->options.separator = u'\\';
  handle->made_at = VaultNow();
  return handle;
}

int VaultFormat(VaultHandle& handle, const FormatRequest& request) {
  if (handle.is_open) return VaultError::kVaultOpen;
  if (handle.io == nullptr) return VaultError::kInvalidParameter;
  if (int error = VaultCheckPageSize(request.page_size)) return error;
  if (request.part_size % request.page_size != 0) return VaultError::kInvalidParameter;
  handle.read_only = false;
  if (int error = BindName(handle, request.name)) return error;
  if (int error = handle.io->Create(request.name, request.overwrite)) return error;
  CloseUnlessDone closer(handle);

  HeaderPage header;
  uint32_t header_page = 0;
  if (int error = WriteFirstPages(handle, request, &header, &header_page)) return error;
  const uint32_t reserve = header.Reserve();
  if (int error = Mount(handle, std::move(header), header_page)) return error;
  if (int error = MakeRootFolder(*handle.mount)) return error;
  if (int error = VaultBitmapSetReserve(*handle.mount->bitmap, reserve)) return error;
  StartWork(handle);
  if (request.prepare)
    if (int error = request.prepare(handle)) return error;
  if (int error = FlushNewContainer(*handle.mount)) return error;
  if (int error = handle.io->EndCreate()) return error;
  return closer.Done();
}

int VaultOpenHandle(VaultHandle& handle, const OpenRequest& request) {
  if (handle.is_open) return VaultError::kVaultOpen;
  if (handle.io == nullptr) return VaultError::kInvalidParameter;
  handle.read_only = request.read_only;
  if (int error = BindName(handle, request.name)) return error;
  if (int error = handle.io->Open(request.name, &handle.read_only)) return error;
  CloseUnlessDone closer(handle);

  HeaderPage header;
  uint32_t header_page = 0;
  if (int error = ReadHeader(handle, &header, &header_page)) return error;
  if (int error = UseParts(handle, header)) return error;
  if (int error = Mount(handle, std::move(header), header_page)) return error;
  if (!handle.read_only && handle.purges && handle.mount->accessible)
    if (int error = VaultPurgeUnlinked(*handle.entries)) return error;
  StartWork(handle);
  return closer.Done();
}

int VaultStopWork(VaultHandle& handle) {
  if (handle.compaction != nullptr) handle.compaction->StopThread();
  return handle.entries != nullptr ? VaultEntryTableStop(*handle.entries) : 0;
}

int VaultMountAgain(VaultHandle& handle, PageCipherPtr cipher) {
  if (int error = VaultStopWork(handle)) return error;
  HeaderPage header;
  uint32_t header_page = 0;
  if (int error = ReadHeader(handle, &header, &header_page)) return error;
  int error = Mount(handle, std::move(header), header_page, std::move(cipher));
  if (error == 0 && !handle.read_only && handle.purges) error = VaultPurgeUnlinked(*handle.entries);
  if (error == 0) {
    StartWork(handle);
    return 0;
  }
  // Whatever failed, the container waits for its key as before.
  handle.entries.reset();
  if (int failed = ReadHeader(handle, &header, &header_page)) return failed;
  const int failed = Mount(handle, std::move(header), header_page);
  return failed != 0 ? failed : error;
}

int VaultForgetCommits(VaultHandle& handle, const std::u16string& name) {
  bool read_only = false;
  if (int error = BindName(handle, name)) return error;
  if (int error = handle.io->Open(name, &read_only)) return error;
  CloseUnlessDone closer(handle);
  if (read_only) return VaultError::kReadOnly;
  HeaderPage header;
  uint32_t header_page = 0;
  if (int error = ReadHeader(handle, &header, &header_page)) return error;
  if (int error = UseParts(handle, header)) return error;
  header.ForgetCommits();
  // In the same write: whoever opens the container before the repair has ended has to hear of it.
  header.Set32(HeaderOffset::kFlags, header.Get32(HeaderOffset::kFlags) | kFlagDamaged);
  // As after a crash: the size of the file counts, whatever the header says.
  uint32_t marker = 0;
  if (int error = DrawOpenMarker(0, &marker)) return error;
  if (header.Get32(HeaderOffset::kOpenMarker) == 0) header.Set32(HeaderOffset::kOpenMarker, marker);
  if (int error = handle.io->Write(uint64_t{header_page} * header.size(), header.bytes(), header.size()))
    return error;
  return handle.io->Flush();
}

int VaultClose(VaultHandle& handle) {
  int error = VaultStopWork(handle);
  if (handle.mount != nullptr) {
    const int stopped = WithoutThrowing([&] { return handle.mount->Stop(); });
    if (error == 0) error = stopped;
  }
  handle.is_open = false;
  handle.entries.reset();
  handle.mount.reset();
  handle.compaction.reset();
  if (handle.io != nullptr) {
    const int closed = WithoutThrowing([&] { return handle.io->Close(); });
    if (error == 0) error = closed;
  }
  handle.io.reset();
  handle.io_mode = IoMode::kNone;
  handle.name.clear();
  handle.folder.clear();
  handle.space_query = {};
  handle.compact_percent.reset();
  return error;
}

int VaultCloseAndFree(HandleOwner handle) {
  return VaultClose(*handle);
}

int VaultGetFailure(VaultHandle& handle) {
  return handle.is_open ? handle.mount->container->failure() : int{VaultError::kVaultNotOpen};
}

int VaultRunInTransaction(VaultHandle& handle, const std::function<int(VaultTx&)>& work) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (!handle.mount->accessible) return VaultError::kInvalidPassword;
  return VaultRunInTransaction(*handle.mount->transactions, work);
}

void VaultUseIo(VaultHandle& handle, std::unique_ptr<VaultIo> io) {
  handle.io = std::move(io);
  handle.io_mode = IoMode::kOther;
}

void VaultSetCallbacks(VaultHandle& handle, const VaultUserIoCallbacks& callbacks) {
  handle.io = std::make_unique<CallbackIo>(callbacks);
  handle.io_mode = IoMode::kCallbacks;
  handle.options.os_caching = false;
}

}  // namespace tarn::vault
