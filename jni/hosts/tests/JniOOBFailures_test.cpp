// run: simhost --scenario small_host.scn --net jni-host-failures=10.125.0.1
#include <sys/mount.h>

#include "jni/hosts/tests/HostsTest.h"
#include "simulation/testing/TestAgent.h"

namespace {
class HostFailures : public Hosts {};
}  // namespace

// An addition that fails ends with the result of the attempt at a CIM server.
TEST_F(HostFailures, WhatFailsLeavesTheListAsItWas)
{
    const sim::TestAgent agent("jni-host-failures=10.125.0.2", "", "small_host2.scn");
    const auto remove = [] { return removeHosts("JniRemoveOOBHosts", {"10.125.0.2"}); };
    for (const std::string opcode : {"182", "101"}) {  // the host's ports, its name
        agent.sendOrder("refuse " + opcode + " ff 1 1");
        EXPECT_EQ(addHost("10.125.0.2"), OOB_HOST_INVALID) << opcode;
        EXPECT_THAT(readHostList(), IsEmpty()) << opcode;
        agent.sendOrder("normal");
    }

    const std::string file = hostsFile();
    const auto whileReadOnly = [&](const std::function<Java()>& change) {
        EXPECT_EQ(mount(file.c_str(), file.c_str(), nullptr, MS_BIND, nullptr), 0);
        EXPECT_EQ(mount(nullptr, file.c_str(), nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
        const Java result = change();
        EXPECT_EQ(umount2(file.c_str(), MNT_DETACH), 0);
        return result;
    };
    std::ofstream(file) << "# none yet\n";
    EXPECT_EQ(whileReadOnly([] { return addHost("10.125.0.2"); }), OOB_HOST_INVALID);
    EXPECT_THAT(readHostList(), IsEmpty());
    ASSERT_EQ(addHost("10.125.0.2"), OOB_HOST_ADDED);
    EXPECT_EQ(whileReadOnly(remove), 1);
    EXPECT_THAT(readHostList(), ElementsAre("10.125.0.2"));
    EXPECT_EQ(remove(), 0);
    EXPECT_THAT(readHostList(), IsEmpty());
}
