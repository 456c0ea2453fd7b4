// A file's extended attributes. Their layout is a matter between the program and the application.
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

int TarnSupSetEa(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  ServingRequest serving({record.File(), record.Handle()});
  return storage.Callbacks().SetEa(*record.File(), record.Handle(), record.Pointer<const void>(64),
                                   record.Get<uint32_t>(60));
}

int TarnSupQueryEa(TarnStorage& storage, uint8_t* bytes) {
  constexpr uint32_t kByList = 2;
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  TarnEaQuery query;
  query.buffer = record.Pointer<void>(64);
  query.size = record.Get<uint32_t>(60);
  query.index = record.Get<uint32_t>(24);
  query.restart = record.Get<uint8_t>(28) != 0;
  query.single = record.Get<uint8_t>(32) != 0;
  if (record.Get<uint32_t>(4) == kByList) {
    query.list = record.Pointer<const void>(80);
    query.list_size = record.Get<uint32_t>(76);
  }
  ServingRequest serving({record.File(), record.Handle()});
  uint32_t returned = 0;
  int status = storage.Callbacks().QueryEa(*record.File(), record.Handle(), query, &returned);
  record.Set(36, returned);
  return status;
}

}  // namespace tarn
