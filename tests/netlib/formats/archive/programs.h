// What other programs make of the archives, and contents to try them with.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <string>

namespace tarn::formats {

inline std::string ReadHostFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  REQUIRE_MESSAGE(file.good(), path);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteHostFile(const std::string& path, std::string_view contents) {
  std::ofstream(path, std::ios::binary).write(contents.data(), static_cast<std::streamsize>(contents.size()));
}

inline void Run(const std::string& command) {
  REQUIRE_MESSAGE(std::system(command.c_str()) == 0, command);
}

// Words, with stretches of noise in between: both kinds of data that a compressor meets.
inline std::string MixedContents(size_t size, unsigned seed = 1) {
  std::minstd_rand random(seed);
  std::string words[256], contents;
  for (std::string& word : words)
    for (unsigned length = 2 + random() % 9; length > 0; --length)
      word += static_cast<char>('a' + random() % 26);
  contents.reserve(size + 4096);
  while (contents.size() < size) {
    bool is_noise = random() % 64 == 0;
    for (int i = 0; i < 256; ++i)
      is_noise ? contents += static_cast<char>(random() >> 8)
               : contents.append(words[random() % 256]).append(" ");
  }
  contents.resize(size);
  return contents;
}

}  // namespace tarn::formats
