// run: simhost --scenario old_and_new.scn --speed 4
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {
class Resets : public LoadedJavaTest {};
}  // namespace

// Tests an older adapter, which the driver takes off line for the reset, and a newer adapter, which restarts by itself.
// The reset brings up a link that was down.
TEST_F(Resets, FailedResetIsReportedAndCanBeRepeated)
{
    for (const uint16_t kind : {0xF100, 0xE200}) {
        sim::Port& adapter = port(kind);
        sim::testWriteFailures({.prepare = [&] { store().reset(), sim::setLink(adapter, sim::LinkState::Down); },
                                .write =
                                    [&] {
                                        return callNative("JniResetHBA", {LOCAL_HOST, wwpnOf(adapter)});
                                    },
                                .isDone = [&] { return adapter->link == sim::LinkState::Up; }});
    }
}
