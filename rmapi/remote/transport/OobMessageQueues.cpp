#include <sys/ipc.h>
#include <sys/msg.h>

#include <atomic>
#include <cerrno>

#include "common/Settings.h"
#include "rmapi/remote/transport/OobTransport.h"

constexpr key_t FIRST_KEY = 47000;
constexpr key_t KEYS = 15001;
constexpr long AWAITED_TYPE = 45;

int CreateMsgQueue(int* key, int* queue)
{
    constexpr int PAUSE = 10000;  // microseconds
    static std::atomic<uint32_t> used;
    for (int tries = 0; tries < KEYS; ++tries) {
        *key = FIRST_KEY + key_t(++used % KEYS);
        *queue = msgget(*key, IPC_CREAT | IPC_EXCL | 0666);
        if (*queue >= 0 || errno != EEXIST)
            break;
        riz_usleep(PAUSE);
    }
    return *queue;
}

int WaitForMessage(int queue)
{
    struct {
        long type;
        char text[64];
    } message;
    for (;;) {
        const ssize_t size = msgrcv(queue, &message, sizeof message.text, 0, 0);
        if (size < 0 && errno == EINTR)
            continue;
        if (size < 0 || message.type == AWAITED_TYPE)
            return int(size);
    }
}

int CloseMsgQueue(int queue)
{
    return msgctl(queue, IPC_RMID, nullptr);
}
