// Compressing and extracting a large file, beside gzip and compress.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "netlib/formats/archive/gzip_archive.h"
#include "timing.h"

using tarn::formats::GzipArchive;

namespace {

// Fills one plain file with 256 MiB of generated text, then times GzipArchive packing and
// unpacking it against a command-line program that runs through the shell. Compare handles one
// pairing of method and level with a program, and its order counts: the archive it packs is the
// input of both extractions after it. The three pairings share the plain file, and the temporary
// folder goes once they are done.
constexpr size_t kSize = 256 << 20;

// Words of a language without meaning, and numbers between them.
void WriteContents(const std::string& path) {
  std::minstd_rand random(1);
  std::string words[4096], contents;
  for (std::string& word : words)
    for (unsigned length = 2 + random() % 9; length > 0; --length)
      word += static_cast<char>('a' + random() % 26);
  // A round adds up to 11 bytes, ten letters or digits and a space, so the text can pass kSize by
  // 10; only the first kSize bytes are written.
  contents.reserve(kSize + 100);
  while (contents.size() < kSize) {
    // The product is at most 63 * 64 = 4032, so it stays within the 4096 words. Rank 0 alone comes
    // up once in 64 times.
    unsigned rank = random() % 64 * (random() % 64 + 1);  // some words are common
    contents += random() % 8 ? words[rank] : std::to_string(random());
    contents += ' ';
  }
  std::ofstream(path, std::ios::binary).write(contents.data(), kSize);
}

void Check(int error) {
  if (error == 0) return;
  std::printf("failed: %d\n", error);
  std::exit(1);
}

double TimeOf(const std::string& command) {
  return NanosecondsPer(
      1, [&] { Check(std::system(command.c_str())); }, 3);
}

void Compare(const std::string& folder, GzipArchive::Method method, int level, const char* suffix,
             const std::string& program) {
  // With -c the program writes to standard output and keeps its input, which later steps read
  // again.
  const std::string plain = folder + "/plain", packed = folder + "/packed" + suffix,
                    command = program + " -c ";
  GzipArchive archive;
  archive.method = method;
  archive.options.compression_level = level;
  Check(archive.SetArchiveFile(packed.c_str()));
  double ours = NanosecondsPer(
      1,
      [&] {
        Check(archive.SetFileDecompressedName(plain.c_str()));
        Check(archive.Compress());
      },
      3);
  PrintBeside((program + ", compressing").c_str(), ours,
              TimeOf(command + plain + " > " + folder + "/theirs"));
  archive.SetExtractToPath((folder + "/out").c_str());
  ours = NanosecondsPer(
      1, [&] { Check(archive.ExtractAll()); }, 3);
  PrintBeside((program + ", extracting").c_str(), ours,
              TimeOf(command + "-d " + packed + " > " + folder + "/theirs"));
}

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path().string() + "/tarn-XXXXXX";
  if (!mkdtemp(folder.data())) return 1;
  WriteContents(folder + "/plain");
  Compare(folder, GzipArchive::Method::kGzip, 4, ".gz", "gzip -4");
  Compare(folder, GzipArchive::Method::kGzip, 6, ".gz", "gzip -6");
  Compare(folder, GzipArchive::Method::kUnixCompress, 0, ".Z", "compress");
  std::filesystem::remove_all(folder);
}
