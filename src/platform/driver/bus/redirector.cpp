#include "platform/driver/bus/redirector.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/control_device.h"
#include "platform/driver/bus/links.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"
#include "platform/text/ascii.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t { kNextConnection = 0x142004, kChooseName = 0x142008 };
};

constexpr size_t kMostNameUnits = 256;  // as much as callers offer room for

struct Connection {
  uint16_t flags;
  std::u16string name;
};

// "\\server\share" for "drive;server;share".
std::u16string NetworkNameOf(std::u16string_view link) {
  std::u16string name = u"\\" + std::u16string(link.substr(std::min(link.find(u';'), link.size())));
  std::ranges::replace(name, u';', u'\\');
  return name;
}

// A server's shares are below its name; everything is below no name.
bool IsAtOrBelow(std::u16string_view name, std::u16string_view above) {
  return StartsWithIgnoreCase(name, above) &&
         (above.empty() || name.size() == above.size() || name[above.size()] == u'\\');
}

std::vector<Connection> ConnectionsOf(uint64_t session, std::u16string_view above) {
  std::vector<Connection> connections;
  for (const std::shared_ptr<Storage>& storage : AllStorages())
    for (const Link& link : VisibleLinksOf(storage->index(), session, GetDriverState().current_silo)) {
      Connection connection = {static_cast<uint16_t>(link.flags), NetworkNameOf(link.name)};
      if (!(link.flags & LinkFlag::kNetwork) || connection.name.size() > kMostNameUnits) continue;
      auto is_same = [&](const Connection& other) { return other.name == connection.name; };
      if (IsAtOrBelow(connection.name, above) && std::ranges::none_of(connections, is_same))
        connections.push_back(std::move(connection));
    }
  return connections;
}

class Redirector : public DriverDevice {
 public:
  int Control(ControlCall& call) override {
    std::lock_guard lock(mutex_);
    switch (call.code) {
      case Code::kChooseName:
        return Choose(call);
      case Code::kNextConnection:
        return AnswerNext(call);
    }
    return SystemError::kInvalidFunction;
  }

 private:
  int Choose(const ControlCall& call) {
    constexpr size_t kName = sizeof(uint64_t);  // behind the logon session
    if (call.input.size() < kName || call.input.size() % 2 != 0) return SystemError::kInvalidParameter;
    std::u16string name((call.input.size() - kName) / 2, u'\0');
    std::memcpy(name.data(), call.input.data() + kName, call.input.size() - kName);
    connections_ = ConnectionsOf(call.Input<uint64_t>(), name);
    next_ = 0;
    return 0;
  }

  int AnswerNext(ControlCall& call) {
    if (next_ == connections_.size()) return SystemError::kNoMoreItems;
    const Connection& connection = connections_[next_];
    auto name_bytes = static_cast<uint16_t>(connection.name.size() * 2);
    call.Answer(connection.flags);
    call.Answer(name_bytes);
    if (int error = call.Answer(connection.name.data(), name_bytes)) return error;
    ++next_;
    return 0;
  }

  std::mutex mutex_;  // guards the list
  std::vector<Connection> connections_;
  size_t next_ = 0;
};

}  // namespace

std::shared_ptr<Device> OpenRedirector() {
  return std::make_shared<Redirector>();
}

std::u16string RedirectedPath(std::u16string_view link) {
  return u"\\Device\\tarn24Nr\\;" + std::u16string(DriveOfLink(link)) + NetworkNameOf(link).substr(1);
}

}  // namespace tarn::platform::driver
