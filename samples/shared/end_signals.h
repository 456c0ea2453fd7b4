// What ends a drive: Ctrl+C, `kill`, and its user's logging out, unless `nohup` lets it stay.
//
//   const sigset_t signals = BlockEndSignals();  // before any thread is there, so that only this one gets them
//   int signal = 0;
//   sigwait(&signals, &signal);
#pragma once

#include <csignal>

// Waited for, a signal comes also when it is ignored.
inline sigset_t BlockEndSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  struct sigaction at_logout = {};
  sigaction(SIGHUP, nullptr, &at_logout);
  if (at_logout.sa_handler != SIG_IGN) sigaddset(&signals, SIGHUP);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  return signals;
}
