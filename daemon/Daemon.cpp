#include "daemon/Daemon.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/signalfd.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <string>
#include <string_view>
#include <system_error>
#include <thread>

#include "RmLibrary.h"
#include "common/Files.h"
#include "common/HexText.h"
#include "common/Settings.h"
#include "common/Threads.h"
#include "daemon/DumpList.h"
#include "daemon/Intervals.h"
#include "daemon/Pushes.h"
#include "daemon/Requests.h"
#include "daemon/ResponseThreads.h"
#include "daemon/SocketLog.h"
#include "daemon/SocketProtocol.h"
#include "rmapi/cna/mal/Mal.h"

using namespace std::chrono_literals;

static constexpr char PID_FILE[] = "/run/varezuderozuv.pid";
static constexpr char LOCK_FILE[] = "/run/varezuderozuv.lock";
static constexpr int BACKLOG = 10;
static constexpr int EXIT_FAILED = 255;
static constexpr int PAUSE_MS = 100;               // before something that failed is tried again
static constexpr int LOOK_MS = 5000;               // from one look at the socket's path to the next
static constexpr int LOCK_ATTEMPTS = 90;           // longer than a daemon takes to end
static constexpr auto LONGEST_RESPONSE_WAIT = 3s;  // at the end
static constexpr auto LONGEST_ADAPTER_WAIT = 4s;   // after that

// ---- Response threads

static RunCounter gResponseThreads;

static void startResponseThread(Descriptor connection)
{
    LogMsg("main: Create a Response Thread");
    gResponseThreads.Add(1);
    try {
        std::thread([connection = std::move(connection)]() mutable {
            ResponseThread(std::move(connection));
            gResponseThreads.Add(-1);
        }).detach();
    } catch (const std::system_error& error) {
        gResponseThreads.Add(-1);
        LogErr(error.code().value(), "main: pthread_create failed");
    }
}

// ---- Discovery

static void DiscoveryCallback(uint32_t reason, void*)
{
    static std::atomic<uint32_t> cbCount = 0;
    CBReason = reason;
    LogMsg("DiscoveryCallback: #%d reason = 0x%x", cbCount++, reason);
    DumpList();
    RTMarkDiscoveryDone(reason);
}

static void ForcedDiscoveryThread()
{
    LogMsg("ForcedDiscoveryThread: g_bForcedDiscovery: Calling HBADisc_KillDiscoveryCycle");
    HBADisc_KillDiscoveryCycle();
    LogMsg("ForcedDiscoveryThread: g_bForcedDiscovery: Calling HBADisc_StartDiscoveryCycle");
    const int started = HBADisc_StartDiscoveryCycle();
    LogMsg("ForcedDiscoveryThread: %s", started ? "Started new cycle" : "Cycle in progress");
    LogMsg("ForcedDiscoveryThread: g_bForcedDiscovery: done");
}

// An adapter should not be left in the middle of a command. Stopping discovery waits for such calls, but perhaps for
// other things, too.
static void stopDiscovery()
{
    static RunCounter stopping;
    stopping.Add(1);
    const auto stop = [] {
        HBADisc_Terminate();
        RM_ExitLib();
        stopping.Add(-1);
    };
    try {
        std::thread(stop).detach();
        stopping.WaitUntilNone(LONGEST_ADAPTER_WAIT);
    } catch (const std::system_error&) {  // no thread is left
        stop();
    }
}

// ---- Signals

// Blocked in every thread, they wait here for the main thread, which does what they ask for, one after the other.
static int gSignals = -1;
static bool g_bTerminated = false;

// To be called before any thread starts: each inherits what is blocked.
static bool takeSignals()
{
    sigset_t own;
    sigemptyset(&own);
    sigaddset(&own, SIGTERM);
    sigaddset(&own, SIGCONT);
    gSignals = signalfd(-1, &own, SFD_CLOEXEC | SFD_NONBLOCK);
    return gSignals >= 0 && pthread_sigmask(SIG_BLOCK, &own, nullptr) == 0;
}

// Before the main thread looks at its signals.
static bool isAskedToEnd()
{
    sigset_t pending;
    return sigpending(&pending) == 0 && sigismember(&pending, SIGTERM);
}

static void KillSignalHandler(Descriptor& listener)
{
    g_bTerminated = true;
    LogMsg("KillSignalHandler: Signal Caught!");
    RTMarkAllTerminated();
    MAL_DIZA_Exit();
    listener.reset();
}

static void ForcedDiscSigHandler()
{
    LogMsg("ForcedDiscSigHandler: Signal Caught!");
    LogMsg("ForcedDiscSigHandler: Calling pthread_create");
    try {
        std::thread(ForcedDiscoveryThread).detach();
        LogMsg("ForcedDiscSigHandler: done");
    } catch (const std::system_error& error) {
        LogErr(error.code().value(), "ForcedDiscSigHandler: pthread_create failed");
    }
}

static void handleSignals(Descriptor& listener)
{
    signalfd_siginfo signal;
    while (!g_bTerminated && read(gSignals, &signal, sizeof signal) == sizeof signal) {
        LogMsg("main: accept bumped by signal");
        if (signal.ssi_signo == SIGTERM)
            KillSignalHandler(listener);
        else
            ForcedDiscSigHandler();
    }
}

// ---- Connections

// To the daemon's path, with this behind it.
static bool bindTo(const Descriptor& listener, const std::string& suffix)
{
    socklen_t length;
    sockaddr_un address = daemonAddress(length);
    suffix.copy(address.sun_path + strlen(DAEMON_SOCKET), suffix.size());
    return bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), length + suffix.size()) == 0;
}

// Anybody can put a directory at the socket's path, and again whenever the path is free. So the socket is made beside
// it, and the two change names in one step. What the directory holds is not ours to remove.
static bool bindInExchange(const Descriptor& listener)
{
    constexpr int ATTEMPTS = 1000;  // each fails only when the path changed between its two calls
    uint8_t random[8];
    if (getrandom(random, sizeof random, 0) < 0)
        return false;
    const std::string suffix = "." + hexText(random, sizeof random), aside = DAEMON_SOCKET + suffix;
    if (!bindTo(listener, suffix))
        return false;
    bool isInPlace = false;
    for (int attempt = 0; attempt < ATTEMPTS && !isInPlace; ++attempt)
        isInPlace = rename(aside.c_str(), DAEMON_SOCKET) == 0 ||
                    renameat2(AT_FDCWD, aside.c_str(), AT_FDCWD, DAEMON_SOCKET, RENAME_EXCHANGE) == 0;
    const int error = errno;
    unlink(aside.c_str());  // unless it is a directory
    errno = error;
    return isInPlace;
}

static Descriptor CreateSocket(bool forEverybody)
{
    Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!listener) {
        LogErr(errno, "CreateSocket: call to socket failed");
        return listener;
    }
    unlink(DAEMON_SOCKET);
    if (!bindTo(listener, "") && !(errno == EADDRINUSE && bindInExchange(listener))) {
        LogErr(errno, "CreateSocket: can't bind local address");
        return Descriptor();
    }
    if (forEverybody)  // who may ask is decided for each connection
        chmod(DAEMON_SOCKET, 0666);
    return listener;
}

// Waits for a signal or, unless the time is over first, for a connection. True: there is a connection.
static bool waitForWork(int listener, int limitMs)
{
    pollfd sources[] = {{gSignals, POLLIN, 0}, {listener, POLLIN, 0}};
    if (poll(sources, 2, limitMs) >= 0)
        return sources[1].revents;
    if (errno != EINTR)
        riz_usleep(PAUSE_MS * 1000);
    return false;
}

// False when the listening socket is of no use any more.
static bool acceptClient(int listener)
{
    Descriptor connection(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
    const int error = connection ? 0 : errno;
    LogMsg("main: accept bumped...: newsockfd = 0x%0x, errno = %d", connection.get(), error);
    if (connection) {
        startResponseThread(std::move(connection));
        return true;
    }
    if (error == EBADF) {
        LogMsg("main: accept failed with EBADF: exiting");
        return false;
    }
    if (error == EINTR) {
        LogMsg("main: accept bumped by signal");
        return true;
    }
    LogErr(error, "accept failed");
    waitForWork(-1, PAUSE_MS);  // the connection is still waiting, and so may be the reason, such as no free descriptor
    return true;
}

// Whoever cleans up /tmp takes the socket away, and anybody can put something in its place. Then nobody would reach
// this daemon any more, nor start another one.
static void replaceLostSocket(Descriptor& listener, bool forEverybody)
{
    struct stat found;
    if (lstat(DAEMON_SOCKET, &found) == 0 && S_ISSOCK(found.st_mode) && found.st_uid == geteuid())
        return;
    if (Descriptor fresh = CreateSocket(forEverybody); fresh && listen(fresh.get(), BACKLOG) == 0)
        listener = std::move(fresh);
}

static void serveClients(Descriptor& listener, bool forEverybody)
{
    for (bool connected = true; !g_bTerminated;) {
        if (connected)
            LogMsg("main: Waiting on request: Calling accept...");
        connected = waitForWork(listener.get(), LOOK_MS);
        handleSignals(listener);
        if (!g_bTerminated && !connected)  // clients that come have found it
            replaceLostSocket(listener, forEverybody);
        if (!g_bTerminated && connected && !acceptClient(listener.get()))
            return;
    }
}

// ---- Start and end

// Held for the daemon's life, so that there is only one. Waits for a predecessor that is ending, unless it is asked to
// end itself.
static Descriptor lockOutOthers()
{
    Descriptor lock(open(LOCK_FILE, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    for (int attempt = 0; lock && attempt < LOCK_ATTEMPTS && !isAskedToEnd(); ++attempt) {
        if (flock(lock.get(), LOCK_EX | LOCK_NB) == 0)
            return lock;
        riz_usleep(PAUSE_MS * 1000);
    }
    return Descriptor();
}

static void writePidFile()
{
    const Descriptor file(open(PID_FILE, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file || dprintf(file.get(), "%d\n", getpid()) < 0)
        syslog(LOG_ERR, "unable to create %s: %m", PID_FILE);
}

// No file or socket of ours may get the number of a standard stream that whoever started us has closed.
static void occupyStandardStreams()
{
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);
    } while (fd >= 0 && fd <= STDERR_FILENO);
    close(fd);
}

static void daemon_start()
{
    umask(022);  // before the first file
    writePidFile();
    (void)!chdir("/");
    const Descriptor nowhere(open("/dev/null", O_RDWR | O_CLOEXEC));
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        dup2(nowhere.get(), stream);
}

static int refuse(const char* reason)
{
    syslog(LOG_ERR, "%s: %m", reason);
    return EXIT_FAILED;
}

static bool startDiscovery()
{
    const int32_t interval = readInterval(IN_BAND_INTERVAL);
    const int32_t oobInterval = readInterval(OOB_INTERVAL);
    HBADisc_RegisterCallBack(DiscoveryCallback, DISC_REASON_EVERY | DISC_REASON_DIRECTED, nullptr);
    const RM_STATUS status = RM_InitLib();  // discovery starts it too, and goes on with what there is
    if (status != RM_STATUS_OK)
        syslog(LOG_ERR, "the management library does not start as it should: status %u", status);
    const bool isStarted = HBADisc_StartupEx(interval, oobInterval, 0);
    configLogging(g_pLogFp, g_nLogMode);
    LogMsg("main: interval = %d", interval);
    LogMsg("main: OOBInterval = %d", oobInterval);
    return isStarted;
}

// From the start of discovery on, the process ends without destroying static objects: threads still use them.
[[noreturn]] static void runDiscovery(bool forEverybody)
{
    if (!startDiscovery()) {
        syslog(LOG_ERR, "discovery does not start");
        stopDiscovery();
        _exit(EXIT_FAILED);
    }
    Descriptor listener = CreateSocket(forEverybody);
    if (!listener || listen(listener.get(), BACKLOG)) {
        const int status = refuse("cannot listen to clients");
        LogMsg("CreateSocket failed: Discovery daemon exiting");
        stopDiscovery();
        _exit(status);
    }
    serveClients(listener, forEverybody);

    LogMsg("main: Process terminated. exiting...\n");
    gResponseThreads.WaitUntilNone(LONGEST_RESPONSE_WAIT);
    stopDiscovery();
    LogMsg("main: done\n");
    _exit(0);
}

int runDaemon(int argumentCount, char** arguments)
{
    const std::string_view argument = argumentCount > 1 ? arguments[1] : "";
    if (argument.starts_with("rev")) {
        printf("%d.%d.%c.%d\n", 1, 0, 'a', 1);
        return 0;
    }
    const bool Daemon = argument.empty() || argument.substr(1) != "debug";

    occupyStandardStreams();
    openlog(DAEMON_NAME, LOG_PERROR | LOG_PID, LOG_DAEMON);
    if (!takeSignals())
        return refuse("cannot take signals");
    const Descriptor lock = lockOutOthers();
    if (!lock)
        return isAskedToEnd() ? 0 : refuse("cannot lock out others, another daemon may be running");
    if (Daemon)
        daemon_start();
    runDiscovery(Daemon);
}
