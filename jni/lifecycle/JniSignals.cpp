// Replaces the signal handlers of the Java VM. A signal handler may call only a few functions. So it writes the signal
// to a pipe, and a thread ends the process.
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

struct ReceivedSignal {
    int signal;
    bool isIgnored;  // value of gIgnoreSignals when the signal arrived
};

std::atomic<int> signalPipe{-1};  // the write end of the pipe; -1 if there is no pipe
std::atomic<pid_t> process;       // the process that has installed the handlers

// Handles SIGINT and SIGTERM. Only writes the signal to the pipe, from which handleSignalsFromPipe() reads it in
// another thread.
void cleanUpAndExit(int signal)
{
    // A forked child can receive a signal before it starts its own program. It must not write to the pipe of its
    // parent, because this would end the parent.
    const bool isForkedChild = getpid() != process;
    if (isForkedChild) {
        std::signal(signal, SIG_DFL);
        raise(signal);
        return;
    }
    const int savedErrno = errno;
    // An ignored signal is also written, because handleSignalsFromPipe() prints a trace for it.
    const ReceivedSignal received{signal, gIgnoreSignals != 0};
    [[maybe_unused]] const ssize_t written = write(signalPipe, &received, sizeof received);
    errno = savedErrno;
}

// Handles SIGALRM, and does nothing. This signal arrives if other code of the process has called alarm(). Without a
// handler, the signal would end the process.
void rm_sig_alrm(int) {}

// Ends the process with _exit(). exit() would also destroy static objects and the Java VM, which other threads may
// still be using.
[[noreturn]] void unloadLibraryAndExit()
{
    CRM_CancelDiagnostics();  // otherwise a download may wait forever for a port on which an endless test is running
    TerminationBlocker::waitUntilNoneExists();
    UnloadRmApi();
    fflush(stdout);
    _exit(0);
}

// Runs in its own thread. Reads the signals that cleanUpAndExit() writes to the pipe, and ends the process at the first
// signal that is not ignored.
void handleSignalsFromPipe(Descriptor pipe)
{
    for (;;) {
        ReceivedSignal received;
        const ssize_t size = read(pipe.get(), &received, sizeof received);
        if (size < 0 && errno == EINTR)
            continue;
        if (size != sizeof received)
            return;
        if (!received.isIgnored)
            unloadLibraryAndExit();
        jniTrace("Ignoring signal %d\n", received.signal);
    }
}

bool startSignalHandlingThread()
try {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return false;
    Descriptor in(ends[0]), out(ends[1]);
    fcntl(out.get(), F_SETFL, O_NONBLOCK);  // a signal handler must not block if the pipe is full
    std::thread(handleSignalsFromPipe, std::move(in)).detach();
    process = getpid();  // lets the signal handler recognise a forked child
    signalPipe = out.release();
    return true;
} catch (const std::system_error&) {
    return false;
}

void installSignalHandler(int signal, void (*handler)(int))
{
    struct sigaction action = {};
    action.sa_handler = handler;
    // The signal can arrive in any thread. SA_RESTART continues the system call that it interrupts. SA_ONSTACK uses the
    // alternate stack of the thread, if there is one.
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    sigaction(signal, &action, nullptr);
}

}  // namespace

bool installSignalHandlers()
{
    if (signalPipe < 0 && !startSignalHandlingThread())
        return false;
    installSignalHandler(SIGINT, cleanUpAndExit);
    installSignalHandler(SIGTERM, cleanUpAndExit);
    installSignalHandler(SIGALRM, rm_sig_alrm);  // does nothing; the default handler would end the process
    return true;
}
