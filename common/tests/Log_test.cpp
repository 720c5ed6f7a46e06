#include "common/Log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstring>

#include "common/Settings.h"

using testing::MatchesRegex;

// What a function writes into a stream.
template <typename Write>
static std::string written(Write write)
{
    char* text = nullptr;
    size_t size = 0;
    FILE* stream = open_memstream(&text, &size);
    write(stream);
    const std::string result(text, size);  // without closing: each write is flushed
    fclose(stream);
    free(text);
    return result;
}

TEST(Log, WritesLines)
{
    EXPECT_EQ(written([](FILE* log) { LogMessage(log, "100 %s"); }), "\n100 %s");
    EXPECT_THAT(written([](FILE* log) { LogMessage2(log, "board %d", 3); }),
                MatchesRegex("\n\\([0-9]{2}-[0-9]{2}-20[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}\\) pid=" +
                             std::to_string(getpid()) + ", th=-?[0-9]+, board 3"));
    rm_fprintf(nullptr, "x");
    LogMessage(nullptr, "x");
    LogMessage2(nullptr, "x");
    LogWords(nullptr, "x", 1, "x");
}

static const char BYTES[] = "Frame 1\x7f\x01 abcdefghijklmnopqrstuvwxyz123";

TEST(Log, DumpsWordsWithTheirCharacters)
{
    char head[64];
    snprintf(head, sizeof head, "\nReply (%08lx)", (unsigned long)BYTES);
    EXPECT_EQ(written([](FILE* log) { LogWords(log, BYTES, 40, "Reply"); }),
              std::string(head) +
                  "\n  0000: 4672616d 6520317f 01206162 63646566 6768696a 6b6c6d6e 6f707172 73747576"
                  " Frame 1.. abcdefghijklmnopqrstuv"
                  "\n  0020: 7778797a 31323300                                                       wxyz123.");
}

TEST(Log, DumpsToStandardOutput)
{
    testing::internal::CaptureStdout();
    DumpBytes(BYTES, 17);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nByte Dump\n0000: 46 72 61 6d 65 20 31 7f 01 20 61 62 63 64 65 66\n0010: 67");

    const uint32_t words[] = {1, 0xFFFFFFFF, 3, 4, 5};
    testing::internal::CaptureStdout();
    DumpWords(words, 5);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nWord Dump\n0000: 00000001 ffffffff 00000003 00000004\n0010: 00000005");

    testing::internal::CaptureStdout();
    DumpBytesAscii(BYTES, 20);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nByte Dump\n0000: 46 72 61 6d 65 20 31 7f 01 20 61 62 63 64 65 66 Frame.1...abcdef"
              "\n0010: 67 68 69 6a " +
                  std::string(36, ' ') + "ghij");
}

// The stopwatch counts right when the second changes meanwhile.
TEST(Log, TimesAcrossSeconds)
{
    using namespace std::chrono;
    const auto intoSecond = system_clock::now().time_since_epoch() % seconds(1);
    riz_usleep(uint32_t(duration_cast<microseconds>(milliseconds(1900) - intoSecond).count() % 1000000));
    const auto before = steady_clock::now();
    riz_start_timer();
    riz_usleep(200000);
    riz_stop_timer();
    const duration<double> longest = steady_clock::now() - before;
    uint32_t whole = 99, fraction = 0;
    diff_timer(&whole, &fraction);
    const double elapsed = whole + fraction * 1024e-9;
    EXPECT_GE(elapsed, 0.199);
    EXPECT_LT(elapsed, longest.count() + 0.01);
    EXPECT_LT(fraction, 1000000000u / 1024 + 1);
}
