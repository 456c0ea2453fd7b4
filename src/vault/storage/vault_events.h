// What a container asks of the application: ciphers and compression of its own, passwords of files, and in callback
// mode the bytes of the container. The answers are error codes. Without an application, every request is refused:
// success without an output would lose data.
#pragma once

#include <cstdint>

#include "netlib/base/component/component_base.h"
#include "vault/copy/copy_folders.h"
#include "vault/crypt/password.h"
#include "vault/data/codecs.h"
#include "vault/errors.h"
#include "vault/handle/options.h"
#include "vault/io/callback_io.h"

namespace tarn::vault {

struct EventBytes {
  const void* bytes = nullptr;
  uint32_t length = 0;
};

class VaultEvents {
 public:
  virtual int FireCustomCompress(EventBytes /*data*/, void* /*out*/, uint32_t* /*length*/, int /*level*/) {
    return VaultError::kNoCompressionHandlers;
  }
  virtual int FireCustomDecompress(EventBytes /*data*/, void* /*out*/, uint32_t* /*length*/) {
    return VaultError::kNoCompressionHandlers;
  }
  virtual int FireCustomEncrypt(EventBytes /*key*/, EventBytes /*tweak*/, EventBytes /*salt*/, void* /*data*/,
                                uint32_t /*length*/) {
    return VaultError::kNoEncryptionHandlers;
  }
  virtual int FireCustomDecrypt(EventBytes /*key*/, EventBytes /*tweak*/, EventBytes /*salt*/, void* /*data*/,
                                uint32_t /*length*/) {
    return VaultError::kNoEncryptionHandlers;
  }
  virtual int FireCustomPasswordHash(EventBytes /*password*/, EventBytes /*salt*/, void* /*hash*/,
                                     uint32_t /*length*/) {
    return VaultError::kNoEncryptionHandlers;
  }
  virtual int FireCustomKeyDerivation(EventBytes /*password*/, EventBytes /*salt*/, void* /*key*/,
                                      uint32_t /*length*/) {
    return VaultError::kNoEncryptionHandlers;
  }
  // `length` is in units of the password's text.
  virtual int FireFilePasswordNeeded(const char16_t* /*name*/, void* /*password*/, uint32_t* /*length*/,
                                     uint32_t* /*cache_seconds*/) {
    return VaultError::kInvalidPassword;
  }

  // Around each file or folder that is copied into the container or out of it. An error ends the copy.
  virtual int FireFileCopying(const char16_t* /*source*/, const char16_t* /*target*/,
                              uint32_t* /*attributes*/, bool /*target_exists*/, bool* /*skip*/) {
    return 0;
  }
  virtual int FireFileCopied(const char16_t* /*source*/, const char16_t* /*target*/,
                             uint32_t /*attributes*/) {
    return 0;
  }
  virtual void FireProgress(uint32_t /*operation*/, const char16_t* /*text*/, uint32_t /*current*/,
                            uint32_t /*total*/) {}

  // -1 means that no file is open; the modes are those of StorageMode.
  virtual int FireContainerOpen(const char16_t* /*name*/, int64_t* /*file*/, int32_t /*mode*/,
                                bool* /*read_only*/) {
    return 0;
  }
  virtual int FireContainerClose(int64_t /*file*/) { return 0; }
  virtual int FireContainerFlush(int64_t /*file*/) { return 0; }
  virtual int FireContainerGetFreeSpace(const char16_t* /*name*/, int64_t /*file*/, uint64_t* /*bytes*/) {
    return 0;
  }
  virtual int FireContainerGetSize(int64_t /*file*/, uint64_t* /*size*/) { return 0; }
  virtual int FireContainerSetSize(int64_t /*file*/, uint64_t /*size*/) { return 0; }
  virtual int FireContainerRead(int64_t /*file*/, uint64_t /*offset*/, void* /*buffer*/, uint32_t /*count*/) {
    return 0;
  }
  virtual int FireContainerWrite(int64_t /*file*/, uint64_t /*offset*/, const void* /*buffer*/,
                                 uint32_t /*count*/) {
    return 0;
  }

 protected:
  ~VaultEvents() = default;
  friend class VaultStorage;
};

// Passes the engine's calls to the events. An error that the application set during the event counts as its answer.
// The engine gets its address, so it stays where it is.
struct EventHooks {
  ComponentBase& component;
  VaultEvents& events;

  void Install(VaultCryptHooks* hooks);
  void Install(VaultCompressionHooks* hooks);
  void Install(FolderCopy* copy);
  void Install(VaultSpaceQuery* query);
  VaultProgress Progress();
  VaultUserIoCallbacks Io();
};

}  // namespace tarn::vault
