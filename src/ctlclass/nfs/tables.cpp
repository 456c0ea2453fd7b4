#include "ctlclass/nfs/tables.h"

#include <string>

#include "netlib/base/errors.h"
#include "nfs/server.h"
#include "platform/text/text.h"
#include "tarnconnect.h"

namespace tarn {

namespace {

using Context = nfs::Nfs4CompoundContext;

NfsServer& ServerOf(ComponentBase& core) {
  return static_cast<NfsServer&>(core);
}

// Texts in the form that the frame takes. The thread has one for each property until it asks for the same again.
template <int32_t kProperty>
int64_t TextOf(std::string_view text) {
  static thread_local std::u16string wide;
  wide.resize(text.size());
  const auto size = static_cast<int>(text.size());
  wide.resize(size == 0 ? 0
                        : platform::MultiByteToWideChar(platform::CodePage::kUtf8, text.data(), size,
                                                        wide.data(), size));
  return event::AddressOf(wide.c_str());
}

// Properties

constexpr ListRow kConnections = {
    [](ComponentBase& core, int32_t index) { return ServerOf(core).FindConnection(index) != nullptr; },
    "Invalid ConnectionId"};

// What a connection's last call says.
template <auto Answer>
int64_t OfConnection(ComponentBase& core, int32_t index) {
  const Context* context = ServerOf(core).FindContext(index);
  return context ? Answer(*context) : 0;
}

int64_t GidsOf(const Context& context) {
  return TextOf<NFS_Property_ClientGids>(context.Credentials().gids);
}
int64_t PathOf(const Context& context) {
  return TextOf<NFS_Property_ClientCurrentPath>(context.CurrentPath());
}
int64_t GidOf(const Context& context) {
  return context.Credentials().gid;
}
int64_t UidOf(const Context& context) {
  return context.Credentials().uid;
}

constexpr PropertyKind kNumber = PropertyKind::kNumber, kText = PropertyKind::kText;
constexpr int32_t kCurrentPathAgain = 7;  // the same under a second number

constexpr PropertyRow kProperties[] = {
    {NFS_Property_ConnectionCount, kNumber,
     [](ComponentBase& core, int32_t) -> int64_t { return ServerOf(core).ConnectionCount(); }},
    {NFS_Property_ClientGids, kText, &OfConnection<&GidsOf>, nullptr, &kConnections},
    {NFS_Property_ClientConnected, kNumber,
     [](ComponentBase& core, int32_t index) -> int64_t { return ServerOf(core).IsConnected(index); }, nullptr,
     &kConnections},
    {NFS_Property_ClientCurrentPath, kText, &OfConnection<&PathOf>, nullptr, &kConnections},
    {NFS_Property_ClientGid, kNumber, &OfConnection<&GidOf>, nullptr, &kConnections},
    {kCurrentPathAgain, kText, &OfConnection<&PathOf>, nullptr, &kConnections},
    {NFS_Property_ClientRemotePort, kNumber,
     [](ComponentBase& core, int32_t index) -> int64_t {
       return ServerOf(core).GetConnectionRemotePort(index);
     },
     nullptr, &kConnections},
    {NFS_Property_ClientUid, kNumber, &OfConnection<&UidOf>, nullptr, &kConnections},
    {NFS_Property_Listening, kNumber,
     [](ComponentBase& core, int32_t) -> int64_t { return ServerOf(core).IsListening(); }},
    {NFS_Property_LocalHost, kText,
     [](ComponentBase& core, int32_t) {
       return TextOf<NFS_Property_LocalHost>(ServerOf(core).GetLocalHostSetting());
     },
     [](ComponentBase& core, int64_t value) -> int {
       String host;
       const auto* text = reinterpret_cast<const char16_t*>(static_cast<intptr_t>(value));
       if (int error = host.AssignMultiByteFromUtf16(text, platform::CodePage::kUtf8)) return error;
       return ServerOf(core).SetLocalHost(host.Data());
     }},
    {NFS_Property_LocalPort, kNumber,
     [](ComponentBase& core, int32_t) -> int64_t { return ServerOf(core).GetLocalPort(); },
     [](ComponentBase& core, int64_t value) { return ServerOf(core).SetLocalPort(static_cast<int>(value)); }},
};

// Methods

int64_t Int64(const MethodCall& call, int i) {
  const auto* value = call.Address<const int64_t>(i);
  return value ? *value : 0;
}

std::string Utf8(const MethodCall& call, int i) {
  const char16_t* wide = call.Text(i);
  std::string text(platform::WideCharToMultiByte(platform::CodePage::kUtf8, wide, -1, nullptr, 0), '\0');
  platform::WideCharToMultiByte(platform::CodePage::kUtf8, wide, -1, text.data(),
                                static_cast<int>(text.size()));
  if (!text.empty()) text.pop_back();
  return text;
}

int AddDirEntry(ComponentBase& core, MethodCall& call) {
  constexpr int kResult = 12;
  nfs::DirEntry entry;
  entry.name = Utf8(call, 1);
  entry.file_id = static_cast<uint64_t>(Int64(call, 2));
  entry.cookie = Int64(call, 3);
  entry.mode = call.Int(4);
  entry.user = Utf8(call, 5);
  entry.group = Utf8(call, 6);
  entry.link_count = call.Int(7);
  entry.size = Int64(call, 8);
  entry.access_time = Int64(call, 9);
  entry.modification_time = Int64(call, 10);
  entry.creation_time = Int64(call, 11);
  int32_t result;
  if (int error = ServerOf(core).AddDirEntry(call.Int(0), entry, &result)) return error;
  call.SetInt(kResult, result);
  return 0;
}

constexpr MethodRow kMethods[] = {
    {NFS_Method_CloseConnection, "int",
     [](ComponentBase& core, MethodCall& call) { return ServerOf(core).Disconnect(call.Int(0)); }},
    {NFS_Method_DoEvents, "", [](ComponentBase& core, MethodCall&) { return ServerOf(core).DoEvents(); }},
    {NFS_Method_AddDirEntry, "int text int64* int64* int text text int int64* int64* int64* int64* -> int",
     &AddDirEntry},
    {NFS_Method_Shutdown, "", [](ComponentBase& core, MethodCall&) { return ServerOf(core).Shutdown(); }},
    {NFS_Method_StartListening, "",
     [](ComponentBase& core, MethodCall&) { return ServerOf(core).SetListening(true); }},
    {NFS_Method_StopListening, "",
     [](ComponentBase& core, MethodCall&) { return ServerOf(core).SetListening(false); }},
};

}  // namespace

std::span<const PropertyRow> NfsPropertyRows() {
  return kProperties;
}

std::span<const MethodRow> NfsMethodRows() {
  return kMethods;
}

}  // namespace tarn
