/*
 * Builds the constant table that ties the cache's property numbers to functions that read and
 * write them. A row made by Field or Text carries a getter and a setter, while a row written out
 * by hand has a getter alone and so describes a state or a statistic. Each function receives the
 * general ComponentBase and reaches the cache through TarnCacheCoreOf. Values pass as int64_t in
 * both directions: numbers are widened and texts travel as addresses.
 */
#include "cache/setting_fields.h"
#include "ctlclass/cache/tables.h"
#include "ctlclass/frame/kept_text.h"
#include "tarnconnect.h"

namespace tarn {

using S = CacheSettings;

namespace {

constexpr SettingTime kAlways = SettingTime::kAlways;
constexpr SettingTime kWhileClosed = SettingTime::kWhileClosed;

// Range, time and normalizer are template arguments, so the lambdas capture nothing and the row
// can be a compile-time constant. A row that names only its field gets AnyValue, kWhileClosed and
// AsItIs.
template <auto kField, CacheRange kRange = AnyValue, SettingTime kTime = kWhileClosed,
          int32_t (*kNormalize)(int32_t) = AsItIs>
constexpr PropertyRow Field(int32_t number) {
  using Rule = CacheField<kField, kRange, kTime, kNormalize>;
  // The kind follows from the type of the settings member: int64_t gives kInt64 and anything else
  // kNumber. Changing a member's type in CacheSettings therefore changes the kind that its
  // property reports.
  constexpr bool kIs64 = std::is_same_v<typename Rule::Value, int64_t>;
  return {number, kIs64 ? PropertyKind::kInt64 : PropertyKind::kNumber,
          [](ComponentBase& core, int32_t) { return static_cast<int64_t>(Rule::Get(TarnCacheCoreOf(core))); },
          [](ComponentBase& core, int64_t value) { return Rule::Set(TarnCacheCoreOf(core), value); }};
}

// Here kTime has no default, so each text row has to say when it may be set.
template <auto kField, SettingTime kTime>
constexpr PropertyRow Text(int32_t number) {
  return {number, PropertyKind::kText,
          [](ComponentBase& core, int32_t) { return KeepText(TarnCacheCoreOf(core).Settings().*kField); },
          [](ComponentBase& core, int64_t text) {
            // The number is the address of a zero-terminated UTF-16 text and must not be null. The
            // text is copied into a string first, so the setting does not depend on the caller's
            // buffer after the call.
            return TarnCacheCoreOf(core).Set<kField>(kTime,
                                                     std::u16string(reinterpret_cast<const char16_t*>(text)));
          }};
}

// The member pointer is a template argument, which makes each instance a plain function of the
// getter's shape. The index is ignored, and Statistics() is asked anew on each read.
template <auto kField>
int64_t Statistic(ComponentBase& core, int32_t) {
  return TarnCacheCoreOf(core).Statistics().*kField;
}

int64_t Active(ComponentBase& core, int32_t) {
  return TarnCacheCoreOf(core).Engine() != nullptr;
}
int64_t HasUnflushedData(ComponentBase& core, int32_t) {
  // One local serves both the test and the call, so both concern the same engine.
  const auto engine = TarnCacheCoreOf(core).Engine();
  // The comma runs RefuseWhileClosed for its effect and then yields 0, which is also the answer of
  // an open cache with nothing unflushed.
  if (engine == nullptr) return TarnCacheCoreOf(core).RefuseWhileClosed(), 0;
  return engine->HasUnflushedFiles();
}
int64_t StatusFileId(ComponentBase& core, int32_t) {
  return KeepText(TarnCacheCoreOf(core).Activity().file_id);
}
int64_t StatusOperation(ComponentBase& core, int32_t) {
  return TarnCacheCoreOf(core).Activity().operation;
}

// Auto_flush, location, cache_mode, offline and tag are set with kAlways, the other settings with
// kWhileClosed. The three capabilities rows spell out kWhileClosed only because the normalizer
// comes after it in the argument list.
constexpr PropertyRow kProperties[] = {
    {TarnCache_Property_Active, PropertyKind::kNumber, Active},
    Field<&S::auto_flush, AnyValue, kAlways>(TarnCache_Property_AutoFlush),
    Text<&S::location, kAlways>(TarnCache_Property_Location),
    Text<&S::cache_name, kWhileClosed>(TarnCache_Property_CacheName),
    Field<&S::storage_size_limit, NotNegative>(TarnCache_Property_StorageSizeLimit),
    Field<&S::data_compression>(TarnCache_Property_DataCompression),
    Field<&S::close_flush_delay, NotNegative>(TarnCache_Property_CloseFlushDelay),
    Field<&S::flush_after_size, NotNegative>(TarnCache_Property_FlushAfterSize),
    Field<&S::flush_after_time, NotNegative>(TarnCache_Property_FlushAfterTime),
    Field<&S::flush_policy, UpTo<4>>(TarnCache_Property_FlushPolicy),
    {TarnCache_Property_HasUnflushedData, PropertyKind::kNumber, HasUnflushedData},
    Field<&S::file_data_size_limit, NotNegative>(TarnCache_Property_FileDataSizeLimit),
    Field<&S::cache_mode, AnyValue, kAlways>(TarnCache_Property_CacheMode),
    Field<&S::offline, AnyValue, kAlways>(TarnCache_Property_Offline),
    Field<&S::purge_delay, NotNegative>(TarnCache_Property_PurgeDelay),
    Field<&S::purge_unused_after, NotNegative>(TarnCache_Property_PurgeUnusedAfter),
    Field<&S::purge_on_close, UpTo<3>>(TarnCache_Property_PurgeOnClose),
    Field<&S::read_block_size, UpToBlockSize>(TarnCache_Property_ReadBlockSize),
    Field<&S::reading_capabilities, NotNegative, kWhileClosed, NormalizeReadingCapabilities>(
        TarnCache_Property_ReadingCapabilities),
    Field<&S::resizing_capabilities, NotNegative, kWhileClosed, NormalizeResizingCapabilities>(
        TarnCache_Property_ResizingCapabilities),
    Field<&S::serialization_mode, UpTo<4>>(TarnCache_Property_SerializationMode),
    {TarnCache_Property_StorageSize, PropertyKind::kInt64, Statistic<&CacheStatistics::storage_size>},
    {TarnCache_Property_StatusFileId, PropertyKind::kText, StatusFileId},
    {TarnCache_Property_StatusOperation, PropertyKind::kNumber, StatusOperation},
    {TarnCache_Property_CachedDataSize, PropertyKind::kInt64, Statistic<&CacheStatistics::cached_data_size>},
    {TarnCache_Property_UnflushedDataSize, PropertyKind::kInt64,
     Statistic<&CacheStatistics::unflushed_data_size>},
    {TarnCache_Property_UnflushedFileCount, PropertyKind::kInt64,
     Statistic<&CacheStatistics::unflushed_file_count>},
    Field<&S::tag, AnyValue, kAlways>(TarnCache_Property_Tag),
    Field<&S::write_block_size, UpToBlockSize>(TarnCache_Property_WriteBlockSize),
    Field<&S::writing_capabilities, NotNegative, kWhileClosed, NormalizeWritingCapabilities>(
        TarnCache_Property_WritingCapabilities),
};

}  // namespace

// The span points at a constant array with static storage, so it stays valid for as long as the
// library is loaded.
std::span<const PropertyRow> TarnCachePropertyRows() {
  return kProperties;
}

}  // namespace tarn
