// NetInfo: look-ups of hosts and services.

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>

#include "netlib/base/errors.h"
#include "netlib/sockets/errors.h"
#include "netlib/sockets/lookup/net_info.h"

namespace tarn {

using platform::AddressFamily;
using platform::HostEntry;
using platform::ServiceEntry;
using platform::SocketAddress;

namespace {

constexpr size_t kMostRequests = 96;
constexpr uint32_t kReplyMessage = 1131;

std::string Joined(const std::vector<std::string>& texts) {
  std::string list;
  for (const std::string& text : texts) list += (list.empty() ? "" : " ") + text;
  return list;
}

}  // namespace

struct NetInfo::Request {
  uint64_t number = 0;
  std::mutex mutex;                          // guards window, through which the answer is announced
  platform::SocketWindow* window = nullptr;  // null once it is cancelled

  int error = 0;
  HostEntry host;
  std::optional<ServiceEntry> service;
};

int NetInfo::LookUpHost(LookUp look_up) {
  if (!blocking_resolve_) return Start(std::move(look_up));
  Request request;
  if (int error = look_up(request)) return error;
  Take(request.host);
  return Complete(0, 0);
}

int NetInfo::Start(LookUp look_up) {
  if (requests_.size() >= kMostRequests)
    return SetError(SocketResult::kTooManyRequests, "Request queue is full.");
  auto request = std::make_shared<Request>();
  request->number = ++last_request_;
  request->window = &MessageWindow();
  bool runs = platform::LookUpThread::Run([request, look_up = std::move(look_up)] {
    request->error = look_up(*request);
    std::lock_guard lock(request->mutex);
    if (request->window) request->window->Post(request->number, kReplyMessage);
  });
  if (!runs) return Error::kOutOfMemory;
  requests_.push_back(std::move(request));
  return 0;
}

int NetInfo::CancelRequests() {
  ClearLastError();
  for (const std::shared_ptr<Request>& request : requests_) {
    std::lock_guard lock(request->mutex);
    request->window = nullptr;
  }
  requests_.clear();
  return 0;
}

void NetInfo::OnSocketReady(SocketHandle number, unsigned) {
  auto found = std::ranges::find(requests_, number, [](const auto& request) { return request->number; });
  if (found == requests_.end()) {
    OnError(SocketResult::kUnknownRequest, "Message for unknown request.");
    return;
  }
  std::shared_ptr<Request> request = *found;
  requests_.erase(found);
  if (request->error == 0 && request->service) Take(*request->service);
  if (request->error == 0 && !request->service) Take(request->host);
  Complete(number, request->error);
}

int NetInfo::Complete(uint64_t request, int code) {
  if (code != 0) FormatNetworkError(code);
  return OnRequestComplete(request, code, code == 0 ? "OK" : std::string(LastErrorText()).c_str());
}

void NetInfo::Take(const HostEntry& host) {
  answers_.name = host.name;
  answers_.aliases = Joined(host.aliases);
  std::vector<std::string> others;
  for (const SocketAddress& address : host.addresses) {
    std::string text = AddressText(address);
    if (answers_.address.empty())
      answers_.address = text;
    else if (text != answers_.address)
      others.push_back(text);
  }
  answers_.other_addresses = Joined(others);
}

void NetInfo::Take(const ServiceEntry& service) {
  answers_.service_name = service.name;
  answers_.service_port = service.port;
  answers_.service_aliases = Joined(service.aliases);
  answers_.service_protocol.clear();
}

int NetInfo::ResolveName(const char* name) {
  ClearLastError();
  answers_ = {};
  if (use_ipv6_) return ResolveIPv6(name, false);
  return LookUpHost(
      [name = std::string(name)](Request& request) { return platform::GetHostByName(name, &request.host); });
}

int NetInfo::ResolveAddress(const char* text) {
  ClearLastError();
  answers_ = {};
  if (*text == 0) return 0;
  if (use_ipv6_ || strchr(text, ':')) return ResolveIPv6(text, true);
  SocketAddress address;
  if (!platform::ParseIPv4(text, &address.ipv4))
    return SetError(SocketResult::kNoSuchHost, "Could not resolve remote host: No such host is known.");
  return LookUpHost(
      [address](Request& request) { return platform::GetHostByAddress(address, &request.host); });
}

// At once, whatever BlockingResolve says.
int NetInfo::ResolveIPv6(const char* host, bool wants_name) {
  SocketAddress address{.family = AddressFamily::kIPv6};
  int error = platform::LookUpIPv6(host, &address.ipv6);
  if (error == 0) {
    answers_.address = AddressText(address);
    HostEntry entry;
    if (wants_name) answers_.name = host;
    if (wants_name && platform::GetHostByAddress(address, &entry) == 0) answers_.name = entry.name;
  }
  Complete(0, error);
  return error;
}

int NetInfo::ResolveService(const char* name, const char* protocol) {
  ClearLastError();
  answers_ = {};
  answers_.service_protocol = protocol;
  return Start([name = std::string(name), protocol = std::string(protocol)](Request& request) {
    return platform::GetServiceByName(name, protocol, &request.service.emplace());
  });
}

int NetInfo::ResolveServicePort(int port, const char* protocol) {
  ClearLastError();
  answers_ = {};
  answers_.service_port = port;
  answers_.service_protocol = protocol;
  return Start([port, protocol = std::string(protocol)](Request& request) {
    return platform::GetServiceByPort(port, protocol, &request.service.emplace());
  });
}

}  // namespace tarn
