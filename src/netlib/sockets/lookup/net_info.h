// What this machine knows of its network: names, addresses and services, its adapters, and its neighbours.
//
//   NetInfo info;
//   info.SetBlockingResolve(true);
//   if (int error = info.ResolveName("localhost")) …
//   Use(info.Answer().address);
//
// Without BlockingResolve a look-up returns at once, and OnRequestComplete comes while somebody waits. One thread at a time.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "netlib/sockets/lookup/adapter_fields.h"
#include "netlib/sockets/lookup/dns_cache.h"
#include "netlib/sockets/socket.h"
#include "platform/sockets/host_entries.h"

namespace tarn {

class NetInfo : public Socket {
 public:
  NetInfo();
  ~NetInfo() override;

  int Config(ConfigSetting& setting, const char** result) override;
  void SetBlockingResolve(bool on) { blocking_resolve_ = on; }

  // The last look-up's. Lists are joined with blanks.
  struct Answers {
    std::string address;
    std::string other_addresses;
    std::string name;
    std::string aliases;
    std::string service_name;
    int service_port = 0;
    std::string service_aliases;
    std::string service_protocol;
  };
  const Answers& Answer() const { return answers_; }

  int ResolveName(const char* name);
  int ResolveAddress(const char* address);
  // Of one protocol, "tcp" or "udp", or any.
  int ResolveService(const char* name, const char* protocol = "");
  int ResolveServicePort(int port, const char* protocol = "");
  int CancelRequests();

  int Refresh();  // looks at the adapters again, and cancels look-ups
  int AdapterCount() const { return static_cast<int>(adapters_.size()); }
  int SelectAdapter(int index);  // kBadAdapterIndex
  const AdapterFields& Adapter() const { return fields_; }
  const platform::NetworkParameters& Parameters() const { return parameters_; }

  // As hexadecimal digits with dashes; the neighbour is asked unless it is known.
  int GetMacAddressIPv6(const platform::SocketAddress& address, std::string* mac);

  // What the system's resolver remembers, as a text. Nothing where it tells nobody.
  int DumpDnsCache(std::string* dump);
  void SetDnsCache(DnsCache* cache) { dns_cache_ = cache; }

  // The events.
  virtual int OnRequestComplete(uint64_t /*request*/, int /*code*/, const char* /*description*/) { return 0; }
  virtual int OnError(int /*code*/, const char* /*text*/) { return 0; }

 private:
  // A look-up's answer, which the thread that waits for it shares.
  struct Request;
  using LookUp = std::function<int(Request&)>;

  void OnSocketReady(SocketHandle request, unsigned ready) override;
  int LookUpHost(LookUp look_up);
  int Start(LookUp look_up);
  int ResolveIPv6(const char* host, bool wants_name);
  void Take(const platform::HostEntry& host);
  void Take(const platform::ServiceEntry& service);
  int Complete(uint64_t request, int code);
  void LoadInterfaces();

  Answers answers_;
  std::vector<std::shared_ptr<Request>> requests_;  // that nobody has heard of yet
  uint64_t last_request_ = 0;
  bool blocking_resolve_ = false;

  platform::NetworkParameters parameters_;
  std::vector<platform::NetworkAdapter> adapters_;
  int64_t load_time_ = 0;  // seconds since 1970
  int selected_ = 0;
  AdapterFields fields_;
  bool use_old_api_ = false;
  bool default_to_machine_settings_ = true;
  std::string arp_address_;
  DnsCache* dns_cache_ = nullptr;
};

}  // namespace tarn
