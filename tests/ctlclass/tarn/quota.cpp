// Users' quotas, asked for and answered in the layouts of the platform's programs.
#include "drvsuplib/errors.h"
#include "mounted.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"

using namespace tarn;
using namespace tarn::platform;
using namespace tarn::platform::driver;
using Bytes = std::vector<uint8_t>;

namespace {

Bytes Sid(uint8_t user) {  // S-1-5-21-10-20-30-user
  return {1, 5, 0, 0, 0, 0, 0, 5, 21, 0, 0, 0, 10, 0, 0, 0, 20, 0, 0, 0, 30, 0, 0, 0, user, 0, 0, 0};
}

struct Quota {
  Bytes sid;
  int64_t used, threshold, limit;
  bool operator==(const Quota&) const = default;
};
using Quotas = std::vector<Quota>;

struct QuotaVolume : Mounted {
  using Event = ::Event;  // there is one of the platform, too
  Quotas kept = {{Sid(1), 10, 20, 30}, {Sid(2), 11, 21, 31}, {Sid(3), 12, 22, 32}};
  int64_t defaults[3] = {100, 200, 3};
  int64_t context = 0;  // of the listing that is open
  VolumeFile root;

  QuotaVolume() {
    TarnConnect_TARN_Set(volume.Object(), TARN_Property_UseQuotas, 0, 1, 0);
    on_event = [this](int32_t event_id, Event& event) { return Answer(event_id, event); };
    Mount();
    REQUIRE(client.Open(At(u"\\", CreateDisposition::kOpen, CreateOption::kDirectory), &root) == 0);
  }

  Quotas::iterator Find(Event& event) {
    Bytes sid(event.Buffer(0), event.Buffer(0) + event.Int(1));
    return std::find_if(kept.begin(), kept.end(), [&](const Quota& quota) { return quota.sid == sid; });
  }

  bool Answer(int32_t event_id, Event& event) {
    switch (event_id) {
      case TARN_Event_QueryQuotas: {
        constexpr int kContext = 9;
        CHECK(event.Int(kContext) == context);
        event.Set(kContext, ++context);
        auto found =
            event.Buffer(0) ? Find(event) : kept.begin() + std::min<int64_t>(event.Int(2), std::ssize(kept));
        if (found == kept.end()) break;
        event.Set(3, 1);
        event.Int64(4) = found->used;
        event.Int64(5) = found->threshold;
        event.Int64(6) = found->limit;
        if (event.Buffer(0) == nullptr) {
          REQUIRE(event.Int(8) >= std::ssize(found->sid));
          std::copy(found->sid.begin(), found->sid.end(), event.Buffer(7));
        }
        break;
      }
      case TARN_Event_SetQuotas: {
        auto found = Find(event);
        event.Set(3, found != kept.end());
        if (event.Int(2) && found != kept.end()) kept.erase(found);
        if (!event.Int(2))
          kept.push_back({Bytes(event.Buffer(0), event.Buffer(0) + event.Int(1)), event.Int64(4),
                          event.Int64(5), event.Int64(6)});
        break;
      }
      case TARN_Event_CloseQuotasEnumeration:
        CHECK(event.Int(0) == context);
        context = 0;
        break;
      case TARN_Event_GetDefaultQuotaInfo:
        for (int i = 0; i < 3; ++i) event.Int64(i) = defaults[i];
        break;
      case TARN_Event_SetDefaultQuotaInfo:
        for (int i = 0; i < 3; ++i) defaults[i] = event.Int64(i);
        break;
      default:
        return false;
    }
    return true;
  }
};

struct Question {
  bool single = false;
  bool restart = false;
  Bytes start = {};
  std::vector<Bytes> sids = {};
};

Bytes Write(const Question& question) {
  Bytes bytes(24);
  bytes[4] = question.single;
  bytes[5] = question.restart;
  for (const Bytes& sid : question.sids) {
    size_t at = bytes.size();
    bytes.resize(at + 8);
    bool is_last = &sid == &question.sids.back();
    StoreLittle(&bytes[at], is_last ? 0 : static_cast<uint32_t>(8 + sid.size()));
    StoreLittle(&bytes[at + 4], static_cast<uint32_t>(sid.size()));
    bytes.insert(bytes.end(), sid.begin(), sid.end());
  }
  StoreLittle(&bytes[16], static_cast<uint32_t>(bytes.size() - 24));
  if (question.start.empty()) return bytes;
  StoreLittle(&bytes[8], static_cast<uint32_t>(bytes.size()));
  bytes.insert(bytes.end(), question.start.begin(), question.start.end());
  return bytes;
}

Bytes Write(const Quotas& quotas) {
  Bytes bytes;
  for (const Quota& quota : quotas) {
    size_t at = bytes.size(), size = (40 + quota.sid.size() + 7) & ~size_t{7};
    bytes.resize(at + size);
    StoreLittle(&bytes[at], &quota == &quotas.back() ? 0 : static_cast<uint32_t>(size));
    StoreLittle(&bytes[at + 4], static_cast<uint32_t>(quota.sid.size()));
    StoreLittle(&bytes[at + 16], quota.used);
    StoreLittle(&bytes[at + 24], quota.threshold);
    StoreLittle(&bytes[at + 32], quota.limit);
    std::copy(quota.sid.begin(), quota.sid.end(), &bytes[at + 40]);
  }
  return bytes;
}

int Ask(QuotaVolume& volume, const Question& question, Bytes* answer, uint32_t room = 1000) {
  Answer got;
  int error = volume.root.Ask({RequestType::kQuotaQuery, 0, Buffer(Write(question)), room}, &got);
  answer->assign(got.bytes.span().begin(), got.bytes.span().end());
  return error;
}

}  // namespace

TEST_CASE("quotas are listed by place, from a user on, or for the users that are named") {
  QuotaVolume volume;
  const Quotas all = volume.kept;
  struct {
    const char* name;
    Question question;
    uint32_t room;
    int error;
    Quotas answer;
  } cases[] = {
      {"everybody", {.restart = true}, 1000, 0, all},
      {"after the end", {}, 1000, SystemError::kNoMoreFiles, {}},
      {"one", {.single = true, .restart = true}, 1000, 0, {all[0]}},
      {"the next one", {.single = true}, 1000, 0, {all[1]}},
      {"the rest", {}, 1000, 0, {all[2]}},
      {"what has room", {.restart = true}, 2 * 72 + 60, 0, {all[0], all[1]}},
      {"what had none", {}, 1000, 0, {all[2]}},
      {"from the second", {.start = Sid(2)}, 1000, 0, {all[1], all[2]}},
      {"from the second, no room", {.start = Sid(2)}, 39, SystemError::kNoMoreFiles, {}},
      {"with room", {}, 1000, 0, {all[1], all[2]}},
      {"from a stranger", {.start = Sid(9)}, 1000, SystemError::kInvalidData, {}},
      {"named", {.sids = {Sid(3), Sid(9), Sid(1)}}, 1000, 0, {all[2], {Sid(9), 0, 0, 0}, all[0]}},
      {"named, one", {.single = true, .sids = {Sid(3), Sid(1)}}, 1000, 0, {all[2]}},
      {"named, no room", {.sids = {Sid(3)}}, 67, SystemError::kNoMoreFiles, {}},
      {"no identifier", {.sids = {Bytes(28)}}, 1000, SystemError::kInvalidParameter, {}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.name);
    Bytes answer;
    CHECK(Ask(volume, c.question, &answer, c.room) == c.error);
    CHECK(answer == Write(c.answer));
  }
  CHECK(volume.root.Close() == 0);
  CHECK(volume.context == 0);
}

TEST_CASE("quotas are set one after the other, and removed when there are some") {
  constexpr int64_t kRemoves = -2;
  QuotaVolume volume;
  const Quotas old = volume.kept, added = {{Sid(7), 1, 2, 3}, {Sid(8), 4, 5, 6}};
  Answer answer;
  CHECK(volume.root.Ask({RequestType::kQuotaSet, 0, Buffer(Write(added))}, &answer) == 0);
  const Quotas gone = {{Sid(1), kRemoves, 0, 0}, {Sid(9), kRemoves, 0, 0}, {Sid(2), kRemoves, 0, 0}};
  CHECK(volume.root.Ask({RequestType::kQuotaSet, 0, Buffer(Write(gone))}, &answer) == DriverError::kNoMatch);
  CHECK(volume.kept == Quotas{old[1], old[2], added[0], added[1]});
}

TEST_CASE("the default quota is read and set") {
  QuotaVolume volume;
  Answer answer;
  Bytes block(48, 0xEE);
  REQUIRE(volume.root.Ask({RequestType::kQuotaGetDefault, 0, Buffer(block)}, &answer) == 0);
  CHECK(LoadLittle<uint64_t>(answer.bytes.data()) == 0);
  CHECK(LoadLittle<int64_t>(answer.bytes.data() + 24) == 100);
  CHECK(LoadLittle<int64_t>(answer.bytes.data() + 32) == 200);
  CHECK(LoadLittle<uint32_t>(answer.bytes.data() + 40) == 3);
  CHECK(LoadLittle<uint32_t>(answer.bytes.data() + 44) == 0xEEEEEEEE);
  StoreLittle(&block[24], int64_t{5});
  CHECK(volume.root.Ask({RequestType::kQuotaSetDefault, 0, Buffer(block)}, &answer) == 0);
  CHECK(volume.defaults[0] == 5);
  CHECK(volume.defaults[2] == 0xEEEEEEEE);
}
