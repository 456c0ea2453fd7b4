// The names under which volumes are reached: "Z:", a folder, "drive;server;share". One table for the machine, as a name
// can lead to one storage only. A link belongs to a silo, and in it to everybody or to one logon session.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/driver/tasks/control_call.h"
#include "platform/system/guid.h"

namespace tarn::platform::driver {

struct LinkFlag {
  enum : uint32_t { kSession = 0x1, kNetwork = 0x2, kMountManager = 0x100 };
};

struct Link {
  uint32_t flags = 0;
  Guid silo = {};
  uint64_t session = 0;  // the logon session that it is for
  std::u16string name;
};

// The drive that a name stands for, "Z:" for "Z:" and "Z:;server;share"; empty for none.
std::u16string_view DriveOfLink(std::u16string_view name);

// Link records, as control codes carry them.
[[nodiscard]] int ReadLink(const ControlCall& call, Link* link);
int AnswerLink(ControlCall& call,
               const Link& link);  // kMoreData still delivers the header, which has the length

[[nodiscard]] int AddLink(uint32_t storage, const Link& link);  // kAlreadyExists for a taken name
// Gives the removed link's flags; kFileNotFound when there is no such link.
[[nodiscard]] int RemoveLink(uint32_t storage, const Link& link, uint32_t* flags);
void RemoveLinksOf(uint32_t storage);

std::vector<Link> LinksOf(uint32_t storage);
std::vector<Link> VisibleLinksOf(uint32_t storage, uint64_t session, const Guid& silo);

// The storage that a path leads to and what follows the link's name; false for none.
bool FindLink(std::u16string_view path, uint32_t* storage, std::u16string_view* rest);
bool HasNetworkLink(std::u16string_view server, std::u16string_view share);

}  // namespace tarn::platform::driver
