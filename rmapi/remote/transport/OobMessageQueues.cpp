// Message queues of the operating system. The library exports these functions for other programs, and does not use them
// itself.
#include <sys/ipc.h>
#include <sys/msg.h>

#include <atomic>
#include <cerrno>

#include "common/Settings.h"
#include "rmapi/remote/transport/OobTransport.h"

constexpr key_t FIRST_KEY = 47000;
constexpr key_t KEY_COUNT = 15001;
constexpr long AWAITED_TYPE = 45;

int CreateMsgQueue(int* key, int* queue)
{
    constexpr int PAUSE = 10000;  // in microseconds
    constexpr int ALL_MAY_READ_AND_WRITE = 0666;
    static std::atomic<uint32_t> usedKeys;
    for (int tries = 0; tries < KEY_COUNT; ++tries) {
        *key = FIRST_KEY + key_t(++usedKeys % KEY_COUNT);
        *queue = msgget(*key, IPC_CREAT | IPC_EXCL | ALL_MAY_READ_AND_WRITE);
        if (*queue >= 0 || errno != EEXIST)
            break;
        riz_usleep(PAUSE);  // limits the use of the processor if many keys are already taken
    }
    return *queue;
}

// Returns the length of the next message whose type is AWAITED_TYPE, or -1 after a failure. Discards all other
// messages.
int WaitForMessage(int queue)
{
    struct {
        long type;
        char text[64];
    } message;
    for (;;) {
        constexpr long ANY_TYPE = 0;
        constexpr int NO_FLAGS = 0;
        const ssize_t size = msgrcv(queue, &message, sizeof message.text, ANY_TYPE, NO_FLAGS);
        if (size < 0 && errno == EINTR)
            continue;
        if (size < 0 || message.type == AWAITED_TYPE)
            return int(size);
    }
}

// Deletes the queue, so that no other process can use it any more either.
int CloseMsgQueue(int queue)
{
    return msgctl(queue, IPC_RMID, nullptr);
}
