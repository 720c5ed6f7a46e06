#include "common/Log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstring>

#include "common/Settings.h"

using testing::MatchesRegex;

// Returns the text that a function writes to a stream.
template <typename Write>
static std::string captureStream(Write write)
{
    char* text = nullptr;
    size_t size = 0;
    FILE* stream = open_memstream(&text, &size);
    write(stream);

    // Copy the text before fclose(), because fclose() flushes the stream. So the test notices if the function has not
    // flushed the stream itself.
    const std::string result(text, size);
    fclose(stream);
    free(text);
    return result;
}

TEST(Log, WritesMessagesAndIgnoresNullStreams)
{
    EXPECT_EQ(captureStream([](FILE* log) { LogMessage(log, "100 %s"); }), "\n100 %s");
    EXPECT_THAT(captureStream([](FILE* log) { LogMessage2(log, "board %d", 3); }),
                MatchesRegex("\n\\([0-9]{2}-[0-9]{2}-20[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}\\) pid=" +
                             std::to_string(getpid()) + ", th=-?[0-9]+, board 3"));

    // Without a stream, these calls must do nothing.
    rm_fprintf(nullptr, "x");
    LogMessage(nullptr, "x");
    LogMessage2(nullptr, "x");
    LogWords(nullptr, "x", 1, "x");
}

// Some bytes to print. The bytes 7f and 01 have no visible character, and appear as dots.
static const char BYTES[] = "Frame 1\x7f\x01 abcdefghijklmnopqrstuvwxyz123";

TEST(Log, WritesBytesAsWordsAndCharacters)
{
    // The first line has the caption and the address of the bytes. The other lines have 32 bytes each.
    char firstLine[64];
    snprintf(firstLine, sizeof firstLine, "\nReply (%08lx)", (unsigned long)BYTES);
    EXPECT_EQ(captureStream([](FILE* log) { LogWords(log, BYTES, sizeof BYTES, "Reply"); }),
              std::string(firstLine) +
                  "\n  0000: 4672616d 6520317f 01206162 63646566 6768696a 6b6c6d6e 6f707172 73747576"
                  " Frame 1.. abcdefghijklmnopqrstuv"
                  "\n  0020: 7778797a 31323300                                                       wxyz123.");
}

TEST(Log, PrintsBytesToStandardOutput)
{
    // Each line begins with the offset of its first byte. BYTES contains the text "Frame 1...", and a line has 16
    // bytes.
    testing::internal::CaptureStdout();
    DumpBytes(BYTES, 17);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nByte Dump\n0000: 46 72 61 6d 65 20 31 7f 01 20 61 62 63 64 65 66\n0010: 67");

    const uint32_t words[] = {1, 0xFFFFFFFF, 3, 4, 5};
    testing::internal::CaptureStdout();
    DumpWords(words, 5);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nWord Dump\n0000: 00000001 ffffffff 00000003 00000004\n0010: 00000005");

    // DumpBytesAscii() also prints the characters, in a column of their own. So the last line, which has only 4 of 16
    // bytes, is filled with blanks.
    constexpr int MISSING_BYTES = 12, WIDTH_OF_BYTE = 3;
    testing::internal::CaptureStdout();
    DumpBytesAscii(BYTES, 20);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nByte Dump\n0000: 46 72 61 6d 65 20 31 7f 01 20 61 62 63 64 65 66 Frame.1...abcdef"
              "\n0010: 67 68 69 6a " +
                  std::string(MISSING_BYTES * WIDTH_OF_BYTE, ' ') + "ghij");
}

TEST(Log, MeasuresTimeIfTheSecondChanges)
{
    using namespace std::chrono;
    // Wait until 100 milliseconds before a new second begins. So the second changes during the measurement.
    const auto sinceSecondBegan = system_clock::now().time_since_epoch() % 1s;
    const auto waitingTime = (1s + 900ms - sinceSecondBegan) % 1s;  // the first 1s prevents a negative time
    riz_usleep(uint32_t(duration_cast<microseconds>(waitingTime).count()));

    // Measure 200 milliseconds.
    const auto before = steady_clock::now();
    riz_start_timer();
    riz_usleep(200000);
    riz_stop_timer();
    const duration<double> maximum = steady_clock::now() - before;  // the timer has already been stopped
    uint32_t wholeSeconds = 99, fraction = 0;
    diff_timer(&wholeSeconds, &fraction);

    constexpr double FRACTION_UNIT = 1024e-9;  // diff_timer() returns the fraction in units of 1024 nanoseconds
    const double elapsed = wholeSeconds + fraction * FRACTION_UNIT;
    constexpr double MINIMUM = 0.199;   // 200 milliseconds, less the rounding of the timer
    constexpr double TOLERANCE = 0.01;  // the timer uses another clock than this test
    EXPECT_GE(elapsed, MINIMUM);
    EXPECT_LT(elapsed, maximum.count() + TOLERANCE);
    EXPECT_LE(fraction * FRACTION_UNIT, 1.0) << "the fraction must not contain whole seconds";
}
