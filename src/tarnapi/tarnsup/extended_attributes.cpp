// A file's extended attributes. Their layout is a matter between the program and the application.
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

namespace {

struct QueryEaField {
  enum : size_t { kKind = 4, kIndex = 24, kRestart = 28, kSingle = 32, kReturned = 36 };
};

}  // namespace

int TarnSupSetEa(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  ServingRequest serving({record.File(), record.Handle()});
  return storage.Callbacks().SetEa(*record.File(), record.Handle(),
                                   record.Pointer<const void>(RequestField::kBuffer),
                                   record.Get<uint32_t>(RequestField::kBytes));
}

int TarnSupQueryEa(TarnStorage& storage, uint8_t* bytes) {
  constexpr uint32_t kByList = 2;
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  TarnEaQuery query;
  query.buffer = record.Pointer<void>(RequestField::kBuffer);
  query.size = record.Get<uint32_t>(RequestField::kBytes);
  query.index = record.Get<uint32_t>(QueryEaField::kIndex);
  query.restart = record.Get<uint8_t>(QueryEaField::kRestart) != 0;
  query.single = record.Get<uint8_t>(QueryEaField::kSingle) != 0;
  if (record.Get<uint32_t>(QueryEaField::kKind) == kByList) {
    query.list = record.Pointer<const void>(RequestField::kMoreBuffer);
    query.list_size = record.Get<uint32_t>(RequestField::kMoreBytes);
  }
  ServingRequest serving({record.File(), record.Handle()});
  uint32_t returned = 0;
  int status = storage.Callbacks().QueryEa(*record.File(), record.Handle(), query, &returned);
  record.Set(QueryEaField::kReturned, returned);
  return status;
}

}  // namespace tarn
