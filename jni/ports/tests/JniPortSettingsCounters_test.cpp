// run: simhost
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {
class PortCounters : public LoadedJavaTest {};
}  // namespace

// Tests an older adapter, and a new adapter, which needs a second command to reset its counters of corrected errors
// (FEC).
TEST_F(PortCounters, FailedResetIsReportedAndCanBeRepeated)
{
    for (const uint16_t kind : {0xF100, 0xF400}) {
        const HBA_NAME name = wwpnOf(port(kind));
        const auto areZero = [&] {
            uint32_t block[1024], size = sizeof block;
            EXPECT_EQ(RM_GetPortStatistics(LOCAL_HOST, name, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                      RM_STATUS_OK);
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
