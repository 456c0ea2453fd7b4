// Another program that is run and waited for. The application need not know of it: its signal handlers and its own waits
// for children never see it.
//
//   ChildProcess tool;
//   if (int error = tool.Start("/usr/bin/tool", {"verify", path})) return error;
//   uint32_t exit_code = 0;
//   if (int error = tool.Wait(&exit_code)) return error;
//
// Functions return an error number and leave it as the thread's last error.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace tarn::platform {

enum class ChildEnvironment { kEmpty, kOurs };

class ChildProcess {
 public:
  ChildProcess() = default;
  ~ChildProcess();  // waits, so that nothing is left behind
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;

  // Its standard input, and output with errors, lead here; else to nowhere. To be called before Start.
  [[nodiscard]] int CreatePipes();

  // Without a shell, and in a session of its own: what stops the application's is not meant for it.
  [[nodiscard]] int Start(const std::string& program, const std::vector<std::string>& arguments,
                          ChildEnvironment environment = ChildEnvironment::kEmpty);
  // The same for a program that may outlive us: nobody waits for it.
  [[nodiscard]] int StartOnItsOwn(const std::string& program, const std::vector<std::string>& arguments);
  void AddVariable(std::string variable) {
    variables_.push_back(std::move(variable));
  }  // "NAME=VALUE", before

  [[nodiscard]] int Write(const void* bytes, size_t count);  // kBrokenPipe when it has ended
  void CloseInput();
  [[nodiscard]] int Read(void* buffer, size_t count, size_t* read);  // fewer bytes: it has closed its output
  int ReceiveFile();  // the descriptor that it sends through its standard input; -1 when it ends without

  // Closes the pipes, so that it can't wait for us. For a program that a signal ended 128 and the signal.
  [[nodiscard]] int Wait(uint32_t* exit_code);

 private:
  struct Ends {
    int ours = -1;
    int its = -1;
  };
  struct Program;
  template <typename Run>
  int Start(Program* program, Run run);  // in the new process
  void Close();

  Ends input_, output_;
  std::vector<std::string> variables_;
  int process_ = 0;
};

}  // namespace tarn::platform
