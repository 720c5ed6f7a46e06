// The program testagent simulates the management agent of a host (see USAGE).
#include <signal.h>
#include <unistd.h>

#include <cctype>
#include <cstdio>
#include <cstdlib>

#include "RmLibrary.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testagent/Agent.h"

static constexpr char USAGE[] =
    "usage: testagent [DESCRIPTOR]\n"
    "Simulates the management agent of a simulated host, until it receives SIGTERM or SIGINT.\n"
    "It writes a line to the file descriptor with the number DESCRIPTOR when it is ready.\n"
    "simulation/testagent/Orders.h describes how to change its behaviour.\n";

static int replyToCtRequest(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    constexpr int UNUSED = 0;
    agent::connectionOfRequest = handle;
    const uint8_t* bytes = static_cast<const uint8_t*>(payload);
    agent::replyToMessage({bytes, bytes + length}, [=](const agent::Bytes& reply) {
        OOB_SendMgmtResponseCommandFunc(UNUSED, reply.data(), uint32_t(reply.size()), tag, handle);
    });
    return OOB_OK;
}

int main(int, char** arguments)
{
    const bool hasDescriptor = arguments[1] && isdigit(arguments[1][0]);
    if (arguments[1] && !hasDescriptor) {
        fputs(USAGE, stderr);
        return 1;
    }
    sigset_t endSignals;
    sigemptyset(&endSignals);
    sigaddset(&endSignals, SIGTERM);
    sigaddset(&endSignals, SIGINT);
    sigprocmask(SIG_BLOCK, &endSignals, nullptr);

    // A failure is ignored. If a part of the library has not started, the agent refuses the
    // requests that need this part.
    RM_InitLib();
    int32_t status;
    OOB_RegisterForCTEventsFunc(agent::TRANSPORT_PORT, 0, nullptr, replyToCtRequest, &status);
    if (status != OOB_OK)
        return 1;
    agent::startPlainTcpPort();
    agent::startTcpPortForTestCommands();
    if (hasDescriptor)
        dprintf(atoi(arguments[1]), "ready\n");

    int signal;
    sigwait(&endSignals, &signal);
    OOB_UnregisterForCTEventsFunc();
    _exit(0);  // does not run destructors, because other threads still use the objects
}
