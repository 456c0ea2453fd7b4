/*
 * Wraps the states of three stream ciphers as a CipherRun, so that a message is crypted in place,
 * piece by piece. A Make function puts the key into the state of a new run, and each Crypt goes on
 * from what the last one left there. ChaCha20 and Salsa20 make their key stream in blocks, so a
 * KeyStream stands between their state and the data.
 */
#include "netlib/crypto/cipher/stream_runs.h"

#include "netlib/crypto/cipher/key_stream.h"
#include "netlib/crypto/primitives/chacha20.h"
#include "netlib/crypto/primitives/rc4.h"
#include "netlib/crypto/primitives/salsa20.h"

namespace tarn::crypto {

namespace {

template <typename State>
class StateRun : public CipherRun {
 public:
  // The state is as good as the key. It is wiped also when a setup fails and the new run is
  // dropped.
  ~StateRun() override { platform::WipeMemory(&state, sizeof state); }

  State state = {};
};

class Rc4Run : public StateRun<Rc4State> {
 public:
  // The end of a message needs no work here, so the flag stays unused.
  int Crypt(std::span<uint8_t> data, bool) override {
    Rc4Crypt(state, data.data(), data.size());
    return 0;
  }
};

class ChaCha20Run : public StateRun<ChaCha20State> {
 public:
  int Crypt(std::span<uint8_t> data, bool) override {
    return stream_.Xor(
        data, [this](uint8_t* stream, size_t blocks) { return ChaCha20Blocks(state, stream, blocks); });
  }

 private:
  // A member and not a local, since a piece may end inside a block.
  KeyStream stream_{kSalsaBlock};
};

class Salsa20Run : public StateRun<SalsaState> {
 public:
  explicit Salsa20Run(int rounds) : rounds_(rounds) {}

  int Crypt(std::span<uint8_t> data, bool) override {
    return stream_.Xor(data, [this](uint8_t* stream, size_t blocks) {
      Salsa20Blocks(state, rounds_, stream, blocks);
      return 0;
    });
  }

 private:
  const int rounds_;
  KeyStream stream_{kSalsaBlock};
};

}  // namespace

std::unique_ptr<CipherRun> MakeRc4Run(ByteView key) {
  auto made = std::make_unique<Rc4Run>();
  Rc4SetupKey(made->state, key);
  return made;
}

int MakeChaCha20Run(ByteView key, ByteView nonce, uint64_t counter, std::unique_ptr<CipherRun>& run) {
  auto made = std::make_unique<ChaCha20Run>();
  if (int error = ChaCha20Setup(made->state, key, nonce, counter)) return error;
  run = std::move(made);
  return 0;
}

int MakeSalsa20Run(ByteView key, ByteView nonce, bool is_extended, int rounds,
                   std::unique_ptr<CipherRun>& run) {
  auto made = std::make_unique<Salsa20Run>(rounds);
  if (int error = (is_extended ? XSalsa20Setup : Salsa20Setup)(made->state, key, nonce)) return error;
  run = std::move(made);
  return 0;
}

}  // namespace tarn::crypto
