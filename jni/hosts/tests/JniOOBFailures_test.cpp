// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-host-failures=10.125.0.1
// The network "jni-host-failures" connects this host with the remote host of the tests (see docs/testing.md).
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

// If a host cannot be added, the native tries to add it as a CIM host. CIM hosts are not supported, so the native
// always returns OOB_HOST_INVALID.
TEST_F(HostFailures, FailedChangeLeavesHostListUnchanged)
{
    const sim::TestAgent agent("jni-host-failures=10.125.0.2", "", "small_host2.scn");
    const auto addRemoteHost = [] { return addHost(REMOTE_HOST); };
    const auto removeRemoteHost = [] { return removeHosts({REMOTE_HOST}); };

    // The agent refuses to report its ports or its host name. The host must not be added.
    for (const char* opcode : {opcodes::PORT_LIST, opcodes::HOST_ATTRIBUTES}) {
        SCOPED_TRACE(std::string("request ") + opcode + " is refused");
        agent.refuse(opcode, RM_STATUS_ERROR);
        EXPECT_EQ(addRemoteHost(), OOB_HOST_INVALID);
        EXPECT_THAT(readHostList(), IsEmpty());
        agent.replyNormally();
    }

    // The list cannot be written. The host must not be added.
    std::ofstream(hostsFile()) << "# none yet\n";  // a read-only mount needs an existing file
    EXPECT_EQ(runWithReadOnlyList(addRemoteHost), OOB_HOST_INVALID);
    EXPECT_THAT(readHostList(), IsEmpty());

    // The list contains the host, but cannot be written. The host must not be removed.
    ASSERT_EQ(addRemoteHost(), OOB_HOST_ADDED);
    EXPECT_EQ(runWithReadOnlyList(removeRemoteHost), RM_STATUS_ERROR);
    EXPECT_THAT(readHostList(), ElementsAre(REMOTE_HOST));

    // The list can be written again. Now the host can be removed.
    EXPECT_EQ(removeRemoteHost(), RM_STATUS_OK);
    EXPECT_THAT(readHostList(), IsEmpty());
}
