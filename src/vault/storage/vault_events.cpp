#include "vault/storage/vault_events.h"

#include <type_traits>

#include "vault/storage/vault_storage.h"

namespace tarn::vault {

namespace {

constexpr int kInternalError = 1359;

// The last error of the event decides, then the handler's result.
template <typename Event>
int Raise(void* context, Event event) {
  if (context == nullptr) return kInternalError;
  auto& hooks = *static_cast<EventHooks*>(context);
  hooks.component.ClearEventError();
  const int result = event(hooks.events, hooks);
  const int error = hooks.component.EventErrorCode();
  if (error == -1) return kInternalError;
  return error != 0 ? error : result;
}

int Compress(void* context, const void* data, uint32_t size, void* out, uint32_t* length, int level) {
  uint32_t used = *length;
  const int error = Raise(context, [&](VaultEvents& events, EventHooks&) {
    return events.FireCustomCompress({data, size}, out, &used, level);
  });
  if (error == 0) *length = used;
  return error;
}

int Decompress(void* context, const void* data, uint32_t size, void* out, uint32_t* length) {
  uint32_t used = *length;
  const int error = Raise(context, [&](VaultEvents& events, EventHooks&) {
    return events.FireCustomDecompress({data, size}, out, &used);
  });
  if (error == 0) *length = used;
  return error;
}

template <auto kEvent>
int Derive(void* context, const void* password, uint32_t length, const void* salt, uint32_t salt_length,
           void* out, uint32_t out_length) {
  return Raise(context, [&](VaultEvents& events, EventHooks&) {
    return (events.*kEvent)({password, length}, {salt, salt_length}, out, out_length);
  });
}

template <auto kEvent>
int Crypt(void* context, const void* key, uint32_t key_length, const void* iv, uint32_t iv_length,
          const void* identifier, uint32_t identifier_length, void* data, uint32_t length) {
  return Raise(context, [&](VaultEvents& events, EventHooks&) {
    return (events.*kEvent)({key, key_length}, {iv, iv_length}, {identifier, identifier_length}, data,
                            length);
  });
}

int FilePassword(void* context, const char16_t* name, void* password, uint32_t* size,
                 uint32_t* cache_seconds) {
  uint32_t units = *size / sizeof(char16_t);
  uint32_t seconds = *cache_seconds;
  const int error = Raise(context, [&](VaultEvents& events, EventHooks&) {
    return events.FireFilePasswordNeeded(name, password, &units, &seconds);
  });
  if (units <= INT32_MAX / sizeof(char16_t)) *size = units * sizeof(char16_t);
  *cache_seconds = seconds;
  return error;
}

int OpenContainer(void* context, const char16_t* name, int64_t* file, StorageMode mode, bool* read_only) {
  *file = -1;
  return Raise(context, [&](VaultEvents& events, EventHooks&) {
    return events.FireContainerOpen(name, file, static_cast<int32_t>(mode), read_only);
  });
}

int CreateIo(void* context, const char16_t* name, int64_t* file, bool overwrite) {
  bool read_only = false;
  const int error = OpenContainer(
      context, name, file, overwrite ? StorageMode::kCreateAlways : StorageMode::kCreateNew, &read_only);
  if (error != 0) *file = -1;
  return error;
}

int OpenIo(void* context, const char16_t* name, int64_t* file, uint8_t* read_only) {
  bool only_reads = *read_only != 0;
  const int error = OpenContainer(context, name, file, StorageMode::kOpenExisting, &only_reads);
  *read_only = only_reads;
  return error;
}

int CloseIo(void* context, int64_t* file) {
  return Raise(context, [&](VaultEvents& events, EventHooks&) { return events.FireContainerClose(*file); });
}

// The calls that get the open container first, and the rest as it comes.
template <auto kEvent, typename... Rest>
int OnContainer(void* context, int64_t file, Rest... rest) {
  return Raise(context, [&](VaultEvents& events, EventHooks&) { return (events.*kEvent)(file, rest...); });
}

}  // namespace

void EventHooks::Install(VaultCryptHooks* hooks) {
  hooks->context = this;
  hooks->hash = Derive<&VaultEvents::FireCustomPasswordHash>;
  hooks->key = Derive<&VaultEvents::FireCustomKeyDerivation>;
  hooks->encrypt = Crypt<&VaultEvents::FireCustomEncrypt>;
  hooks->decrypt = Crypt<&VaultEvents::FireCustomDecrypt>;
  hooks->file_password = FilePassword;
}

void EventHooks::Install(VaultCompressionHooks* hooks) {
  *hooks = {.context = this, .compress = Compress, .decompress = Decompress};
}

void EventHooks::Install(FolderCopy* copy) {
  copy->hooks.before = [this](std::u16string_view source, std::u16string_view target, EntryRights* rights,
                              bool exists, bool* skip) {
    return Raise(this, [&](VaultEvents& to, EventHooks&) {
      return to.FireFileCopying(std::u16string(source).c_str(), std::u16string(target).c_str(),
                                &rights->attributes, exists, skip);
    });
  };
  copy->hooks.after = [this](std::u16string_view source, std::u16string_view target,
                             const EntryRights& rights) {
    return Raise(this, [&](VaultEvents& to, EventHooks&) {
      return to.FireFileCopied(std::u16string(source).c_str(), std::u16string(target).c_str(),
                               rights.attributes);
    });
  };
  copy->progress = [this](uint32_t step, std::u16string_view source, bool*) {
    events.FireProgress(step, std::u16string(source).c_str(), 0, 0);
  };
}

void EventHooks::Install(VaultSpaceQuery* query) {
  query->context = this;
  query->get_free_space = [](void* context, const char16_t* name, int64_t file, uint64_t* bytes) {
    return Raise(context, [&](VaultEvents& to, EventHooks&) {
      return to.FireContainerGetFreeSpace(name, file, bytes);
    });
  };
}

VaultProgress EventHooks::Progress() {
  return {.report = [this](uint32_t operation, uint32_t done, uint32_t total, bool*) {
    events.FireProgress(operation, u"", done, total);
  }};
}

VaultUserIoCallbacks EventHooks::Io() {
  return {.context = this,
          .create = CreateIo,
          .open = OpenIo,
          .close = CloseIo,
          .flush = OnContainer<&VaultEvents::FireContainerFlush>,
          .get_size = OnContainer<&VaultEvents::FireContainerGetSize, uint64_t*>,
          .set_size = OnContainer<&VaultEvents::FireContainerSetSize, uint64_t>,
          .read = OnContainer<&VaultEvents::FireContainerRead, uint64_t, void*, uint32_t>,
          .write = OnContainer<&VaultEvents::FireContainerWrite, uint64_t, const void*, uint32_t>};
}

}  // namespace tarn::vault
