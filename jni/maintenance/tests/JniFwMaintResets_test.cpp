// CTest runs this file on a simulated host: --scenario old_and_new.scn --clock-speed 4
// docs/testing.md explains the options above.
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {
class Resets : public LoadedJavaTest {};
}  // namespace

TEST_F(Resets, FailedResetIsReportedAndCanBeRepeated)
{
    const struct {
        const char* title;
        uint16_t kind;
    } rows[] = {{"an older adapter, which the driver takes off line for the reset", PELLIX},
                {"a newer adapter, which restarts by itself", DIREZOV_G5}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        sim::Port& adapter = port(row.kind);

        // The link is down before each reset. A reset that has been carried out brings the link up again.
        const auto takeLinkDown = [&] {
            simulatedAdapters().restoreInitialState();
            sim::setLink(adapter, sim::LinkState::Down);
        };
        // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails.
        // `isDone` returns whether the change was made.
        const auto reset = [&] { return callNative("JniResetHBA", JavaList{LOCAL_HOST, wwpnOf(adapter)}); };
        const auto isLinkUp = [&] { return adapter->link == sim::LinkState::Up; };
        sim::testWriteFailures({.prepare = takeLinkDown, .write = reset, .isDone = isLinkUp});
    }
}
