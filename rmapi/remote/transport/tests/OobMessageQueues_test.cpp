// CTest runs this file on a simulated host.
#include <gtest/gtest.h>
#include <sys/msg.h>

#include "rmapi/remote/transport/OobTransport.h"

static void sendMessage(int queue, long type, size_t length)
{
    struct {
        long type;
        char text[100];
    } message{type, {}};
    EXPECT_EQ(msgsnd(queue, &message, length, 0), 0);
}

TEST(OobMessageQueues, DeliverOnlyMessagesOfTheExpectedType)
{
    constexpr int FIRST_KEY = 47001, FAILED = -1;
    constexpr long EXPECTED_TYPE = 45, OTHER_TYPE = 7;

    // Another queue already has the first key. So the new queue gets the next key.
    const int taken = msgget(FIRST_KEY, IPC_CREAT | IPC_EXCL | 0600);
    ASSERT_GE(taken, 0);
    int key = 0, queue = FAILED;
    const int returnedQueue = CreateMsgQueue(&key, &queue);
    EXPECT_EQ(returnedQueue, queue);
    EXPECT_EQ(key, FIRST_KEY + 1);
    ASSERT_GE(queue, 0);

    // WaitForMessage() discards the first message, because it has another type. So it returns the length of the second
    // message.
    constexpr size_t MAX_LENGTH = 64;
    sendMessage(queue, OTHER_TYPE, MAX_LENGTH);
    sendMessage(queue, EXPECTED_TYPE, 5);
    sendMessage(queue, EXPECTED_TYPE, MAX_LENGTH + 1);
    EXPECT_EQ(WaitForMessage(queue), 5);

    // The third message is too long.
    EXPECT_EQ(WaitForMessage(queue), FAILED);

    // A queue that was removed cannot be used.
    EXPECT_EQ(CloseMsgQueue(queue), 0);
    EXPECT_EQ(CloseMsgQueue(queue), FAILED);
    EXPECT_EQ(WaitForMessage(queue), FAILED);
}
