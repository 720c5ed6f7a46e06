// run: simhost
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

TEST(OobMessageQueues, WaitForTheirMessage)
{
    const int taken = msgget(47001, IPC_CREAT | IPC_EXCL | 0600);
    ASSERT_GE(taken, 0);
    int key = 0, queue = -1;
    EXPECT_EQ(CreateMsgQueue(&key, &queue), queue);
    EXPECT_EQ(key, 47002);
    ASSERT_GE(queue, 0);

    sendMessage(queue, 7, 64);
    sendMessage(queue, 45, 5);
    sendMessage(queue, 45, 65);
    EXPECT_EQ(WaitForMessage(queue), 5);
    EXPECT_EQ(WaitForMessage(queue), -1);  // too long

    EXPECT_EQ(CloseMsgQueue(queue), 0);
    EXPECT_EQ(CloseMsgQueue(queue), -1);
    EXPECT_EQ(WaitForMessage(queue), -1);
}
