// CTest runs this file on a simulated host.
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {
class PortCounters : public LoadedJavaTest {};
}  // namespace

TEST_F(PortCounters, FailedResetIsReportedAndCanBeRepeated)
{
    const struct {
        const char* title;
        uint16_t kind;
    } rows[] = {
        {"older adapter", PELLIX},
        {"newer adapter, which needs a second command to reset its counters of corrected errors (FEC)", ZEVUDE}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const HBA_NAME name = wwpnOf(port(row.kind));
        const auto areZero = [&] {
            uint32_t block[1024], size = sizeof block;
            EXPECT_EQ(RM_GetPortStatistics(LOCAL_HOST, name, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                      RM_STATUS_OK);
            const AttributeValues counters(block, size);
            return counters.number(ExCountOrig) == 0 && counters.number(FecWideCounter) == 0;
        };
        // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails.
        // `isDone` returns whether the change was made.
        const auto resetCounters = [&] { return callNative("JniResetPortStatistics", JavaList{LOCAL_HOST, name}); };
        sim::testWriteFailures({.write = resetCounters, .isDone = areZero});
    }
}
