// run: simhost
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "platform/testing/JavaTest.h"
#include "platform/testing/JavaWrites.h"

namespace {
class PortCounters : public LoadedJavaTest {};
}  // namespace

// The newest adapters have counters of corrected errors too, which take a command of their own.
TEST_F(PortCounters, AreSetBackWhateverFails)
{
    for (const uint16_t kind : {0xF100, 0xF400}) {
        const HBA_NAME name = nameOf(port(kind));
        const auto areZero = [&] {
            uint32_t block[1024], size = sizeof block;
            EXPECT_EQ(RM_GetPortStatistics(HERE, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
            const AttributeValues counters(block, size);
            return counters.number(ExCountOrig) == 0 && counters.number(FecWideCounter) == 0;
        };
        sim::sweepWrite({.write = [&] { return native("JniResetPortStatistics", {HERE, name}); }, .isDone = areZero});
    }
}
