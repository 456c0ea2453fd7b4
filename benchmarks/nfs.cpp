// Our NFS server, with an application that keeps its files in memory, beside another server that does the same:
//
//   bench_nfs              ours alone
//   bench_nfs PORT         beside the one at that port, which has a folder /mem; ganesha_mem.conf starts such a one
//
// Both get the same calls, packed by libnfs, from clients that wait for each reply.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <tarnconnect.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <thread>

#include "memory_drive/event.h"
#include "nfs/client.h"

using namespace tarn::nfs;

namespace {

// Measures NFS calls against an in-memory server in a forked child and, if a port is given,
// against a second server. The child reports its port through a pipe; the parent then fills each
// server through Prepare, which returns the handles that the loads use. SecondsFor runs a load
// with one thread, one connection and one file for each client. The best of three rounds is
// printed, first for one connection and then for eight.
constexpr int kNames = 10'000, kMostConnections = 8;
constexpr uint32_t kLarge = 0x100000, kSmall = 4096;

void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

// The application

class MemoryServer {
 public:
  // Runs in the child and doesn't return: once the port is reported, it handles events until the
  // process is killed.
  [[noreturn]] void Run(int ports) {
    // Linux kills this process when its parent ends, so a failed Require in the parent leaves no
    // server behind.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // 0x41FF is octal 40777, a directory open to everyone. The index operator creates the entry.
    files_["/mem"].mode = 0x41FF;
    files_["/"].mode = 0x41FF;
    server_ = TarnConnect_NFS_Create(&OnEvent, reinterpret_cast<intptr_t>(this), nullptr, 0);
    // With port 0 the system picks a free one, which can be read back only after listening has
    // started.
    TarnConnect_NFS_Set(server_, NFS_Property_LocalPort, 0, 0, 0);
    Require(Do(NFS_Method_StartListening) == 0, "listening");
    int port = static_cast<int>(TarnConnect_NFS_Get(server_, NFS_Property_LocalPort, 0, 0, nullptr));
    // The parent blocks on the pipe until this arrives, so it can't connect too early.
    Require(write(ports, &port, sizeof port) == sizeof port, "pipe");
    for (;;) Do(NFS_Method_DoEvents);
  }

 private:
  struct File {
    // Octal 100666: a regular file that everyone may read and write.
    int32_t mode = 0x81B6;
    // Zero means that no id has been given yet; Open gives one.
    int64_t id = 0;
    std::string data;
  };

  // user_data is the object's own address, as passed to TarnConnect_NFS_Create, which leads from
  // the plain callback back to the object.
  static int32_t OnEvent(int64_t user_data, int32_t id, int32_t count, int64_t* values, int32_t* lengths) {
    reinterpret_cast<MemoryServer*>(user_data)->Handle(id, Event(count, values, lengths));
    return 0;
  }
  int Do(int32_t method) {
    int64_t values[2] = {};
    int32_t lengths[2] = {};
    return TarnConnect_NFS_Do(server_, method, 0, values, lengths, nullptr);
  }

  // A context other than zero is the File pointer that Open stored, which saves the search by
  // path. Such pointers stay valid because std::map doesn't move its elements and nothing here
  // erases one. The result is null for an unknown path without a context.
  File* Find(const Event& event, int path, int context) {
    if (event.Int(context) != 0) return reinterpret_cast<File*>(event.Int(context));
    auto found = files_.find(event.Text(path));
    return found != files_.end() ? &found->second : nullptr;
  }

  void Handle(int32_t id, Event event) {
    switch (id) {
      case NFS_Event_Lookup:
        return event.Answer(files_.contains(event.Text(NFS_Lookup_Path)) ? 0 : NFS_Status_NoEntry);
      case NFS_Event_GetAttr: {
        File* file = Find(event, NFS_GetAttr_Path, NFS_GetAttr_FileContext);
        if (file == nullptr) return event.Answer(NFS_Status_NoEntry);
        event.Int64(NFS_GetAttr_FileId) = file->id;
        event.Set(NFS_GetAttr_Mode, file->mode);
        event.Int64(NFS_GetAttr_Size) = static_cast<int64_t>(file->data.size());
        return;
      }
      case NFS_Event_Open: {
        // The index operator creates a missing file. Its id comes from the grown map, so ids rise
        // in the order of creation: with the two folders present, the first file makes the size 3
        // and gets 103. Opening it again keeps the id.
        File& file = files_[event.Text(NFS_Open_Path)];
        if (file.id == 0) file.id = static_cast<int64_t>(files_.size()) + 100;
        return event.Set(NFS_Open_FileContext, reinterpret_cast<intptr_t>(&file));
      }
      case NFS_Event_Read: {
        const std::string& data = Find(event, NFS_Read_Path, NFS_Read_FileContext)->data;
        // copy throws for an offset beyond the end, so the offset is limited to the size; such a
        // read returns no bytes and reports the end.
        const size_t offset = std::min(data.size(), static_cast<size_t>(event.Int64(NFS_Read_Offset)));
        // copy returns what was really there, which can be less than asked for. In a file of 1
        // MiB, 4096 bytes from 0 leave eof false, while 1 MiB from 0 sets it.
        const size_t count = data.copy(event.Buffer(NFS_Read_Buffer), event.Int(NFS_Read_Count), offset);
        event.Set(NFS_Read_Count, static_cast<int64_t>(count));
        return event.Set(NFS_Read_Eof, offset + count == data.size());
      }
      case NFS_Event_Write: {
        std::string& data = Find(event, NFS_Write_Path, NFS_Write_FileContext)->data;
        const size_t offset = event.Int64(NFS_Write_Offset), count = event.Int(NFS_Write_Count);
        // The file only grows here, with zeros in any gap. Writing the same range again, as the
        // WRITE load does, needs no resizing.
        if (data.size() < offset + count) data.resize(offset + count);
        std::memcpy(data.data() + offset, event.Buffer(NFS_Write_Buffer), count);
        return;
      }
      case NFS_Event_ReadDir:
        return List(event);
    }
  }

  // The cookie is the file's id, in whose order the names stand.
  void List(Event& event) {
    // Built once, at the first listing, and then reused, so files created later would not appear.
    // Prepare creates all of them before any load lists. The pointers lead into files_, whose
    // elements stay in place.
    static const std::vector<std::pair<std::string, File*>> names = [this] {
      std::vector<std::pair<std::string, File*>> all;
      // The prefix has five characters, so "/mem/a" becomes "a", and the two folders themselves
      // are left out.
      for (auto& [path, file] : files_)
        if (path.starts_with("/mem/")) all.emplace_back(path.substr(5), &file);
      std::sort(all.begin(), all.end(), [](auto& a, auto& b) { return a.second->id < b.second->id; });
      return all;
    }();
    const int64_t cookie = event.Int64(NFS_ReadDir_Cookie);
    // Continues behind the last entry that the client has seen. Cookie 0 starts at the first name,
    // and cookie 103 at the one after id 103. The binary search depends on the sorting by id
    // above.
    auto next = std::partition_point(names.begin(), names.end(),
                                     [=](const auto& entry) { return entry.second->id <= cookie; });
    // The other slots start at zero. The loop runs while the result slot stays zero; another value
    // from AddDirEntry ends this page, and the client asks again with its last cookie.
    int64_t values[NFS_AddDirEntry_Result + 1] = {event.Int(NFS_ReadDir_ConnectionId)};
    const int64_t size = 0, time = 133'500'000'000'000'000;
    for (; next != names.end() && values[NFS_AddDirEntry_Result] == 0; ++next) {
      // Texts and 64-bit numbers are passed by address, so what they point to has to live until
      // the call below.
      auto address = [](const void* at) { return static_cast<int64_t>(reinterpret_cast<intptr_t>(at)); };
      values[NFS_AddDirEntry_Name] = address(next->first.c_str());
      // One number serves as id and cookie, which is what lets the search above compare the two.
      values[NFS_AddDirEntry_FileId] = values[NFS_AddDirEntry_Cookie] = address(&next->second->id);
      values[NFS_AddDirEntry_Mode] = next->second->mode;
      values[NFS_AddDirEntry_User] = values[NFS_AddDirEntry_Group] = address("0");
      values[NFS_AddDirEntry_Size] = address(&size);
      for (int slot : {NFS_AddDirEntry_ATime, NFS_AddDirEntry_MTime, NFS_AddDirEntry_CTime})
        values[slot] = address(&time);
      int32_t lengths[NFS_AddDirEntry_Result + 1] = {};
      TarnConnect_NFS_Do(server_, NFS_Method_AddDirEntry, NFS_AddDirEntry_Result, values, lengths, nullptr);
    }
  }

  void* server_ = nullptr;
  std::map<std::string, File> files_;
};

// The client

struct NoAnswer {};

// Carries one call at a time. The view from Call points into reply_ and lasts only until the next
// Call, and the result of Run is overwritten by the next Run.
class Connection {
 public:
  explicit Connection(int port) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    Require(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "connecting");
    int on = 1;
    // Sends small calls at once instead of holding them back to be joined with later data.
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // A read that waits 5 seconds fails with EAGAIN, which Receive turns into NoAnswer.
    const timeval limit = {5, 0};
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
  }
  ~Connection() { close(socket_); }

  // The reply's results, behind the head that both servers have.
  tarn::ByteView Call(const std::string& call) {
    // write may take only a part of a large call, such as a 1 MiB WRITE.
    for (size_t sent = 0; sent < call.size();) {
      ssize_t count = write(socket_, call.data() + sent, call.size() - sent);
      Require(count > 0, "sending");
      sent += static_cast<size_t>(count);
    }
    uint8_t mark[4];
    Receive(mark, sizeof mark);
    // The top bit of the record mark flags the last fragment and the other 31 give its length:
    // 0x80000064 means 100 bytes. One fragment is taken as the whole reply.
    const size_t size = tarn::LoadBig<uint32_t>(mark) & 0x7FFFFFFF;
    // The buffer only grows, so equal replies need no new memory; the size has to be kept
    // separately, since older bytes may follow.
    if (reply_.size() < size) reply_.resize(size);
    Receive(reply_.data(), size);
    // Six words of four bytes, which holds for an accepted reply with an empty verifier.
    constexpr size_t kHead = 24;
    return tarn::ByteView(reply_).subspan(kHead, size - kHead);
  }

  // With libnfs' reading of the results.
  COMPOUND4res& Run(std::vector<Op> ops, bool may_fail = false) {
    tarn::ByteView results = Call(MakeCall(std::move(ops)));
    // Decoded results can point into the bytes they were read from, and the next Call overwrites
    // reply_. The copies stay until the connection ends, and a deque doesn't move them when it
    // grows.
    kept_.emplace_back(results.begin(), results.end());
    libnfs_zdrmem_create(&zdr_, kept_.back().data(), static_cast<uint32_t>(kept_.back().size()), ZDR_DECODE);
    result_ = {};
    Require(zdr_COMPOUND4res(&zdr_, &result_) != 0, "reading a reply");
    if (result_.status != 0 && !may_fail) std::fprintf(stderr, "status %d\n", result_.status);
    Require(may_fail || result_.status == 0, "a call");
    return result_;
  }

 private:
  void Receive(uint8_t* to, size_t size) {
    while (size > 0) {
      ssize_t count = read(socket_, to, size);
      if (count < 0 && errno == EAGAIN) throw NoAnswer();
      // Zero means that the server closed the connection, which counts as a failure as well.
      Require(count > 0, "receiving");
      to += count;
      size -= static_cast<size_t>(count);
    }
  }

  const int socket_;
  std::vector<uint8_t> reply_;
  std::deque<std::string> kept_;
  ZDR zdr_;
  COMPOUND4res result_{};
};

struct Prepared {
  std::string folder;
  std::vector<std::string> files;  // one for each connection
};

// Callers put the operation whose result they want at the end of the compound. At least one result
// is required. Pointers inside the returned copy still lead into the connection's kept replies.
nfs_resop4 Last(const COMPOUND4res& reply) {
  return Client::Aligned(reply.resarray.resarray_val + reply.resarray.resarray_len - 1);
}

// The compound must end in GetFh. The handle is copied into a string, so it outlives the
// connection that fetched it.
std::string HandleIn(const COMPOUND4res& reply) {
  const nfs_fh4 handle = Last(reply).nfs_resop4_u.opgetfh.GETFH4res_u.resok4.object;
  return {handle.nfs_fh4_val, handle.nfs_fh4_len};
}

// 10,000 names, of which the first have contents.
Prepared Prepare(int port) {
  // NFSv4.0 wants a client id that is set and then confirmed with the server's verifier before
  // files can be opened. The process id in the name keeps runs apart.
  Connection client(port);
  const SETCLIENTID4resok id = Last(client.Run({SetClientId("bench" + std::to_string(getpid()), "1")}))
                                   .nfs_resop4_u.opsetclientid.SETCLIENTID4res_u.resok4;
  Op confirm = MakeOp(OP_SETCLIENTID_CONFIRM);
  confirm.nfs_argop4_u.opsetclientid_confirm.clientid = id.clientid;
  std::memcpy(confirm.nfs_argop4_u.opsetclientid_confirm.setclientid_confirm, id.setclientid_confirm, 8);
  client.Run({confirm});
  Prepared prepared;
  prepared.folder = HandleIn(client.Run({PutRoot(), Lookup("mem"), GetFh()}));
  // The bound is included, so 10,001 files are made, numbered 0 to 10,000. ListAll counts on more
  // than kNames, and the LOOKUP load on number 77.
  for (int i = 0; i <= kNames; ++i) {
    Op open = Create("a name of usual length " + std::to_string(i), UNCHECKED4, Attributes({Mode(0666)}));
    // Adding to 1000000 keeps the number at seven digits, so with the letter each owner has
    // exactly the 8 characters stated.
    open.nfs_argop4_u.opopen.owner = {id.clientid, {8, Keep("o" + std::to_string(1000000 + i))}};
    const COMPOUND4res& reply = client.Run({PutFh(prepared.folder), open, GetFh()});
    // SecondsFor indexes these handles by connection, so there must be at least as many as the
    // most connections used.
    if (i < kMostConnections) prepared.files.push_back(HandleIn(reply));
  }
  for (const std::string& file : prepared.files)
    client.Run({PutFh(file), Write(0, std::string(kLarge, 'x'))});
  return prepared;
}

// Measuring

struct Load {
  const char* name;
  // The total for all connections together; SecondsFor divides it among them.
  int calls;
  // A plain function pointer, so the lambdas in kLoads can't capture anything.
  void (*run)(Connection& client, const std::string& folder, const std::string& file, int calls);
};

// The call is packed once and the same bytes are sent each time, so the client adds little to the
// measured time. Only the first word of the results, the status of the compound, is checked.
void Repeat(Connection& client, const std::string& call, int calls) {
  for (int i = 0; i < calls; ++i) Require(tarn::LoadBig<uint32_t>(client.Call(call).data()) == 0, "a call");
}

void ListAll(Connection& client, const std::string& folder, const std::string&, int calls) {
  constexpr uint32_t kPage = 32768;
  for (int i = 0; i < calls; ++i) {
    int names = 0;
    uint64_t cookie = 0;
    // Each page starts from the cookie of the last entry of the page before, until the server
    // reports the end.
    for (bool eof = false; !eof;) {
      const nfs_resop4 last = Last(client.Run(
          {PutFh(folder),
           ReadDir(cookie, kPage, {FATTR4_TYPE, FATTR4_SIZE, FATTR4_FILEID, FATTR4_MODE, FATTR4_TIME_MODIFY},
                   kPage)}));
      const dirlist4& page = last.nfs_resop4_u.opreaddir.READDIR4res_u.resok4.reply;
      eof = page.eof != 0;
      for (const entry4* next = page.entries; next != nullptr; ++names) {
        const entry4 entry = Client::Aligned(next);
        cookie = entry.cookie;
        next = entry.nextentry;
      }
    }
    Require(names > kNames, "listing all names");
  }
}

const Load kLoads[] = {
    {"1 MiB READ", 100,
     [](Connection& client, const std::string&, const std::string& file, int calls) {
       Repeat(client, MakeCall({PutFh(file), Read(0, kLarge)}), calls);
     }},
    {"1 MiB WRITE", 100,
     [](Connection& client, const std::string&, const std::string& file, int calls) {
       Repeat(client, MakeCall({PutFh(file), Write(0, std::string(kLarge, 'y'))}), calls);
     }},
    {"4 KiB READ", 4000,
     [](Connection& client, const std::string&, const std::string& file, int calls) {
       Repeat(client, MakeCall({PutFh(file), Read(0, kSmall)}), calls);
     }},
    {"LOOKUP and GETATTR", 4000,
     [](Connection& client, const std::string& folder, const std::string&, int calls) {
       Repeat(client,
              MakeCall({PutFh(folder), Lookup("a name of usual length 77"), GetFh(),
                        GetAttr({FATTR4_TYPE, FATTR4_SIZE, FATTR4_MODE, FATTR4_TIME_MODIFY})}),
              calls);
     }},
    {"listing 10,000 names", 1, &ListAll},
};

// Returns the elapsed time divided by the calls of all connections, so with several of them it
// shows throughput and not the wait for one reply. Each connection makes its share plus one: 100
// calls over 8 connections become 13 each, 104 in all.
double SecondsFor(const Load& load, int port, const Prepared& prepared, int connections) {
  std::vector<std::unique_ptr<Connection>> clients;
  // Connecting is done before the clock starts.
  for (int i = 0; i < connections; ++i) clients.push_back(std::make_unique<Connection>(port));
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::thread> threads;
  for (int i = 0; i < connections; ++i)
    threads.emplace_back([&, i] {
      // An exception that left the thread's function would end the whole program.
      try {
        load.run(*clients[i], prepared.folder, prepared.files[i], load.calls / connections + 1);
      } catch (NoAnswer) {
        std::printf("no answer for 5 s: ");  // its time says nothing
      }
    });
  for (std::thread& thread : threads) thread.join();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() /
         ((load.calls / connections + 1) * connections);
}

}  // namespace

int main(int argc, char** argv) {
  int ports[2], port = 0;
  Require(pipe(ports) == 0, "pipe");
  // Forked while the process has just one thread, before any clients exist.
  const pid_t server = fork();
  if (server == 0) (new MemoryServer)->Run(ports[1]);
  Require(read(ports[0], &port, sizeof port) == sizeof port, "starting");

  const int other_port = argc > 1 ? std::atoi(argv[1]) : 0;
  const Prepared ours = Prepare(port);
  // Without a second server this stays empty and is not used.
  const Prepared theirs = other_port ? Prepare(other_port) : Prepared();
  for (int connections : {1, kMostConnections})
    for (const Load& load : kLoads) {
      double our_best = 1e9, their_best = 1e9;
      for (int round = 0; round < 3; ++round) {  // by turns: the machine is not always equally busy
        our_best = std::min(our_best, SecondsFor(load, port, ours, connections));
        if (other_port) their_best = std::min(their_best, SecondsFor(load, other_port, theirs, connections));
      }
      std::printf("%d connection%s, %-22s %9.1f us", connections, connections == 1 ? " " : "s", load.name,
                  our_best * 1e6);
      // Above 1 means that ours is faster: 20 us beside our 10 us prints x2.00.
      if (other_port) std::printf("  beside %9.1f us  x%.2f", their_best * 1e6, their_best / our_best);
      std::printf("\n");
      // Shows each line as soon as it is measured, even when the output goes to a file or pipe.
      std::fflush(stdout);
    }
  kill(server, SIGKILL);
  waitpid(server, nullptr, 0);
}
