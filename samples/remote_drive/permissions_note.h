// What is noted with a file or folder of its permissions, for who tells the remote's what was set here: somebody there may have made it
// private since, which the program that sets them hasn't seen.
#pragma once

#include <sys/stat.h>

#include <chrono>
#include <cstdint>

struct PermissionsNote {
  uint16_t shared = 0;  // the mode that both sides had last; 0 when they never had the same
  uint8_t is_set = 0;   // here, since then
  uint8_t taken = 0;    // from others, by what came from the remote then:
  uint32_t when = 0;    // in seconds

  static constexpr mode_t kOthers = S_IRWXG | S_IRWXO;

  static uint32_t Now() {
    using std::chrono::system_clock, std::chrono::seconds, std::chrono::floor;
    return static_cast<uint32_t>(floor<seconds>(system_clock::now().time_since_epoch()).count());
  }
  // For what shows here from now on in place of `before`: the same once more takes nothing anew.
  PermissionsNote Next(mode_t now, mode_t before) const {
    if (now == before && now == shared) return {.shared = shared, .taken = taken, .when = when};
    return {.shared = static_cast<uint16_t>(now),
            .taken = static_cast<uint8_t>(before & ~now & kOthers),
            .when = Now()};
  }

  // For who sets others now: programs look at a file's first, and what was taken just then they haven't seen.
  PermissionsNote AsSeen() const {
    constexpr int64_t kMostForLook = 1;
    const bool is_just_taken = Now() <= when + kMostForLook;
    return {.shared = static_cast<uint16_t>(is_just_taken ? shared | taken : shared), .is_set = is_set};
  }

  // Those of `here` that were given since both sides had the same: all, if they never had.
  mode_t GivenBy(mode_t here) const { return shared == 0 ? here : here & ~mode_t{shared}; }
};
