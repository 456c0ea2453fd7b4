/*
 * Gives a thread a message queue when it first needs one, and lets other threads post to it, or
 * send and wait for the answer. The queues hang in one list under one mutex, where a thread is
 * found by its number until it ends. A sent message points to a MessageReply on the sender's
 * stack, and whoever disposes of the message must settle that reply: DispatchMessage(),
 * RemoveMessagesTo() or the queue's destructor. An optional source adds messages of its own and is
 * where WaitForMessage() waits.
 */
#include "platform/threads/messages.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "platform/threads/thread_slots.h"

namespace tarn::platform {

struct MessageReply {
  std::optional<intptr_t> answer;
  // Tells a reply settled without an answer from one still pending.
  bool is_settled = false;
};

namespace {

struct Queue;

std::mutex mutex;  // guards the list of all queues and what is in them
Queue* first_queue = nullptr;
auto& settled = *new std::condition_variable;  // some reply is; who waits for it at exit() would hold that up

// With the lock.
void Settle(const Message& message, std::optional<intptr_t> answer) {
  if (message.reply == nullptr) return;
  *message.reply = {answer, true};
  // Wakes all, since the senders share this one condition and each looks at its own reply.
  settled.notify_all();
}

struct Queue {
  Queue() {
    std::lock_guard lock(mutex);
    next = first_queue;
    first_queue = this;
  }
  ~Queue() {
    std::lock_guard lock(mutex);
    Queue** link = &first_queue;
    while (*link != this) link = &(*link)->next;
    *link = next;
    // Frees the senders whose messages nobody will take now; they get no answer.
    for (const Message& message : messages) Settle(message, {});
  }

  void Add(const Message& message) {
    messages.push_back(message);
    has_messages.store(true, std::memory_order_release);
    // The owner is plainly running when it adds a message itself; only another thread has to wake
    // it.
    if (source && thread != GetCurrentThreadId()) source->Wake();
  }

  void Collect(int milliseconds) {
    // Without the lock, since this may wait and other threads must be able to post meanwhile.
    std::vector<Message> collected = source->Collect(milliseconds);
    std::lock_guard lock(mutex);
    for (const Message& message : collected) Add(message);
  }

  const uint32_t thread = GetCurrentThreadId();
  // Whether messages has any, changed with the lock but readable without it.
  std::atomic<bool> has_messages = false;
  std::deque<Message> messages;
  std::shared_ptr<MessageSource> source;  // only the thread itself changes it, with the lock
  Queue* next = nullptr;
};

thread_local Queue* own_queue = nullptr;  // asked for every few bytes of a copy, so without a guard

Queue& OwnQueue() {
  thread_local Queue queue;
  own_queue = &queue;
  return queue;
}

}  // namespace

bool PeekMessage(Message* message, const Window* only) {
  Queue& queue = own_queue ? *own_queue : OwnQueue();
  if (queue.source) queue.Collect(0);
  if (!queue.has_messages.load(std::memory_order_acquire)) return false;
  std::lock_guard lock(mutex);
  // kQuit passes the filter for any window, so a loop that serves a single window still sees it.
  auto found = std::ranges::find_if(queue.messages, [only](const Message& candidate) {
    return only == nullptr || candidate.window == only || candidate.number == MessageNumber::kQuit;
  });
  if (found == queue.messages.end()) return false;
  *message = *found;
  // If it carries a reply, the message must now get to DispatchMessage(): once off the queue,
  // nothing else settles it.
  queue.messages.erase(found);
  queue.has_messages.store(!queue.messages.empty(), std::memory_order_relaxed);
  return true;
}

void DispatchMessage(const Message& message) {
  // Outside the lock, so that OnMessage() can itself post or send.
  const intptr_t answer = message.window ? message.window->OnMessage(message) : 0;
  if (message.reply == nullptr) return;
  std::lock_guard lock(mutex);
  Settle(message, answer);
}

void PostQuitMessage(int exit_code) {
  // Before the lock: a thread's first call constructs its Queue, which takes the same mutex.
  Queue& queue = OwnQueue();
  std::lock_guard lock(mutex);
  queue.Add({.number = MessageNumber::kQuit, .value = static_cast<uintptr_t>(exit_code)});
}

bool PostThreadMessage(uint32_t thread_id, const Message& message) {
  std::lock_guard lock(mutex);
  for (Queue* queue = first_queue; queue; queue = queue->next)
    if (queue->thread == thread_id) return queue->Add(message), true;
  // A thread has no queue until it first peeks, waits, sets a source or posts its quit message.
  return false;
}

std::optional<intptr_t> SendThreadMessage(uint32_t thread_id, const Message& message) {
  // Waiting for its own queue would never end, so the call is direct.
  if (thread_id == GetCurrentThreadId()) return message.window ? message.window->OnMessage(message) : 0;
  MessageReply reply;
  Message sent = message;
  sent.reply = &reply;
  if (!PostThreadMessage(thread_id, sent)) return {};
  std::unique_lock lock(mutex);
  // The reply may be settled before the wait begins, which the condition covers. Returning earlier
  // would leave the message with a pointer to a dead reply.
  settled.wait(lock, [&] { return reply.is_settled; });
  return reply.answer;
}

void RemoveMessagesTo(const Window& window, std::optional<uintptr_t> value) {
  std::lock_guard lock(mutex);
  for (Queue* queue = first_queue; queue; queue = queue->next) {
    std::erase_if(queue->messages, [&](const Message& message) {
      const bool goes = message.window == &window && (!value || message.value == *value);
      // A sender that waits for one of these goes on without an answer.
      if (goes) Settle(message, {});
      return goes;
    });
    queue->has_messages.store(!queue->messages.empty(), std::memory_order_relaxed);
  }
}

void SetMessageSource(std::shared_ptr<MessageSource> source) {
  Queue& queue = OwnQueue();
  std::lock_guard lock(mutex);
  queue.source = std::move(source);
}

void WaitForMessage(int milliseconds) {
  Queue& queue = OwnQueue();
  // Add() stores has_messages before it calls Wake(), so a message that comes just after this
  // check still reaches the source.
  if (queue.source && !queue.has_messages.load(std::memory_order_acquire)) queue.Collect(milliseconds);
}

}  // namespace tarn::platform
