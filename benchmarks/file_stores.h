// Where files can be kept: in a folder, in a container, in a database. Every change is on the disk when its call
// returns, and whatever fails ends the program.
//
//   std::unique_ptr<FileStore> store = MakeStore(kind, folder);
//   store->Add(thread, 1, bytes);
//   store->Open(thread, 1)->Read(0, &piece);
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline void Check(const char* what, int error) {
  if (error == 0) return;
  std::fprintf(stderr, "%s: %d\n", what, error);
  std::exit(1);
}

class OpenedFile {
 public:
  virtual ~OpenedFile() = default;
  // Pieces of kBlockSize at multiples of it.
  virtual void Read(uint64_t offset, Bytes* piece) = 0;
  virtual void Write(uint64_t offset, const Bytes& piece) = 0;
};
constexpr uint32_t kBlockSize = 64 << 10;

// Threads are numbered; each works with files of its own.
class FileStore {
 public:
  virtual ~FileStore() = default;
  virtual void Add(int thread, int file, const Bytes& bytes) = 0;
  virtual void Tag(int thread, int file, uint32_t value) = 0;
  virtual void Delete(int thread, int file) = 0;
  virtual int Count() = 0;  // by a walk over all names
  virtual std::unique_ptr<OpenedFile> Open(int thread, int file) = 0;
  virtual void Cool() = 0;  // nothing stays in memory
};
