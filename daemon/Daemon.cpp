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
static constexpr int RETRY_DELAY_MS = 100;
static constexpr int SOCKET_CHECK_INTERVAL_MS = 5000;

// Time limits at the end of the daemon. First the daemon waits for the end of its response threads, and then for the
// end of discovery.
static constexpr auto RESPONSE_THREADS_LIMIT = 3s;
static constexpr auto DISCOVERY_STOP_LIMIT = 4s;

// Each daemon locks LOCK_FILE until its process ends. A new daemon tries this for 9 seconds, because an earlier daemon
// may just be ending.
static constexpr int LOCK_ATTEMPTS = 90;

// ---- Response threads

static RunCounter gResponseThreads;  // the number of running response threads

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

// The callback of discovery. It stores the reason, and lets the response threads send the new list to their clients.
static void DiscoveryCallback(uint32_t reason, void*)
{
    static std::atomic<uint32_t> cbCount = 0;
    CBReason = reason;
    LogMsg("DiscoveryCallback: #%d reason = 0x%x", cbCount++, reason);
    DumpList();
    RTMarkDiscoveryDone(reason);
}

// Ends the running cycle, if there is one, and starts a new cycle. SIGCONT causes this.
static void ForcedDiscoveryThread()
{
    LogMsg("ForcedDiscoveryThread: g_bForcedDiscovery: Calling HBADisc_KillDiscoveryCycle");
    HBADisc_KillDiscoveryCycle();
    LogMsg("ForcedDiscoveryThread: g_bForcedDiscovery: Calling HBADisc_StartDiscoveryCycle");
    const int started = HBADisc_StartDiscoveryCycle();
    LogMsg("ForcedDiscoveryThread: %s", started ? "Started new cycle" : "Cycle in progress");
    LogMsg("ForcedDiscoveryThread: g_bForcedDiscovery: done");
}

// Stops discovery, so that the process does not end during a command to an adapter. Gives up after
// DISCOVERY_STOP_LIMIT, because discovery may be waiting for a remote host that does not reply.
static void stopDiscovery()
{
    static RunCounter runningStops;  // static, because the thread below can outlive this function
    runningStops.Add(1);
    const auto stop = [] {
        HBADisc_Terminate();
        RM_ExitLib();
        runningStops.Add(-1);
    };
    try {
        std::thread(stop).detach();
        runningStops.WaitUntilNone(DISCOVERY_STOP_LIMIT);
    } catch (const std::system_error&) {  // the system cannot create another thread
        stop();
    }
}

// ---- Signals

// The main thread reads SIGTERM and SIGCONT from this signalfd. Both signals are blocked in all threads.
static int gSignalFd = -1;
static bool g_bTerminated = false;

// Blocks SIGTERM and SIGCONT, and opens gSignalFd for them. Must be called before any thread is created, because new
// threads inherit the signal mask.
static bool redirectSignalsToMainThread()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGTERM);
    sigaddset(&signals, SIGCONT);
    constexpr int NEW_DESCRIPTOR = -1;
    gSignalFd = signalfd(NEW_DESCRIPTOR, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
    return gSignalFd >= 0 && pthread_sigmask(SIG_BLOCK, &signals, nullptr) == 0;
}

// Returns whether SIGTERM has arrived. The signal stays pending, so that handlePendingSignals() still finds it.
static bool isSigtermPending()
{
    sigset_t pending;
    return sigpending(&pending) == 0 && sigismember(&pending, SIGTERM);
}

// Ends all registrations, ends the use of the management service for converged adapters (see Mal.h), and closes the
// listening socket. serveClients() then returns, and runDiscovery() stops discovery.
static void shutDownOnSigterm(Descriptor& listener)
{
    g_bTerminated = true;
    LogMsg("KillSignalHandler: Signal Caught!");
    endRegistrationsOfAllClients();
    MAL_DIZA_Exit();
    listener.reset();
}

// Starts a discovery cycle on a separate thread. This thread first ends a running cycle, which can take long, and the
// main thread must not wait for this.
static void startDiscoveryCycleInBackground()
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

static void handlePendingSignals(Descriptor& listener)
{
    signalfd_siginfo signal;
    while (!g_bTerminated && read(gSignalFd, &signal, sizeof signal) == sizeof signal) {
        LogMsg("main: accept bumped by signal");
        if (signal.ssi_signo == SIGTERM)
            shutDownOnSigterm(listener);
        else
            startDiscoveryCycleInBackground();
    }
}

// ---- Connections

// Binds the socket to the path DAEMON_SOCKET, to which clients connect. With a suffix, the function binds the socket to
// a temporary path beside it.
static bool bindToDaemonPathWithSuffix(const Descriptor& listener, const std::string& suffix)
{
    socklen_t length;
    sockaddr_un address = getDaemonAddress(length);
    suffix.copy(address.sun_path + strlen(DAEMON_SOCKET), suffix.size());
    return bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), length + suffix.size()) == 0;
}

// Binds the socket to DAEMON_SOCKET although another user has created a directory there. The user could create a
// removed directory again at once. So this function exchanges the directory and the socket in one step.
static bool replaceDirectoryByDaemonSocket(const Descriptor& listener)
{
    uint8_t random[8];
    if (getrandom(random, sizeof random, 0) < 0)
        return false;
    const std::string suffix = "." + hexText(random, sizeof random), temporaryPath = DAEMON_SOCKET + suffix;
    if (!bindToDaemonPathWithSuffix(listener, suffix))
        return false;
    // rename() fails if DAEMON_SOCKET is a directory, and renameat2() if it does not exist. The user can remove the
    // directory between the two calls.
    constexpr int ATTEMPTS = 1000;
    bool isInPlace = false;
    for (int attempt = 0; attempt < ATTEMPTS && !isInPlace; ++attempt)
        isInPlace = rename(temporaryPath.c_str(), DAEMON_SOCKET) == 0 ||
                    renameat2(AT_FDCWD, temporaryPath.c_str(), AT_FDCWD, DAEMON_SOCKET, RENAME_EXCHANGE) == 0;
    const int error = errno;
    // If the loop has failed, unlink() removes the socket. After an exchange, the temporary path belongs to the
    // directory, which unlink() cannot remove.
    unlink(temporaryPath.c_str());
    errno = error;
    return isInPlace;
}

// Creates the socket to which clients connect. The caller must then call listen().
static Descriptor CreateSocket(bool allowsAllUsers)
{
    Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!listener) {
        LogErr(errno, "CreateSocket: call to socket failed");
        return listener;
    }
    unlink(DAEMON_SOCKET);  // an earlier daemon may have left this file
    // unlink() does not remove a directory. If another user has created one at this path, bind() reports EADDRINUSE.
    if (!bindToDaemonPathWithSuffix(listener, "") &&
        !(errno == EADDRINUSE && replaceDirectoryByDaemonSocket(listener))) {
        LogErr(errno, "CreateSocket: can't bind local address");
        return Descriptor();
    }
    if (allowsAllUsers) {
        // Every user may connect, because ResponseThread() checks the user of each connection.
        constexpr mode_t READ_WRITE_FOR_ALL = 0666;
        chmod(DAEMON_SOCKET, READ_WRITE_FOR_ALL);
    }
    return listener;
}

static constexpr int NO_LISTENER = -1;

// Waits up to limitMs milliseconds for a connection or a signal. Returns true if the listening socket has a connection
// or an error. With NO_LISTENER, the function waits only for a signal.
static bool waitForConnectionOrSignal(int listener, int limitMs)
{
    pollfd sources[] = {{gSignalFd, POLLIN, 0}, {listener, POLLIN, 0}};
    const pollfd& connectionSource = sources[1];
    if (poll(sources, std::size(sources), limitMs) >= 0)
        return connectionSource.revents;
    if (errno != EINTR)  // without this delay, the daemon would use a whole CPU if poll() failed again and again
        riz_usleep(RETRY_DELAY_MS * 1000);
    return false;
}

// Accepts a connection, and starts its response thread. Returns false if the listening socket has been closed. After
// other errors, the caller can try again.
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
    // The next call can fail at once again, for example because the daemon has no free file descriptor. Without this
    // delay, the daemon would use a whole CPU for such calls.
    waitForConnectionOrSignal(NO_LISTENER, RETRY_DELAY_MS);
    return true;
}

// Creates the daemon's socket again if its file in /tmp was removed, or replaced by another user. Otherwise clients
// could neither reach this daemon nor start a new one, because this daemon holds the lock.
static void recreateSocketIfFileIsMissing(Descriptor& listener, bool allowsAllUsers)
{
    struct stat found;
    if (lstat(DAEMON_SOCKET, &found) == 0 && S_ISSOCK(found.st_mode) && found.st_uid == geteuid())
        return;
    if (Descriptor replacement = CreateSocket(allowsAllUsers); replacement && listen(replacement.get(), BACKLOG) == 0)
        listener = std::move(replacement);
}

static void serveClients(Descriptor& listener, bool allowsAllUsers)
{
    bool hasConnection = true;
    while (!g_bTerminated) {
        if (hasConnection)  // without this condition, the loop would log the line every 5 seconds, even without clients
            LogMsg("main: Waiting on request: Calling accept...");
        hasConnection = waitForConnectionOrSignal(listener.get(), SOCKET_CHECK_INTERVAL_MS);
        handlePendingSignals(listener);
        if (g_bTerminated)
            return;
        if (!hasConnection)  // perhaps no client connects because the socket file was removed
            recreateSocketIfFileIsMissing(listener, allowsAllUsers);
        else if (!acceptClient(listener.get()))
            return;
    }
}

// ---- Start and end

// Locks LOCK_FILE until the returned descriptor is closed. The descriptor is invalid if another daemon keeps the lock,
// if the file cannot be opened, or if SIGTERM arrives.
static Descriptor waitForDaemonLock()
{
    Descriptor lock(open(LOCK_FILE, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    for (int attempt = 0; lock && attempt < LOCK_ATTEMPTS && !isSigtermPending(); ++attempt) {
        if (flock(lock.get(), LOCK_EX | LOCK_NB) == 0)
            return lock;
        riz_usleep(RETRY_DELAY_MS * 1000);
    }
    return Descriptor();
}

static void writePidFile()
{
    const Descriptor file(open(PID_FILE, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file || dprintf(file.get(), "%d\n", getpid()) < 0)
        syslog(LOG_ERR, "unable to create %s: %m", PID_FILE);
}

// Opens /dev/null in place of closed standard streams. Otherwise a file or socket of the daemon could get such a
// descriptor number, and receive error messages.
static void openMissingStandardStreams()
{
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);
    } while (fd >= 0 && fd <= STDERR_FILENO);
    close(fd);
}

// Prepares this process to run in the background: sets its umask, PID file, directory and standard streams. Despite its
// name, the function does not start another process.
static void daemon_start()
{
    umask(S_IWGRP | S_IWOTH);  // only the owner can write to files that the daemon creates
    writePidFile();
    (void)!chdir("/");
    const Descriptor nullDevice(open("/dev/null", O_RDWR | O_CLOEXEC));
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        dup2(nullDevice.get(), stream);
}

// Logs the reason with the description of errno. Returns the exit status of a daemon that could not start.
static int logDaemonStartFailure(const char* reason)
{
    syslog(LOG_ERR, "%s: %m", reason);
    return EXIT_FAILED;
}

static bool startDiscovery()
{
    const int32_t interval = readDiscoveryInterval(IN_BAND_INTERVAL);
    const int32_t oobInterval = readDiscoveryInterval(OOB_INTERVAL);
    HBADisc_RegisterCallBack(DiscoveryCallback, DISC_REASON_EVERY | DISC_REASON_DIRECTED, nullptr);
    // After a failure, a part of the library may still work. Discovery then finds at least some of the ports.
    const RM_STATUS status = RM_InitLib();
    if (status != RM_STATUS_OK)
        syslog(LOG_ERR, "the management library does not start as it should: status %u", status);
    constexpr uint32_t WITH_REMOTE_HOSTS = 0;  // the last parameter is "localOnly"
    const bool isStarted = HBADisc_StartupEx(interval, oobInterval, WITH_REMOTE_HOSTS);
    configLogging(g_pLogFp, g_nLogMode);  // opens the log; earlier discovery callbacks are not logged
    LogMsg("main: interval = %d", interval);
    LogMsg("main: OOBInterval = %d", oobInterval);
    return isStarted;
}

// Starts discovery, and serves clients until SIGTERM. Ends the process with _exit(), because other threads may still
// use static objects.
[[noreturn]] static void runDiscovery(bool allowsAllUsers)
{
    if (!startDiscovery()) {
        syslog(LOG_ERR, "discovery does not start");
        stopDiscovery();
        _exit(EXIT_FAILED);
    }
    Descriptor listener = CreateSocket(allowsAllUsers);
    if (!listener || listen(listener.get(), BACKLOG)) {
        const int status = logDaemonStartFailure("cannot listen to clients");
        LogMsg("CreateSocket failed: Discovery daemon exiting");
        stopDiscovery();
        _exit(status);
    }
    serveClients(listener, allowsAllUsers);

    LogMsg("main: Process terminated. exiting...\n");
    gResponseThreads.WaitUntilNone(RESPONSE_THREADS_LIMIT);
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
    // Any first character is accepted, for example in "-debug" and "/debug".
    const bool isDebugging = !argument.empty() && argument.substr(1) == "debug";

    openMissingStandardStreams();
    openlog(DAEMON_NAME, LOG_PERROR | LOG_PID, LOG_DAEMON);
    if (!redirectSignalsToMainThread())
        return logDaemonStartFailure("cannot take signals");
    const Descriptor lock = waitForDaemonLock();
    if (!lock)
        return isSigtermPending() ? 0 : logDaemonStartFailure("cannot lock out others, another daemon may be running");
    if (!isDebugging)
        daemon_start();                        // gives up the terminal, and writes the PID file
    const bool allowsAllUsers = !isDebugging;  // while debugging, the umask decides which users can connect
    // runDiscovery() does not return, but ends the process.
    runDiscovery(allowsAllUsers);
}
