// For what can as well be done a little later: false when there is no memory for it now, or no thread.
//
//   while (!end.stop_requested()) {
//     (void)TryNow([&] { LookAround(); });
//     Sleep();
//   }
#pragma once

#include <new>
#include <system_error>

template <typename Work>
bool TryNow(const Work& work) {
  try {
    work();
    return true;
  } catch (const std::bad_alloc&) {
  } catch (const std::system_error&) {
  }
  return false;
}
