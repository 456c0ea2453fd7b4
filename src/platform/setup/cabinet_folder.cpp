#include "platform/setup/cabinet_folder.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/files/little_endian.h"

namespace tarn::platform {

namespace {

struct BlockHeader {
  enum : size_t { kSum = 0, kPackedSize = 4, kSize = 6, kEnd = 8 };
};
constexpr size_t kLargestMsZipBlock = 32768;
constexpr uint8_t kMsZipMark[] = {'C', 'K'};

// Of a format of its own: the last one to three bytes count from the other end.
uint32_t Sum(std::span<const uint8_t> bytes, uint32_t sum) {
  for (; bytes.size() >= 4; bytes = bytes.subspan(4)) sum ^= ReadLittle<uint32_t>(bytes.data());
  uint32_t last = 0;
  for (uint8_t byte : bytes) last = last << 8 | byte;
  return sum ^ last;
}

}  // namespace

CabinetFolderReader::CabinetFolderReader(const File& cabinet, const CabinetFolder& folder)
    : cabinet_(cabinet), folder_(folder), next_block_(folder.first_block) {}

CabinetFolderReader::~CabinetFolderReader() {
  if (inflater_ != nullptr) inflateEnd(inflater_.get());
}

int CabinetFolderReader::Read(uint64_t most, std::span<const uint8_t>* bytes) {
  while (used_ == block_.size())
    if (int error = ReadBlock()) return error;
  *bytes = std::span<const uint8_t>(block_).subspan(used_);
  *bytes = bytes->first(static_cast<size_t>(std::min<uint64_t>(most, bytes->size())));
  used_ += bytes->size();
  position_ += bytes->size();
  return 0;
}

int CabinetFolderReader::ReadBlock() {
  if (folder_.block_count == 0) return FailWith(SystemError::kInvalidData);
  --folder_.block_count;
  packed_.resize(BlockHeader::kEnd + folder_.reserved);
  size_t read = 0;
  if (int error = ReadFile(cabinet_, next_block_, packed_.data(), packed_.size(), &read)) return error;
  if (read < packed_.size()) return FailWith(SystemError::kInvalidData);
  const auto sum = ReadLittle<uint32_t>(&packed_[BlockHeader::kSum]);
  const auto packed_size = ReadLittle<uint16_t>(&packed_[BlockHeader::kPackedSize]);
  const auto size = ReadLittle<uint16_t>(&packed_[BlockHeader::kSize]);
  const std::vector<uint8_t> summed_header(packed_.begin() + BlockHeader::kPackedSize, packed_.end());

  packed_.resize(packed_size);
  next_block_ += BlockHeader::kEnd + folder_.reserved;
  if (int error = ReadFile(cabinet_, next_block_, packed_.data(), packed_size, &read)) return error;
  next_block_ += packed_size;
  const bool is_sound = read == packed_size && (sum == 0 || sum == Sum(summed_header, Sum(packed_, 0)));
  return is_sound && size != 0 ? Unpack(packed_, size) : FailWith(SystemError::kInvalidData);
}

int CabinetFolderReader::Unpack(std::span<const uint8_t> packed, size_t size) {
  used_ = 0;
  if (folder_.packing == CabinetPacking::kStored) {
    if (packed.size() != size) return FailWith(SystemError::kInvalidData);
    block_.assign(packed.begin(), packed.end());
    return 0;
  }
  if (size > kLargestMsZipBlock || packed.size() < sizeof kMsZipMark ||
      !std::equal(std::begin(kMsZipMark), std::end(kMsZipMark), packed.begin()))
    return FailWith(SystemError::kInvalidData);
  packed = packed.subspan(sizeof kMsZipMark);
  if (inflater_ == nullptr) {
    constexpr int kNoHeader = -MAX_WBITS;
    auto inflater = std::make_unique<z_stream>();
    if (inflateInit2(inflater.get(), kNoHeader) != Z_OK) return FailWith(SystemError::kNotEnoughMemory);
    inflater_ = std::move(inflater);
  } else {  // each block is a stream of its own that may point into the ones before
    inflateReset(inflater_.get());
    inflateSetDictionary(inflater_.get(), history_.data(), static_cast<uInt>(history_.size()));
  }
  std::vector<uint8_t> unpacked(size);
  inflater_->next_in = const_cast<Bytef*>(packed.data());
  inflater_->avail_in = static_cast<uInt>(packed.size());
  inflater_->next_out = unpacked.data();
  inflater_->avail_out = static_cast<uInt>(size);
  if (inflate(inflater_.get(), Z_FINISH) != Z_STREAM_END || inflater_->avail_out != 0)
    return FailWith(SystemError::kInvalidData);
  history_.insert(history_.end(), unpacked.begin(), unpacked.end());
  if (history_.size() > kLargestMsZipBlock)
    history_.erase(history_.begin(), history_.end() - kLargestMsZipBlock);
  block_ = std::move(unpacked);
  return 0;
}

}  // namespace tarn::platform
