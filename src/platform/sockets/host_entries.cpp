#include "platform/sockets/host_entries.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <cstring>
#include <deque>
#include <mutex>

#include "platform/sockets/system_sockets.h"
#include "platform/threads/thread.h"

namespace tarn::platform {

namespace {

int ErrorOfHostLookUp(int number) {
  switch (number) {
    case HOST_NOT_FOUND:
      return SocketError::kHostNotFound;
    case TRY_AGAIN:
      return SocketError::kTryAgain;
    case NO_DATA:
      return SocketError::kNoData;
    default:
      return SocketError::kNoRecovery;
  }
}

std::vector<std::string> ListOf(char** texts) {
  std::vector<std::string> list;
  for (; texts && *texts; ++texts) list.emplace_back(*texts);
  return list;
}

// Calls with a buffer that grows until the answer fits.
template <typename Call>
int WithBuffer(const Call& call) {
  for (size_t size = 1024;; size *= 2) {
    std::vector<char> buffer(size);
    if (int error = call(buffer.data(), size); error != ERANGE) return error;
  }
}

void Take(const hostent& host, HostEntry* entry) {
  *entry = {.name = host.h_name, .aliases = ListOf(host.h_aliases), .addresses = {}};
  for (char** address = host.h_addr_list; *address; ++address) {
    SocketAddress& taken = entry->addresses.emplace_back();
    if (host.h_addrtype == AF_INET) {
      memcpy(&taken.ipv4, *address, sizeof taken.ipv4);
    } else {
      taken.family = AddressFamily::kIPv6;
      memcpy(taken.ipv6.bytes.data(), *address, taken.ipv6.bytes.size());
    }
  }
}

template <typename Call>
int GetHost(const Call& call, HostEntry* entry) {
  int host_error = 0;
  int error = WithBuffer([&](char* buffer, size_t size) {
    hostent host, *found = nullptr;
    int result = call(&host, buffer, size, &found, &host_error);
    if (result == 0 && found) Take(*found, entry);
    return result == 0 && !found ? ENOENT : result;
  });
  return error ? ErrorOfHostLookUp(host_error) : 0;
}

template <typename Call>
int GetService(const Call& call, ServiceEntry* entry) {
  int error = WithBuffer([&](char* buffer, size_t size) {
    servent service, *found = nullptr;
    int result = call(&service, buffer, size, &found);
    if (result == 0 && found)
      *entry = {.name = service.s_name,
                .aliases = ListOf(service.s_aliases),
                .port = ntohs(static_cast<uint16_t>(service.s_port))};
    return result == 0 && !found ? ENOENT : result;
  });
  return error ? SocketError::kNoData : 0;
}

const char* OrAny(const std::string& protocol) {
  return protocol.empty() ? nullptr : protocol.c_str();
}

std::mutex mutex;                                        // guards the two below
auto& waiting = *new std::deque<std::function<void()>>;  // the thread may outlive the program's main part
bool is_running = false;

void DoAll() {
  for (;;) {
    std::function<void()> work;
    {
      std::lock_guard lock(mutex);
      is_running = !waiting.empty();
      if (!is_running) return;
      work = std::move(waiting.front());
      waiting.pop_front();
    }
    work();
  }
}

}  // namespace

int GetHostByName(const std::string& name, HostEntry* entry) {
  return GetHost(
      [&](hostent* host, char* buffer, size_t size, hostent** found, int* error) {
        return gethostbyname2_r(name.c_str(), AF_INET, host, buffer, size, found, error);
      },
      entry);
}

int GetHostByAddress(const SocketAddress& address, HostEntry* entry) {
  return GetHost(
      [&](hostent* host, char* buffer, size_t size, hostent** found, int* error) {
        bool is_ipv4 = address.family == AddressFamily::kIPv4;
        const void* bytes = is_ipv4 ? &address.ipv4 : static_cast<const void*>(&address.ipv6.bytes);
        return gethostbyaddr_r(bytes, is_ipv4 ? 4 : 16, is_ipv4 ? AF_INET : AF_INET6, host, buffer, size,
                               found, error);
      },
      entry);
}

int GetServiceByName(const std::string& name, const std::string& protocol, ServiceEntry* entry) {
  return GetService(
      [&](servent* service, char* buffer, size_t size, servent** found) {
        return getservbyname_r(name.c_str(), OrAny(protocol), service, buffer, size, found);
      },
      entry);
}

int GetServiceByPort(int port, const std::string& protocol, ServiceEntry* entry) {
  return GetService(
      [&](servent* service, char* buffer, size_t size, servent** found) {
        return getservbyport_r(htons(static_cast<uint16_t>(port)), OrAny(protocol), service, buffer, size,
                               found);
      },
      entry);
}

bool LookUpThread::Run(std::function<void()> work) {
  std::lock_guard lock(mutex);
  if (!is_running && !RunOnThreadOfItsOwn(DoAll)) return false;
  is_running = true;
  waiting.push_back(std::move(work));
  return true;
}

}  // namespace tarn::platform
