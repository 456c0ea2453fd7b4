// What the system's tables and name servers say of a host or a service, whole. The functions wait for the answer and return
// a SocketError; LookUpThread has them done meanwhile.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/sockets/sockets.h"

namespace tarn::platform {

struct HostEntry {
  std::string name;
  std::vector<std::string> aliases;
  std::vector<SocketAddress> addresses;
};
[[nodiscard]] int GetHostByName(const std::string& name, HostEntry* entry);  // IPv4 only
[[nodiscard]] int GetHostByAddress(const SocketAddress& address, HostEntry* entry);

struct ServiceEntry {
  std::string name;
  std::vector<std::string> aliases;
  int port = 0;
};
// An empty protocol is any.
[[nodiscard]] int GetServiceByName(const std::string& name, const std::string& protocol, ServiceEntry* entry);
[[nodiscard]] int GetServiceByPort(int port, const std::string& protocol, ServiceEntry* entry);

// One thread for the whole process, which does the work in its order and ends when there is none.
class LookUpThread {
 public:
  // False when there can be no thread.
  [[nodiscard]] static bool Run(std::function<void()> work);
};

}  // namespace tarn::platform
