// Where the bytes of a container live. The storage handle reaches them through these eight operations and
// nothing else, so a container can be a file, a run of part files, a piece of memory, or whatever an
// application makes of its callbacks.
//
// Reads, writes and the size are asked for by several threads at once; the other operations by one.
// Every operation returns 0, a VaultError or a platform error. A read or write moves all bytes or fails.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace tarn::vault {

class VaultIo {
 public:
  virtual ~VaultIo() = default;

  // Makes an empty container. One that exists is replaced only when `overwrite` is set.
  [[nodiscard]] virtual int Create(const std::u16string& name, bool overwrite) = 0;

  // The new container is complete and flushed. Until then a store may keep it apart, so that a failure or a power
  // cut leaves no half of one; a close without this call gives it up.
  [[nodiscard]] virtual int EndCreate() { return 0; }

  // Turns `read_only` on when the container can only be read.
  [[nodiscard]] virtual int Open(const std::u16string& name, bool* read_only) = 0;

  [[nodiscard]] virtual int Close() = 0;

  // When this returns 0, every write and size change that had ended before the call survives a power cut.
  // After an error nobody can say which of them do.
  [[nodiscard]] virtual int Flush() = 0;

  [[nodiscard]] virtual int GetSize(uint64_t* size) = 0;
  [[nodiscard]] virtual int SetSize(uint64_t size) = 0;
  [[nodiscard]] virtual int Read(uint64_t offset, void* buffer, uint32_t length) = 0;
  [[nodiscard]] virtual int Write(uint64_t offset, const void* data, uint32_t length) = 0;

  // Grows by zeros that take no room, if the store can.
  virtual bool Lengthen(uint64_t /*size*/) { return false; }
  // Puts zeros there by giving the room back, if the store can. Who will write there again, and can't have that fail,
  // reserves it before; kDiskFull when there is none.
  virtual bool MakeHole(uint64_t /*offset*/, uint64_t /*length*/) { return false; }
  [[nodiscard]] virtual int Reserve(uint64_t /*offset*/, uint64_t /*length*/) { return 0; }

  // All this will be read soon, by several calls.
  virtual void WillRead(uint64_t /*offset*/, uint64_t /*length*/) {}

  // Reads into several buffers, one behind the other, if the store does that in one go.
  virtual bool TryRead(uint64_t /*offset*/, std::span<const std::span<uint8_t>> /*buffers*/) { return false; }

  // Whether pages must be written whole; else the engine writes only the pieces of a page that changed.
  virtual bool WholePagesOnly() const { return false; }
};

}  // namespace tarn::vault
