// A folder of files that remembers what was done to it, and shows what a power cut at any moment could leave.
//
// Names change in the order in which they were changed, as far as the disk got; they are safe once the folder, or
// a file that was made in it, is flushed. Sectors of a file behave as in crash_store.h.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "vault/base/os.h"
#include "vault/crash_store.h"
#include "vault/handle/handle_state.h"
#include "vault/io/file_io.h"
#include "vault/io/part_files.h"

namespace tarn::vault::test {

using FolderImage = std::map<std::u16string, DiskBytes>;

class CrashFolder : public VaultOsFiles {
 public:
  explicit CrashFolder(const FolderImage& image = {}) {
    for (const auto& [name, bytes] : image) {
      names_[name] = files_.size();
      files_.push_back(std::make_shared<CrashDisk>(bytes));
    }
    StartLog();
  }

  // The process was killed after that many events. The next one finds everything, the disk perhaps nothing of it.
  std::unique_ptr<CrashFolder> AfterKill(size_t events) const {
    auto left = std::make_unique<CrashFolder>();
    std::vector<size_t> file_events(files_.size());
    left->names_ = left->safe_names_ = safe_names_;
    for (size_t i = 0; i < events; ++i) {
      const Event& event = log_[i];
      if (event.kind == Event::kFile) file_events[event.file] = event.count;
      if (event.kind == Event::kNames) left->names_ = event.names;
      if (event.kind == Event::kNamesFlushed) left->safe_names_ = left->names_;
    }
    for (size_t number = 0; number < files_.size(); ++number) {
      PowerCuts cuts(*files_[number]);
      cuts.MoveTo(file_events[number]);
      left->files_.push_back(cuts.AfterKill(events % 2 != 0));
      left->log_.push_back({Event::kFile, number, left->files_.back()->EventCount()});
    }
    left->LogNames();
    return left;
  }

  CrashDisk& Disk(const std::u16string& name) { return *files_[names_.at(name)]; }

  void StartLog() {
    log_.clear();
    safe_names_ = names_;
    for (const auto& file : files_) file->StartLog();
  }
  size_t EventCount() const { return log_.size(); }
  bool Has(const std::u16string& name) const { return names_.contains(name); }

  // What is left when the power fails after that many events.
  FolderImage Image(size_t events, uint64_t seed) const {
    Dice dice(seed * 1000003 + events);
    std::vector<Names> possible = {safe_names_};
    std::vector<size_t> file_events(files_.size());
    for (size_t i = 0; i < events; ++i) {
      const Event& event = log_[i];
      if (event.kind == Event::kFile) file_events[event.file] = event.count;
      if (event.kind == Event::kNames) possible.push_back(event.names);
      if (event.kind == Event::kNamesFlushed) possible = {possible.back()};
    }
    FolderImage image;
    for (const auto& [name, file] : possible[dice.Roll(static_cast<uint32_t>(possible.size()))]) {
      PowerCuts cuts(*files_[file]);
      cuts.MoveTo(file_events[file]);
      image[name] = cuts.Image(seed == 0 ? Leftover::kNothing : PowerCuts::SomeSectors(dice.Roll(1000)));
    }
    return image;
  }

  int Open(const std::u16string& name, bool*, FileOwner* file) override {
    auto found = names_.find(name);
    if (found == names_.end()) return platform::SystemError::kFileNotFound;
    *file = std::make_unique<File>(*this, found->second, false);
    return 0;
  }
  int CreateNew(const std::u16string& name, FileOwner* file) override {
    if (Has(name)) return platform::SystemError::kFileExists;
    names_[name] = files_.size();
    files_.push_back(std::make_shared<CrashDisk>());
    LogNames();
    *file = std::make_unique<File>(*this, files_.size() - 1, true);
    return 0;
  }
  int Delete(const std::u16string& name) override {
    if (names_.erase(name) == 0) return platform::SystemError::kFileNotFound;
    LogNames();
    return 0;
  }
  int Rename(const std::u16string& from, const std::u16string& to, bool replace) override {
    if (!replace && Has(to)) return platform::SystemError::kFileExists;
    names_[to] = names_.at(from);
    names_.erase(from);
    LogNames();
    return 0;
  }
  int FlushFolderOf(const std::u16string&) override {
    log_.push_back({Event::kNamesFlushed});
    return 0;
  }

 private:
  using Names = std::map<std::u16string, size_t>;  // and the numbers of their files

  struct Event {
    enum Kind { kFile, kNames, kNamesFlushed } kind;
    size_t file = 0;
    size_t count = 0;  // events of the file's own by then
    Names names = {};
  };

  class File : public VaultOsFile {
   public:
    File(CrashFolder& folder, size_t number, bool is_new)
        : folder_(folder), number_(number), is_new_(is_new) {}
    int Read(uint64_t offset, void* buffer, size_t length) override {
      return Disk().Read(offset, buffer, static_cast<uint32_t>(length));
    }
    int Write(uint64_t offset, const void* data, size_t length) override {
      return Log(Disk().Write(offset, data, static_cast<uint32_t>(length)));
    }
    int GetSize(uint64_t* size) override {
      *size = Disk().Size();
      return 0;
    }
    int SetSize(uint64_t size) override { return Log(Disk().SetSize(size)); }
    int Flush() override {
      int error = Log(Disk().Flush());
      if (is_new_) folder_.log_.push_back({Event::kNamesFlushed});
      is_new_ = false;
      return error;
    }
    int Close() override { return 0; }

   private:
    CrashDisk& Disk() { return *folder_.files_[number_]; }
    int Log(int error) {
      folder_.log_.push_back({Event::kFile, number_, Disk().EventCount()});
      return error;
    }

    CrashFolder& folder_;
    const size_t number_;
    bool is_new_;
  };

  void LogNames() { log_.push_back({.kind = Event::kNames, .names = names_}); }

  Names names_;
  Names safe_names_;
  std::vector<std::shared_ptr<CrashDisk>> files_;
  std::vector<Event> log_;
};

// A container in files of the folder.
inline constexpr uint32_t kPartSize = 8 * 512;

inline HandleOwner MakeHandle(CrashFolder& folder, bool in_parts) {
  HandleOwner handle = VaultCreateHandle({});
  if (in_parts)
    VaultUseIo(*handle, std::make_unique<VaultPartFileSet>(kPartSize, NumberedPartName, folder));
  else
    VaultUseIo(*handle, std::make_unique<FileIo>(folder));
  if (in_parts) handle->io_mode = IoMode::kPartFiles;
  return handle;
}

}  // namespace tarn::vault::test
