// Files in a folder of the disk.
#pragma once

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "file_stores.h"

// Has the system forget what it knows of a file's bytes.
inline void CoolFile(const std::filesystem::path& path) {
  const int file = open(path.c_str(), O_RDONLY);
  // Check gets a value that is nonzero on failure. The kernel doesn't drop pages that are still
  // dirty, so the bytes are flushed before the advice. Offset 0 with length 0 covers the whole
  // file.
  Check("cool", fdatasync(file) != 0 || posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED) != 0);
  close(file);
}

class PlainStore : public FileStore {
 public:
  explicit PlainStore(const std::filesystem::path& folder) : folder_(folder) {}

  // As in the other overrides that take two numbers, the first is ignored and the second alone
  // names the file.
  void Add(int, int file, const Bytes& bytes) override {
    const int made = open(Path(file).c_str(), O_RDWR | O_CREAT, 0666);
    Check("write", write(made, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size()));
    Check("flush", fsync(made));  // of a new file this makes its name safe too
    close(made);
  }
  void Tag(int, int file, uint32_t value) override {
    const int tagged = open(Path(file).c_str(), O_RDWR);
    // The attribute is synced as well, so the time of a tag includes its way to the disk.
    Check("tag", fsetxattr(tagged, "user.tag", &value, sizeof value, 0) != 0 || fsync(tagged) != 0);
    close(tagged);
  }
  void Delete(int, int file) override {
    Check("delete", unlink(Path(file).c_str()));
    // Removing a name changes the folder and not the file, so it is the folder that must be synced
    // for the deletion to last.
    const int folder = open(folder_.c_str(), O_RDONLY);
    Check("flush", fsync(folder));
    close(folder);
  }
  int Count() override {
    int count = 0;
    for ([[maybe_unused]] const auto& file : std::filesystem::directory_iterator(folder_)) ++count;
    return count;
  }
  std::unique_ptr<OpenedFile> Open(int, int file) override { return std::make_unique<File>(Path(file)); }
  void Cool() override {
    for (const auto& file : std::filesystem::directory_iterator(folder_)) CoolFile(file.path());
  }

 private:
  class File : public OpenedFile {
   public:
    explicit File(const std::string& path) : file_(open(path.c_str(), O_RDWR)) {}
    ~File() override { close(file_); }
    void Read(uint64_t offset, Bytes* piece) override {
      Check("read", pread(file_, piece->data(), piece->size(), static_cast<off_t>(offset)) < 0);
    }
    void Write(uint64_t offset, const Bytes& piece) override {
      Check("write", pwrite(file_, piece.data(), piece.size(), static_cast<off_t>(offset)) < 0);
      // The write returns only once the bytes are on the disk. The read above takes its own
      // offset, so neither depends on a file position.
      Check("flush", fdatasync(file_));
    }

   private:
    const int file_;
  };

  std::string Path(int file) const { return folder_ / std::to_string(file); }

  const std::filesystem::path folder_;
};
