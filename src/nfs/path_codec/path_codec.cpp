#include "nfs/path_codec/path_codec.h"

#include "nfs/path_codec/ppmd_model.h"

namespace tarn::nfs {

NfsFhCodec::NfsFhCodec() = default;
NfsFhCodec::~NfsFhCodec() = default;

PpmdModel& NfsFhCodec::Model() {
  if (model_ == nullptr) model_ = std::make_unique<PpmdModel>();
  model_->Restart();
  return *model_;
}

std::string NfsFhCodec::Compress(std::string_view path, size_t most) {
  if (path.size() > kLongestPath) return {};
  std::string packed(kParameterWord);
  PpmdModel& model = Model();
  RangeEncoder coder(&packed);
  for (char symbol : path) {
    coder.SetNext(static_cast<uint8_t>(symbol));
    model.Code(coder);
    if (packed.size() > most) return {};
  }
  coder.SetNext(kEndOfPath);
  model.Code(coder);
  coder.Finish();
  return packed.size() <= most ? packed : std::string();
}

std::string NfsFhCodec::Decompress(std::string_view packed) {
  if (!packed.starts_with(kParameterWord)) return {};
  std::string path;
  PpmdModel& model = Model();
  RangeDecoder coder(packed.substr(kParameterWord.size()));
  while (!coder.IsLost() && path.size() < kLongestPath) {
    int symbol = model.Code(coder);
    if (symbol == kEndOfPath) break;
    path.push_back(static_cast<char>(symbol));
  }
  return path;
}

}  // namespace tarn::nfs
