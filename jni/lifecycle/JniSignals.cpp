// The handlers take the place of the VM's own. They only pass a signal on to a thread, which does what no handler may.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <system_error>
#include <thread>

#include "common/Files.h"
#include "jni/lifecycle/Jni.h"
#include "jni/support/JniSupport.h"
#include "rmapi/diag/Diagnostics.h"

std::atomic<int> gIgnoreSignals;

namespace {

struct Arrival {
    int signal;
    bool isIgnored;  // as it was when the signal came
};

std::atomic<int> arrivals{-1};  // the pipe to the thread
std::atomic<pid_t> process;

void cleanUpAndExit(int signal)
{
    if (getpid() != process) {  // a child that has not begun its own program yet shares the pipe
        std::signal(signal, SIG_DFL);
        raise(signal);
        return;
    }
    const int error = errno;
    const Arrival arrival{signal, gIgnoreSignals != 0};
    (void)!write(arrivals, &arrival, sizeof arrival);
    errno = error;
}

void rm_sig_alrm(int) {}

// Other threads are still inside natives, so neither static objects nor the VM are taken down.
[[noreturn]] void shutDown()
{
    CRM_CancelDiagnostics();  // a download may wait for the port of one that is endless
    TerminationBlocker::waitForAll();
    UnloadRmApi();
    fflush(stdout);
    _exit(0);
}

void awaitSignals(Descriptor pipe)
{
    for (Arrival arrival;;) {
        const ssize_t size = read(pipe.get(), &arrival, sizeof arrival);
        if (size < 0 && errno == EINTR)
            continue;
        if (size != sizeof arrival)
            return;
        if (!arrival.isIgnored)
            shutDown();
        jniTrace("Ignoring signal %d\n", arrival.signal);
    }
}

bool startThread()
try {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return false;
    Descriptor in(ends[0]), out(ends[1]);
    fcntl(out.get(), F_SETFL, O_NONBLOCK);  // a handler waits for nobody
    std::thread(awaitSignals, std::move(in)).detach();
    process = getpid();
    arrivals = out.release();
    return true;
} catch (const std::system_error&) {
    return false;
}

void install(int signal, void (*handler)(int))
{
    struct sigaction action = {};
    action.sa_handler = handler;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    sigaction(signal, &action, nullptr);
}

}  // namespace

bool installSignalHandlers()
{
    if (arrivals < 0 && !startThread())
        return false;
    install(SIGINT, cleanUpAndExit);
    install(SIGTERM, cleanUpAndExit);
    install(SIGALRM, rm_sig_alrm);
    return true;
}
