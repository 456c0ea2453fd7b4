#include "nfs/path_codec/path_codec.h"

#include <doctest/doctest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "netlib/base/bytes/endian.h"

using namespace tarn;
using nfs::NfsFhCodec;

namespace {

constexpr size_t kAnySize = 10'000;

std::string RepeatedPath(int times) {
  std::string path;
  for (int i = 0; i < times; ++i) path += "/reports/2024/quarter " + std::to_string(i % 7) + "/summary.txt";
  return path;
}

std::string FileText(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST_CASE("another program packs a path into the same bytes") {
  const auto folder = std::filesystem::temp_directory_path() / "tarn_path_codec";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directory(folder);
  for (int times : {3, 40, 110}) {  // up to frequencies that are rescaled
    CAPTURE(times);
    const std::string path = RepeatedPath(times);
    std::ofstream(folder / "path") << path;
    const std::string command =
        "cd " + folder.string() +
        " && rm -f a.zip && $(command -v 7zz || command -v 7z) a -tzip -mm=PPMd -mo=16 "
        "-mmem=64m a.zip path >/dev/null";
    REQUIRE(std::system(command.c_str()) == 0);

    const std::string zip = FileText(folder / "a.zip");
    constexpr size_t kPackedSizeAt = 18, kNameSizeAt = 26, kExtraSizeAt = 28, kHeader = 30;
    const size_t start =
        kHeader + LoadLittle<uint16_t>(&zip[kNameSizeAt]) + LoadLittle<uint16_t>(&zip[kExtraSizeAt]);
    const std::string theirs = zip.substr(start, LoadLittle<uint32_t>(&zip[kPackedSizeAt]));
    const std::string ours = NfsFhCodec().Compress(path, kAnySize);
    CHECK(ours.substr(2) == theirs.substr(2));  // before it stands the size of the memory, which they choose
    CHECK(NfsFhCodec().Decompress(ours) == path);
  }
  std::filesystem::remove_all(folder);
}

TEST_CASE("a packed path comes back, a cut one as far as it goes") {
  NfsFhCodec codec;
  for (const std::string& path : {std::string(), std::string("/"), std::string("/a"), RepeatedPath(2),
                                  std::string("/\xC3\xBC/\xE6\x97\xA5 x"), std::string(4096, 'z')}) {
    CAPTURE(path);
    const std::string packed = codec.Compress(path, kAnySize);
    CHECK(packed.starts_with(NfsFhCodec::kParameterWord));
    CHECK(codec.Decompress(packed) == path);
    for (size_t length = 0; length < packed.size(); ++length)
      CHECK(path.starts_with(codec.Decompress(packed.substr(0, length))));
  }
  CHECK(codec.Compress(RepeatedPath(2), 20).empty());
  CHECK(codec.Decompress("NSFHSHA256-").empty());
}
