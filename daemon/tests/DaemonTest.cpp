#include "daemon/tests/DaemonTest.h"

#include <pwd.h>
#include <unistd.h>

#include <filesystem>

#include "daemon/Daemon.h"

static Descriptor connectToDaemon()
{
    Descriptor connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    socklen_t length;
    const sockaddr_un address = getDaemonAddress(length);
    if (connect(connection.get(), reinterpret_cast<const sockaddr*>(&address), length))
        connection.reset();
    return connection;
}

Client::Client(int32_t request) : m_socket(connectToDaemon())
{
    EXPECT_TRUE(m_socket);
    send(request);
}

std::optional<Client::Push> Client::receivePush()
{
    const std::optional<uint32_t> reason = receive<uint32_t>(), count = receive<uint32_t>();
    const bool isConnectionClosed = !count;
    if (isConnectionClosed)
        return std::nullopt;
    Push push{*reason, std::vector<PushedPort>(*count)};
    const auto readPiece = [this](PushPiece, void* data, size_t size) {
        return readn(m_socket.get(), data, size) == int(size);
    };
    for (PushedPort& port : push.ports) {
        if (!readOrWritePort(port, readPiece))
            return std::nullopt;
    }
    return push;
}

void requestDiscoveryCycle()
{
    Client(DISC_REQ_ON_DEMAND).receive<int32_t>();  // the reply says whether a new cycle has started
}

void requestDiscoveryCycleAndWait()
{
    RegisteredClient client;
    requestDiscoveryCycle();
    while (!(client.receiveReason() & DISC_REASON_FORCED)) {
    }
}

void requestTargetUpdate(const HBA_NAME& port)
{
    Client(DISC_REQ_DIRECTED_DISCOVERY, port, int32_t(DISC_UPDATE_TARGETS));
}

bool canUserReadPortList(const char* user)
{
    constexpr int SETUID_FAILED = 0, LIST_RECEIVED = 1, CLOSED = 2;  // exit statuses of the client process
    const uid_t id = getpwnam(user)->pw_uid;
    RunningDaemon client([id] {  // this child process is not a daemon, but a client
        if (setuid(id) != 0)
            return SETUID_FAILED;
        return Client(DISC_REQ_GET_LIST).receivePush() ? LIST_RECEIVED : CLOSED;
    });
    const int status = client.wait();
    EXPECT_TRUE(status == LIST_RECEIVED || status == CLOSED);
    return status == LIST_RECEIVED;
}

RunningDaemon::RunningDaemon(const std::function<int()>& run) : m_process(fork())
{
    if (m_process == 0)  // in the child
        _exit(run());
}

bool RunningDaemon::waitUntilServing()
{
    constexpr int ATTEMPTS = 5000;
    constexpr useconds_t PAUSE_US = 20'000;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        if (connectToDaemon())
            return true;
        usleep(PAUSE_US);
    }
    return false;
}

int RunningDaemon::wait()
{
    int status = 0;
    const pid_t ended = waitpid(m_process, &status, 0);
    m_process = -1;
    if (ended < 0)
        return -1;
    constexpr int KILLED_BY_SIGNAL = 128;  // a shell adds this number, too
    return WIFEXITED(status) ? WEXITSTATUS(status) : KILLED_BY_SIGNAL + WTERMSIG(status);
}

int runDaemonWith(std::string argument)
{
    char name[] = "daemon";
    char* arguments[] = {name, argument.data(), nullptr};
    const int argumentCount = argument.empty() ? 1 : 2;  // with the name of the program
    return runDaemon(argumentCount, arguments);
}

int runDaemonInBackground()
{
    constexpr char NO_ARGUMENT[] = "";  // only "-debug" keeps the daemon in the foreground
    return runDaemonWith(NO_ARGUMENT);
}

int runDaemonInForeground()
{
    return runDaemonWith("-debug");
}

static int execDaemon(const char* argument)
{
    // This test is in the folder "tests" of the build, and the daemon in the folder "bin" beside it.
    const auto tests = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    // If a thread does not end in time, the daemon ends without joining its threads. The thread sanitizer must not
    // report this.
    setenv("TSAN_OPTIONS", "halt_on_error=1 report_thread_leaks=0", true);
    execl((tests.parent_path() / "bin" / DAEMON_NAME).c_str(), DAEMON_NAME, argument, nullptr);
    constexpr int NOT_STARTED = 127;  // the exit status of a shell that cannot start a program
    return NOT_STARTED;
}

int execDaemonInBackground()
{
    constexpr char* NO_ARGUMENT = nullptr;  // only "-debug" keeps the daemon in the foreground
    return execDaemon(NO_ARGUMENT);
}

int execDaemonInForeground()
{
    return execDaemon("-debug");
}
