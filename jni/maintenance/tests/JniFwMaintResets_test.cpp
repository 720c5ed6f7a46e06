// run: simhost --scenario old_and_new.scn --speed 4
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {
class Resets : public LoadedJavaTest {};
}  // namespace

// An older adapter is taken off line and brought back, a newer one restarts by itself.
TEST_F(Resets, BringTheLinkUpWhateverFails)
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
