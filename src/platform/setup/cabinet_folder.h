// The contents of one folder of a cabinet, which its files share: blocks of at most 32 KiB, each for itself or packed with
// what came before in mind.
#pragma once

#include <zlib.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/files/files.h"

namespace tarn::platform {

enum class CabinetPacking : uint16_t { kStored = 0, kMsZip = 1 };

struct CabinetFolder {
  uint32_t first_block = 0;  // where it is in the cabinet
  uint16_t block_count = 0;
  CabinetPacking packing = CabinetPacking::kStored;
  uint8_t reserved = 0;  // bytes between a block's header and its data
};

class CabinetFolderReader {
 public:
  CabinetFolderReader(const File& cabinet, const CabinetFolder& folder);
  ~CabinetFolderReader();
  CabinetFolderReader(const CabinetFolderReader&) = delete;
  CabinetFolderReader& operator=(const CabinetFolderReader&) = delete;

  uint64_t position() const { return position_; }

  // The next bytes, at least one and at most `most`; kInvalidData behind the last.
  [[nodiscard]] int Read(uint64_t most, std::span<const uint8_t>* bytes);

 private:
  [[nodiscard]] int ReadBlock();
  [[nodiscard]] int Unpack(std::span<const uint8_t> packed, size_t size);

  const File& cabinet_;
  CabinetFolder folder_;
  uint64_t next_block_;
  uint64_t position_ = 0;
  std::vector<uint8_t> packed_;
  std::vector<uint8_t> block_;  // unpacked
  size_t used_ = 0;             // of the block
  std::unique_ptr<z_stream> inflater_;
  std::vector<uint8_t> history_;
};

}  // namespace tarn::platform
