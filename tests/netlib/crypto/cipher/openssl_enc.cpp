/*
 * Checks the ciphers against the openssl command in both directions: it decrypts what Run
 * encrypted, and Run decrypts what it encrypted. Enc hands the data over in files in a temporary
 * folder, so the test needs a shell, a writable /tmp and an openssl with the legacy provider for
 * Blowfish.
 */
#include <doctest/doctest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "../hex_of.h"
#include "netlib/crypto/algorithm.h"
#include "random_bytes.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

// What `openssl enc` makes of a file.
Bytes Enc(const std::string& arguments, const Bytes& content) {
  // mkdtemp writes the name it chose over the X's, so this has to be a writable array.
  char folder[] = "/tmp/openssl_enc_XXXXXX";
  REQUIRE(mkdtemp(folder) != nullptr);
  const std::filesystem::path in = std::filesystem::path(folder) / "in", out = in.parent_path() / "out";
  // The stream is a temporary that closes at the end of the statement, so the content is on file
  // before openssl opens it.
  std::ofstream(in, std::ios::binary)
      .write(reinterpret_cast<const char*>(content.data()), static_cast<std::streamsize>(content.size()));
  const int result =
      std::system(("openssl enc " + arguments + " -in " + in.string() + " -out " + out.string()).c_str());
  std::ifstream made(out, std::ios::binary);
  const Bytes bytes{std::istreambuf_iterator<char>(made), {}};
  std::filesystem::remove_all(folder);
  // Checked after the folder is removed, because a failed REQUIRE leaves the function at once.
  REQUIRE(result == 0);
  return bytes;
}

Bytes Run(const char* name, const CipherSetup& setup, const Bytes& message) {
  CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipherByName(name, setup) == 0);
  String output;
  // Decrypts as well when setup.decrypt is set, which the second check of the test relies on.
  REQUIRE(algorithm.GetCipher()->Encrypt(message, true, output, nullptr) == 0);
  return {output.Bytes(), output.Bytes() + output.Length()};
}

}  // namespace

TEST_CASE("openssl enc reads what is written here, and the other way round") {
  struct {
    const char* name;
    size_t key_length, iv_length;
    int mode;
    const char* theirs;
  } cases[] = {
      {"aes", 32, 16, CipherMode::kCbc, "-aes-256-cbc"},
      {"aes", 16, 16, CipherMode::kCtr, "-aes-128-ctr"},
      {"3des", 24, 8, CipherMode::kCbc, "-des-ede3-cbc"},
      {"blowfish", 16, 8, CipherMode::kCbc, "-bf-cbc -provider legacy -provider default"},
      {"chacha20", 32, 8, CipherMode::kDefault, "-chacha20"},
  };
  for (auto& c : cases) {
    CAPTURE(c.theirs);
    const Bytes key = RandomBytes(c.key_length), iv = RandomBytes(c.iv_length), message = RandomBytes(100003);
    CipherSetup setup = {.key = key, .iv = iv, .mode = c.mode};
    // openssl enc pads CBC this way by itself. 100003 bytes are 3 more than whole AES blocks, so
    // 13 bytes are added.
    if (c.mode == CipherMode::kCbc) setup.padding = CipherPadding::kPkcs7;
    // Its IV for ChaCha20 begins with the counter.
    const std::string counter = c.mode == CipherMode::kDefault ? "0000000000000000" : "";
    // A key given with -K is used as it is, without a password or a salt header in the file.
    const std::string with = std::string(c.theirs) + " -K " + HexOf(key) + " -iv " + counter + HexOf(iv);
    CHECK(Enc(with + " -d", Run(c.name, setup, message)) == message);
    setup.decrypt = true;
    CHECK(Run(c.name, setup, Enc(with + " -e", message)) == message);
  }
}
