/*
 * Joins the cache's core to the frame of exported objects. The constructor hands the frame the
 * tables of properties and methods, and from then on the core reports through the Fire methods,
 * which turn each report into one RaiseEvent call with the event's name, number and parameters.
 * The parameters stand in the order in which the application gets them, so reordering them changes
 * the interface. Answers come back through the pointers wrapped in InOut.
 */
#include "ctlclass/cache/tarn_cache.h"

#include "ctlclass/cache/tables.h"

namespace tarn {

using event::In;
using event::InOut;
using event::Int64;
using event::Text;

namespace {

const FamilyTables kTables = {TarnCache_Method_Config, TarnCachePropertyRows(), TarnCacheMethodRows()};

}  // namespace

// NameCore has to wait for the body, because core_ is built only after the base class.
TarnCache::TarnCache(const ObjectOptions& options) : ExportedObject(kTables, options) {
  NameCore();
}

// In the destructor's body the object is still a whole TarnCache, so calls from the core reach the
// overrides here. The result is dropped because a destructor cannot report it.
TarnCache::~TarnCache() {
  (void)core_.CloseCache(FlushMode::kNone,
                         PurgeMode::kNone);  // while its last events still have somewhere to go
}

void TarnCache::FireBeforeFlush(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                                int32_t* postpone_seconds) {
  // Int64 takes an address, here that of the by-value parameter, which lives until RaiseEvent
  // returns. The core's own postpone_seconds pointer goes to InOut, so an answer lands directly
  // with the core.
  RaiseEvent("BeforeFlush", TarnCache_Event_BeforeFlush, Text(file_id), In(file_context),
             Int64(&last_unload_time), InOut(postpone_seconds));
}

void TarnCache::FireBeforePurge(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                                int32_t* postpone_seconds) {
  RaiseEvent("BeforePurge", TarnCache_Event_BeforePurge, Text(file_id), In(file_context),
             Int64(&last_unload_time), InOut(postpone_seconds));
}

void TarnCache::FireStartCleanup() {
  RaiseEvent("StartCleanup", TarnCache_Event_StartCleanup);
}

void TarnCache::FireEndCleanup() {
  RaiseEvent("EndCleanup", TarnCache_Event_EndCleanup);
}

void TarnCache::FireError(int32_t code, const char* description) {
  // Message replaces characters that the application's code page lacks, whereas Text would fail
  // the event over them.
  RaiseEvent("Error", TarnCache_Event_Error, In(code), event::Message(description));
}

void TarnCache::FireLog(int32_t level, const char16_t* message) {
  RaiseEvent("Log", TarnCache_Event_Log, In(level), event::Message(message));
}

void TarnCache::FireProgress(int32_t operation, int64_t done, int64_t total, int32_t* cancel) {
  RaiseEvent("Progress", TarnCache_Event_Progress, In(operation), Int64(&done), Int64(&total), InOut(cancel));
}

void TarnCache::FireReadData(const BackendTransfer& transfer, int32_t* bytes_read, int32_t* result_code) {
  RaiseTransfer("ReadData", TarnCache_Event_ReadData, transfer, bytes_read, result_code);
}

void TarnCache::FireWriteData(const BackendTransfer& transfer, int32_t* bytes_written, int32_t* result_code) {
  RaiseTransfer("WriteData", TarnCache_Event_WriteData, transfer, bytes_written, result_code);
}

// Takes the transfer by value because Int64 needs the address of a position that is not const.
// Reading and writing share this one parameter order.
void TarnCache::RaiseTransfer(const char* name, int32_t id, BackendTransfer transfer, int32_t* done,
                              int32_t* result_code) {
  RaiseEvent(name, id, Text(transfer.file_id), In(transfer.file_context), Int64(&transfer.position),
             In(transfer.flags), event::Buffer(transfer.buffer), In(transfer.count), InOut(done),
             In(transfer.file_size), InOut(result_code));
}

void TarnCache::FireStatus(const CacheStatistics& statistics, const CacheActivity& activity) {
  // The statistics arrive as const, so a local copy supplies the addresses for Int64.
  CacheStatistics s = statistics;
  RaiseEvent("Status", TarnCache_Event_Status, Int64(&s.storage_size), Int64(&s.cached_data_size),
             Int64(&s.unflushed_data_size), In(s.unflushed_file_count), In(activity.operation),
             Text(activity.file_id.c_str()));
}

void TarnCache::FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) {
  RaisePlatformRequest(request, count, values, lengths);
}

}  // namespace tarn
