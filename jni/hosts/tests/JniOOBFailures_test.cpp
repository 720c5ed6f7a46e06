// run: simhost --scenario small_host.scn --net jni-host-failures=10.125.0.1
#include <sys/mount.h>

#include "jni/hosts/tests/HostsTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr char REMOTE_HOST[] = "10.125.0.2";

class HostFailures : public Hosts {
protected:
    // Makes the file with the list of hosts read-only during a change.
    static Java runWithReadOnlyList(const std::function<Java()>& change)
    {
        const std::string file = hostsFile();
        EXPECT_EQ(mount(file.c_str(), file.c_str(), nullptr, MS_BIND, nullptr), 0);
        EXPECT_EQ(mount(nullptr, file.c_str(), nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
        const Java result = change();
        EXPECT_EQ(umount2(file.c_str(), MNT_DETACH), 0);
        return result;
    }
};

}  // namespace

// If a host cannot be added, the native tries to add it as a CIM host. So it returns the result of this second attempt.
TEST_F(HostFailures, FailedChangeLeavesHostListUnchanged)
{
    const sim::TestAgent agent("jni-host-failures=10.125.0.2", "", "small_host2.scn");
    const auto addRemoteHost = [] { return addHost(REMOTE_HOST); };
    const auto removeRemoteHost = [] { return removeHosts({REMOTE_HOST}); };

    // The agent refuses the request for its ports, or the request for its host name.
    const std::string READ_PORTS = "182", READ_HOST_NAME = "101";
    for (const std::string& opcode : {READ_PORTS, READ_HOST_NAME}) {
        agent.sendOrder("refuse " + opcode + " ff 1 1");
        EXPECT_EQ(addRemoteHost(), OOB_HOST_INVALID) << opcode;
        EXPECT_THAT(readHostList(), IsEmpty()) << opcode;
        agent.sendOrder("normal");
    }

    // The list cannot be written.
    std::ofstream(hostsFile()) << "# none yet\n";
    EXPECT_EQ(runWithReadOnlyList(addRemoteHost), OOB_HOST_INVALID);
    EXPECT_THAT(readHostList(), IsEmpty());
    ASSERT_EQ(addRemoteHost(), OOB_HOST_ADDED);
    EXPECT_EQ(runWithReadOnlyList(removeRemoteHost), RM_STATUS_ERROR);
    EXPECT_THAT(readHostList(), ElementsAre(REMOTE_HOST));
    EXPECT_EQ(removeRemoteHost(), RM_STATUS_OK);
    EXPECT_THAT(readHostList(), IsEmpty());
}
