// The file that a program means by a node. The kernel may have looked the name up long ago; since then the file was renamed,
// deleted or replaced, through the volume or behind it.
//
//   - One that was deleted while open goes on under a hidden name, and the node leads there.
//   - An open file is lost when its name leads to another one, or nowhere, by a change behind the volume. The application tells no
//     more of it than its open handles do, so the last that was heard of it holds.
//
// Another file never takes a node's place: who has looked at one by a descriptor changes that, or none. So where it is gone, calls
// answer -ESTALE, and the kernel looks the name up again for who came by that.
#pragma once

#include "platform/driver/kernel/call.h"

namespace tarn::platform::driver {

// The path under which the library knows a node's file.
struct NodePath {
  std::u16string path;
  bool is_name = true;   // by which the kernel knows the node
  uint32_t changes = 0;  // Volume::ChangesAt() the path
  bool operator==(const NodePath&) const = default;
};
int FindPath(const KernelCall& call, uint64_t node, VolumePtr* volume, NodePath* found);
bool IsOvertaken(const KernelCall& call, uint64_t node,
                 const NodePath& path);  // the node's path is another by now

Task<Outcome<KernelInformation>> InformOfNode(CallPtr call, uint64_t node, NodePath* at);

// Opens a node's file while others may rename or replace it.
using OpenFunction =
    std::function<Task<Outcome<HandlePtr>>(const VolumePtr& volume, const std::u16string& path)>;
Task<Outcome<HandlePtr>> OpenNodeWith(CallPtr call, uint64_t node, OpenFunction open);
Task<Outcome<HandlePtr>> OpenNodeFor(CallPtr call, uint64_t node, uint32_t access);  // for the driver itself

}  // namespace tarn::platform::driver
