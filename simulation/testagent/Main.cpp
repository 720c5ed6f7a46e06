// testagent [DESCRIPTOR]: answers the requests of other hosts on the port of the management agent, as its test tells it
// to. Writes a line to the descriptor when it listens. Ends when it is asked to end.
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "RmLibrary.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testagent/Agent.h"

static int answer(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    const uint8_t* bytes = static_cast<const uint8_t*>(payload);
    agent::replyToMessage({bytes, bytes + length}, [=](const agent::Bytes& reply) {
        OOB_SendMgmtResponseCommandFunc(0, reply.data(), uint32_t(reply.size()), tag, handle);
    });
    return OOB_OK;
}

int main(int, char** arguments)
{
    sigset_t ending;
    sigemptyset(&ending);
    sigaddset(&ending, SIGTERM);
    sigaddset(&ending, SIGINT);
    sigprocmask(SIG_BLOCK, &ending, nullptr);

    RM_InitLib();  // what cannot be had is reported as missing
    int32_t status;
    OOB_RegisterForCTEventsFunc(agent::TRANSPORT_PORT, 0, nullptr, answer, &status);
    if (status != OOB_OK)
        return 1;
    agent::startPlainPort();
    agent::startControlPort();
    if (arguments[1])
        dprintf(atoi(arguments[1]), "ready\n");

    int signal;
    sigwait(&ending, &signal);
    OOB_UnregisterForCTEventsFunc();
    _exit(0);  // its other threads still run
}
