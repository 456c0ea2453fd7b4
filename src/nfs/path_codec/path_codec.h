// Packs a path into the few bytes that fit a file handle, and gets it back: PPMd variant I with a carry-less range
// coder, order 16 and a model of 64 MB, behind the parameter word of ZIP's PPMd method. A handle given out by any run
// of a server is read by every later one, so the bytes must never change.
//
//   NfsFhCodec codec;
//   std::string packed = codec.Compress("/letters/2024.txt", 128);
//   std::string path = codec.Decompress(packed);
//
// One thread at a time. The model's memory is reserved with the first use; only what a path touches is used.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace tarn::nfs {

class PpmdModel;

class NfsFhCodec {
 public:
  static constexpr std::string_view kParameterWord = "\xFF\x03";  // every packed path begins with it
  static constexpr size_t kLongestPath = 4096;

  NfsFhCodec();
  ~NfsFhCodec();

  // Empty when more than `most` bytes would be needed.
  std::string Compress(std::string_view path, size_t most);

  // Foreign bytes give some text, cut ones the beginning of theirs; without the parameter word there is none.
  std::string Decompress(std::string_view packed);

 private:
  PpmdModel& Model();

  std::unique_ptr<PpmdModel> model_;
};

}  // namespace tarn::nfs
