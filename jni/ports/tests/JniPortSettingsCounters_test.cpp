// run: simhost
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {
class PortCounters : public LoadedJavaTest {};
}  // namespace

// The newest adapters have counters of corrected errors too, which take a command of their own.
TEST_F(PortCounters, AreSetBackWhateverFails)
{
    for (const uint16_t kind : {0xF100, 0xF400}) {
        const HBA_NAME name = wwpnOf(port(kind));
        const auto areZero = [&] {
            uint32_t block[1024], size = sizeof block;
            EXPECT_EQ(RM_GetPortStatistics(LOCAL_HOST, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
            const AttributeValues counters(block, size);
            return counters.number(ExCountOrig) == 0 && counters.number(FecWideCounter) == 0;
        };
        sim::testWriteFailures({.write =
                                    [&] {
                                        return callNative("JniResetPortStatistics", {LOCAL_HOST, name});
                                    },
                                .isDone = areZero});
    }
}
