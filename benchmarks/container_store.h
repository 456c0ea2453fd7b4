// Files in a container.
#pragma once

#include "plain_store.h"
#include "vault/entries/directory.h"
#include "vault/paths/files.h"
#include "vault/paths/path_walk.h"
#include "vault/paths/tags.h"
#include "vault/upkeep/keys.h"

// All threads share one handle, so the thread numbers that FileStore passes are ignored. Cool
// replaces that handle and must not run beside other calls; TakeTurn calls it before it starts its
// threads.
class ContainerStore : public FileStore {
 public:
  ContainerStore(const std::filesystem::path& folder, uint32_t page_size, uint8_t cipher)
      : path_(folder / "box") {
    Check("create", VaultCreate({.name = path_.u16string(), .page_size = page_size}, {}, &handle_));
    // Called for each container, also with cipher 0, which is what the ones without encryption
    // pass.
    Check("encrypt", VaultSetEncryption(*handle_, cipher, kPassword));
  }
  ~ContainerStore() override { Check("close", VaultCloseAndFree(std::move(handle_))); }

  void Add(int, int file, const Bytes& bytes) override {
    tarn::vault::StreamOwner stream;
    size_t count = 0;
    Check("make", VaultOpenFileByPath(*handle_, Name(file), {.made_at_flush = true}, &stream));
    Check("write", VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count));
    // Closed by hand and not left to the owner's destructor, so that an error that shows only at
    // closing reaches Check.
    Check("close", VaultStreamClose(std::move(stream)));
  }
  void Tag(int, int file, uint32_t value) override {
    // A view of the four bytes of value in the machine's own order; it is valid only during this
    // call.
    const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(&value), sizeof value);
    Check("tag", VaultSetFileTag(*handle_, Name(file), 1, bytes));
  }
  void Delete(int, int file) override { Check("delete", VaultDeleteFile(*handle_, Name(file))); }
  int Count() override {
    int count = 0;
    // Counts one entry and returns 0 through the comma operator.
    const auto add = [&count](uint32_t, const std::u16string&, bool*) { return ++count, 0; };
    // The listing needs a transaction, which VaultReadTree hands to the function it is given.
    Check("list", VaultReadTree(*handle_, [&](tarn::vault::VaultTx& tx) {
            return VaultDirList(*handle_->entries, tx, handle_->entries->settings.root, {}, add);
          }));
    return count;
  }
  std::unique_ptr<OpenedFile> Open(int, int file) override {
    auto opened = std::make_unique<File>();
    // Opened for writing in any case, since the same File serves Read and Write.
    Check("open", VaultOpenFileEx(*handle_, Name(file), {.writes = true}, {}, &opened->stream));
    return opened;
  }
  void Cool() override {
    // The handle goes first, so that nothing it holds in memory can answer the reads that follow;
    // then the file is cooled and opened anew.
    Check("close", VaultCloseAndFree(std::move(handle_)));
    CoolFile(path_);
    Check("open", VaultOpen({.name = path_.u16string()}, {}, &handle_));
    // The new handle knows nothing of the old one's password, so it must be given again, the same
    // as in the constructor.
    Check("unlock", VaultChangePassword(*handle_, kPassword));
  }

 private:
  struct File : OpenedFile {
    void Read(uint64_t offset, Bytes* piece) override {
      size_t count = 0;
      Check("read", VaultStreamReadAt(*stream, offset, piece->data(), piece->size(), &count));
    }
    void Write(uint64_t offset, const Bytes& piece) override {
      size_t count = 0;
      Check("write", VaultStreamWriteAt(*stream, offset, piece.data(), piece.size(), &count));
      // Keeps the promise that a write is on the disk when the call returns, and so belongs to the
      // measured time.
      Check("flush", VaultStreamFlush(*stream));
    }
    tarn::vault::StreamOwner stream;
  };

  static constexpr uint8_t kPassword[] = {'p', 'w'};
  // Decimal digits are ASCII, so widening each character gives valid UTF-16: 12 becomes u"12".
  static std::u16string Name(int file) {
    const std::string name = std::to_string(file);
    return {name.begin(), name.end()};
  }

  const std::filesystem::path path_;
  tarn::vault::HandleOwner handle_;
};
