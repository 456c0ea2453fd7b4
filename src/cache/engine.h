// One open cache: its container, the files in it, and the calls that the component passes on. Each call logs and returns the
// errors that an application sees.
//
//   auto engine = std::make_shared<CacheEngine>(core.Settings(), core);
//   if (int error = engine->Open(key, is_case_sensitive)) return error;
//   …
//   int error = engine->Close(FlushMode::kNone, PurgeMode::kNone);
//
// Any thread may call, but the owner sees to it that one opens or closes, and not in an event of this cache.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "cache/base/operation_count.h"
#include "cache/blocks/open_cache.h"
#include "cache/control.h"
#include "cache/files/cached_file.h"

namespace tarn {

struct FileOpening {
  int64_t size = -1;  // -1: as it is
  bool is_local = false;
  int32_t read_block_size = 0;  // 0: the cache's setting
  int32_t write_block_size = 0;
  int64_t prefetch_size = 0;  // -1: all
  int64_t context = 0;
};

// A part of the application's buffer, and where it is in the file.
template <typename Byte>
struct FileTransfer {
  int64_t position = 0;
  std::span<Byte> buffer;
  int32_t index = 0;
  int32_t count = 0;
};

class CacheEngine {
 public:
  using FilePtr = std::shared_ptr<CachedFile>;

  CacheEngine(const CacheSettings& settings, CacheCallbacks& callbacks);
  ~CacheEngine();

  [[nodiscard]] int Open(const std::u16string& key, bool is_case_sensitive);
  // Goes on in every case, and returns the first failure.
  [[nodiscard]] int Close(FlushMode flush, PurgeMode purge);
  bool IsOpen() const { return is_open_; }  // for the owner

  OpenCache& cache() { return cache_; }
  CacheControl& control() { return control_; }
  // In the order of their ids.
  std::vector<FilePtr> Files() const;
  std::vector<FilePtr> FilesInMemory() const;
  // Files that the backend has, and with the flags also those with changes that it lacks, and local ones.
  using ClearProgress =
      std::function<bool(int64_t done, int64_t total)>;  // false ends it; the total is -1 at first
  [[nodiscard]] int Clear(bool with_changed, bool with_local, const ClearProgress& progress);
  // The ids of all files that one of the bits selects, of all with 0.
  struct FileFilter {
    enum : int32_t {
      kChanged = 0x1,  // has changes that the backend lacks
      kUnchanged = 0x2,
      kLocal = 0x4,
      kOrphan = 0x8,  // as kChanged
      kPinned = 0x10,
    };
  };
  [[nodiscard]] int EnumerateFiles(int32_t filter, std::vector<std::u16string>* ids);
  [[nodiscard]] int GetStatistics(CacheStatistics* statistics);
  bool HasUnflushedFiles();  // among the closed ones
  int64_t SurplusStorage();  // bytes in use beyond the limit; 0 for none
  // As CachedFile::Delete.
  [[nodiscard]] int DeleteFile(const FilePtr& file, const std::function<bool()>& may_go = nullptr,
                               IdCount since = kAnyId);

  // file_methods.cpp: one file, by its id.
  [[nodiscard]] int OpenFile(const std::u16string& id, const FileOpening& opening);
  [[nodiscard]] int CloseFile(const std::u16string& id);  // as the settings say
  [[nodiscard]] int CloseFile(const std::u16string& id, FlushMode flush, PurgeMode purge);
  [[nodiscard]] int DeleteFile(const std::u16string& id);
  [[nodiscard]] int PurgeFile(const std::u16string& id);
  [[nodiscard]] int FlushFile(const std::u16string& id, FlushCall call, int32_t delay, FlushStatus* status);
  [[nodiscard]] int TouchFile(const std::u16string& id, int64_t position, int32_t size, bool flushes);
  [[nodiscard]] int ReadFile(const std::u16string& id, const FileTransfer<uint8_t>& transfer,
                             bool* is_complete);
  [[nodiscard]] int WriteFile(const std::u16string& id, const FileTransfer<const uint8_t>& transfer);

  [[nodiscard]] int FileExists(const std::u16string& id, bool* exists);
  [[nodiscard]] int GetFilePinned(const std::u16string& id, bool* is_pinned);
  [[nodiscard]] int SetFilePinned(const std::u16string& id, bool is_pinned);
  [[nodiscard]] int GetFileSize(const std::u16string& id, int64_t* size);
  [[nodiscard]] int SetFileSize(const std::u16string& id, int64_t size, int32_t read_block_size,
                                int32_t write_block_size, bool keeps_tail);
  [[nodiscard]] int GetFileStatus(const std::u16string& id, int32_t query, bool* answer);
  [[nodiscard]] int ChangeFileId(const std::u16string& id, const std::u16string& new_id);
  [[nodiscard]] int ResetErrors(const std::u16string& id);  // an empty one stands for the backend's

  // The application's tags. kInvalidValue for changing one of the cache's own.
  [[nodiscard]] int FileTagExists(const std::u16string& id, uint16_t tag, bool* exists);
  [[nodiscard]] int GetFileTag(const std::u16string& id, uint16_t tag, std::vector<uint8_t>* value);
  [[nodiscard]] int GetFileTagSize(const std::u16string& id, uint16_t tag, uint32_t* size);
  [[nodiscard]] int SetFileTag(const std::u16string& id, uint16_t tag, std::span<const uint8_t> value);
  [[nodiscard]] int DeleteFileTag(const std::u16string& id, uint16_t tag);

 private:
  using IdOrder = bool (*)(const std::u16string&, const std::u16string&);
  using FileMap = std::map<std::u16string, FilePtr, IdOrder>;

  [[nodiscard]] int CheckSettings(const std::u16string& key) const;
  [[nodiscard]] int OpenContainer(const std::u16string& key, bool is_case_sensitive);
  [[nodiscard]] int LoadFiles(bool is_case_sensitive);
  [[nodiscard]] int LoadFile(const std::u16string& folder, FilePtr* file);  // null for one that nobody knows
  bool HasNeededFiles();
  [[nodiscard]] int DropAllFiles();
  int64_t UsedStorage();  // bytes; 0 when nobody can say

  // file_ids.cpp: which file has an id.
  struct FoundFile {
    FilePtr ptr;  // null for none
    IdCount since = 0;
    CachedFile* operator->() const { return ptr.get(); }
    // After it was asked something: the answer, unless that may be from after it got another id.
    int Told(int answer) const { return ptr->IsMeant(since) ? answer : kOtherId; }
  };
  FoundFile Find(const std::u16string& id) const;
  // A new file; kOtherId when another one has the id, or may have got it meanwhile.
  [[nodiscard]] int Add(const std::u16string& id, const FilePtr& file);
  void Forget(const std::u16string& id, const FilePtr& file);
  [[nodiscard]] int GiveId(const FoundFile& file, const std::u16string& id, const std::u16string& new_id);
  [[nodiscard]] int ClaimId(const FoundFile& file, const std::u16string& new_id, FilePtr* claimant);

  // kOtherId when the file has got another id before all was done.
  [[nodiscard]] int OpenNow(const std::u16string& id, const FileOpening& opening);
  // The file of an opening, which may be a new one.
  [[nodiscard]] int FindOrAdd(const std::u16string& id, const FileOpening& opening, FoundFile* file);
  [[nodiscard]] int OpenFound(const FoundFile& file, const FileOpening& opening);

  // Calls work(file) for the file of that id. After kOtherId it looks again who has that.
  template <typename Work>
  int WithFile(const std::u16string& id, int error_if_absent, const Work& work);
  template <typename Work>
  int WithOpenFile(const std::u16string& id, int error_if_absent, const Work& work);

  OpenCache cache_;
  OperationCount calls_;
  bool is_open_ = false;  // the owner's
  int64_t opened_ = 0;    // seconds since 1970
  std::atomic<bool> knows_all_changes_{false};

  mutable CacheRwLock lock_{LockPlace::kDictionary};  // guards the maps, not the files in them
  FileMap files_;
  FileMap claimed_;  // by ids that they get as soon as the container has them; nobody else does meanwhile

  CacheControl control_{*this};
};

}  // namespace tarn
