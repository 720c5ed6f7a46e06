// CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmBindings.h"
#include "RmParams.h"
#include "RmScsi.h"
#include "common/Settings.h"
#include "rmapi/config/driver/DriverParams.h"
#include "simulation/adapters/Bindings.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/EitherHostTest.h"
#include "simulation/testing/Sweep.h"

namespace {

using testing::ElementsAre;
using Numbers = std::vector<uint32_t>;
using TargetNumbers = Numbers;
using Statuses = Numbers;
using List = EntryList<RM_BindingList>;

// Returns an empty list with space for `count` bindings.
List createBindingList(uint32_t count)
{
    return makeEntryList(&RM_BindingList::NumberOfEntries, count);
}

// Returns one member of each entry, for example all target numbers.
Numbers getMemberOfEachEntry(const List& list, uint32_t RM_NodeInfoEntry::*member)
{
    Numbers numbers;
    for (uint32_t i = 0; i < list->NumberOfEntries; ++i)
        numbers.push_back(list->entries[i].*member);
    return numbers;
}

// Returns the SCSI target numbers that the persistent bindings of a port assign.
TargetNumbers readBoundTargetNumbers(HBA_NAME host, HBA_NAME port, int source)
{
    const List list = createBindingList(64);
    EXPECT_EQ(RM_GetPersistentBinding(host, port, source, list.get()), RM_STATUS_OK);
    return getMemberOfEachEntry(list, &RM_NodeInfoEntry::targetID);
}

// The old state of each entry. When a binding is created, its status code replaces this value.
constexpr uint32_t UNTOUCHED = 0x23;

// Returns three bindings. The first one confirms the present number of a target. The second one belongs to an absent
// target. The third one requests the same number as the second one.
List createThreeBindings(HBA_NAME presentTarget)
{
    List list = createBindingList(3);
    list->entries[0] = {.Type = NODE_BY_WWPN, .targetID = 1, .wwpn = presentTarget, .nodeState = UNTOUCHED};
    list->entries[1] = {.Type = NODE_BY_WWNN, .targetID = 9, .wwnn = {{0x50, 1, 2, 3}}, .nodeState = UNTOUCHED};
    list->entries[2] = {.Type = NODE_BY_D_ID, .targetID = 9, .d_id = 0x010203, .nodeState = UNTOUCHED};
    return list;
}

class Bindings : public EitherHostTest {
protected:
    // These functions return the SCSI target numbers of the bindings: of those that the running driver uses, and of
    // those that are stored for its next start.
    TargetNumbers readRunning() const { return readBoundTargetNumbers(host, name, BINDINGS_CURRENT); }
    TargetNumbers readStored() const { return readBoundTargetNumbers(host, name, BINDINGS_CONFIGURED); }
};
ON_EITHER_HOST(Bindings);

using BindingFailures = TwoHostsTest;

}  // namespace

TEST_P(Bindings, AreStoredOrActiveDependingOnMode)
{
    // Each row creates three bindings, and the last one is refused. The mode decides whether the first two become
    // active at once, or are stored for the next start of the driver, or both.
    constexpr uint32_t NO_MODE = 0, UNKNOWN_FLAG = 4;
    const TargetNumbers none = {}, both = {1, 9};  // of the first two bindings from createThreeBindings()
    // The HBA API checks bindings that are to be stored, and the driver checks all others. Each of them has its own
    // code for a number that is already bound.
    const Statuses nothingStored = {RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR_INVALID_ARG,
                                    RM_STATUS_ERROR_INVALID_ARG},
                   refusedByHbaApi = {0, 0, HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND},
                   refusedByDriver = {0, 0, RM_STATUS_ERROR_SCSI_ID_BOUND};
    // A remote host ignores a mode with an unknown flag. For a local port, it means BIND_STORED | BIND_NOW.
    const Statuses statusesForUnknownFlag = isLocal() ? refusedByHbaApi : nothingStored;
    const TargetNumbers boundForUnknownFlag = isLocal() ? both : none;
    const struct {
        const char* title;
        uint32_t mode;
        Statuses statuses;
        TargetNumbers active, activeAfterReload;
    } rows[] = {
        {"no mode", NO_MODE, nothingStored, none, none},
        {"stored", BIND_STORED, refusedByHbaApi, none, both},
        {"active now", BIND_NOW, refusedByDriver, both, none},
        {"stored and active now", BIND_STORED | BIND_NOW, refusedByHbaApi, both, both},
        {"unknown flag", BIND_STORED | UNKNOWN_FLAG, statusesForUnknownFlag, boundForUnknownFlag, boundForUnknownFlag},
    };
    // The test runs twice: for a port of this host, and for a port of a remote host.
    choosePort(DIREZOV_G5);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);

        // Create the bindings. After that, the driver is loaded again, and uses only the stored bindings.
        const List list = createThreeBindings(targetWwpn(port(DIREZOV_G5), 1));
        EXPECT_EQ(RM_SetPersistentBinding(host, name, row.mode, list.get()), RM_STATUS_OK);
        EXPECT_EQ(getMemberOfEachEntry(list, &RM_NodeInfoEntry::nodeState), row.statuses);
        EXPECT_EQ(readRunning(), row.active);
        EXPECT_EQ(readStored(), row.activeAfterReload);
        reloadDriver();
        EXPECT_EQ(readRunning(), row.activeAfterReload);

        // Remove the stored bindings before the next row. The running driver keeps its bindings until it is loaded
        // again.
        EXPECT_EQ(RM_RemoveAllPersistentBindings(host, name), RM_STATUS_OK);
        EXPECT_EQ(readRunning(), row.activeAfterReload) << "only the stored bindings must be removed";
        reloadDriver();
    }
}

TEST_P(Bindings, ChangeTargetNumberWhenDriverIsLoadedAgain)
{
    choosePort(DIREZOV_G5);
    const auto readTargetNumbers = [&] {
        const List nodes = createBindingList(8);
        EXPECT_EQ(RM_GetAllNodeInfo(host, name, nodes.get()), RM_STATUS_OK);
        return getMemberOfEachEntry(nodes, &RM_NodeInfoEntry::targetID);
    };

    // Bind the third target to number 0, which the first target already has. The call succeeds, because the binding is
    // stored. But the running driver refuses the binding, which only `nodeState` shows.
    constexpr size_t THIRD_TARGET = 2;
    const List list = createBindingList(1);
    RM_NodeInfoEntry& binding = list->entries[0];
    binding = {.Type = NODE_BY_WWPN, .targetID = 0, .wwpn = targetWwpn(port(DIREZOV_G5), THIRD_TARGET)};
    strcpy(binding.LUID, "mine");
    ASSERT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED | BIND_NOW, list.get()), RM_STATUS_OK);
    EXPECT_EQ(binding.nodeState, RM_STATUS_ERROR_SCSI_ID_BOUND);
    EXPECT_STREQ(binding.LUID, "mine") << "the call must not change this member";

    // When the driver is loaded again, it uses the stored binding: the third target gets the number 0. The other two
    // targets get the next numbers.
    EXPECT_THAT(readTargetNumbers(), ElementsAre(0, 1, 2));
    reloadDriver();
    EXPECT_THAT(readTargetNumbers(), ElementsAre(1, 2, 0));

    // The binding is removed. A second removal of the same binding fails.
    ASSERT_EQ(RM_RemovePersistentBinding(host, name, list.get()), RM_STATUS_OK);
    EXPECT_EQ(binding.nodeState, RM_STATUS_OK);
    ASSERT_EQ(RM_RemovePersistentBinding(host, name, list.get()), RM_STATUS_OK);
    EXPECT_EQ(binding.nodeState, HBA_STATUS_ERROR_NO_SUCH_BINDING);
    reloadDriver();
    EXPECT_THAT(readTargetNumbers(), ElementsAre(0, 1, 2));
}

TEST_F(BindingFailures, WithoutAutomaticMappingOnlyBoundTargetsHaveDisks)
{
    initDirPaths();  // so that the library finds the configuration file of the driver
    const HBA_NAME name = wwpnOf(port(DIREZOV_G5));
    const auto listNumbersOfTargetsWithDisks = [&] {
        const auto mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 64);
        EXPECT_EQ(RM_GetFcpTargetMapping(LOCAL_HOST, name, mapping.get()), RM_STATUS_OK);
        std::set<uint32_t> numbers;
        for (const RM_FcpScsiEntry& disk : std::span(mapping->entries, mapping->NumberOfEntries))
            numbers.insert(disk.ScsiTargetNumber);
        return numbers;
    };
    const auto setAutomaticMapping = [&](const char* parameter) {
        EXPECT_EQ(RM_SetDriverParam(LOCAL_HOST, name, parameter, SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
        sim::reloadDriver();
    };
    const auto bind = [&](size_t target, uint32_t number, uint32_t mode) {
        const List list = createBindingList(1);
        list->entries[0] = {.Type = NODE_BY_WWPN, .targetID = number, .wwpn = targetWwpn(port(DIREZOV_G5), target)};
        EXPECT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, mode, list.get()), RM_STATUS_OK);
        EXPECT_EQ(list->entries[0].nodeState, RM_STATUS_OK);
    };

    // Only the second target has a stored binding.
    bind(1, 7, BIND_STORED);
    setAutomaticMapping("automap=0");
    EXPECT_THAT(listNumbersOfTargetsWithDisks(), ElementsAre(7));

    // Another target is bound without a restart of the driver.
    bind(0, 5, BIND_NOW);
    EXPECT_THAT(listNumbersOfTargetsWithDisks(), ElementsAre(5, 7));

    setAutomaticMapping("automap=1");
    EXPECT_THAT(listNumbersOfTargetsWithDisks(), ElementsAre(0, 1, 7));
}

TEST_P(Bindings, AreReadCompletelyOrNotAtAll)
{
    // The test runs twice: for a port of this host, and for a port of a remote host.
    constexpr uint32_t COUNT = 40;
    choosePort(DIREZOV_G5);
    // Each binding identifies its target by the D_ID. The WWPN has no effect, but it must be returned, too.
    const List written = createBindingList(COUNT);
    for (uint32_t i = 0; i < COUNT; ++i)
        written->entries[i] = {
            .Type = NODE_BY_D_ID, .targetID = 100 + i, .d_id = 0x020000 + i, .wwpn = {{0x50, uint8_t(i)}}};
    ASSERT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED, written.get()), RM_STATUS_OK);

    // The list is too small by one entry. It receives only the number of bindings.
    const List smallList = createBindingList(COUNT - 1);
    EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, smallList.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallList->NumberOfEntries, COUNT);
    EXPECT_EQ(smallList->entries[0].Type, 0u) << "the entry must be unchanged";

    // The list has exactly the right size.
    const List list = createBindingList(COUNT);
    ASSERT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, list.get()), RM_STATUS_OK);
    for (uint32_t i = 0; i < COUNT; ++i)
        EXPECT_EQ(memcmp(&list->entries[i], &written->entries[i], sizeof(RM_NodeInfoEntry)), 0)
            << "binding " << i << " must be returned as it was written";
    if (isLocal())
        return;

    // A remote host returns the bindings in several replies: first their number, and then pages of 16, 16 and 8
    // entries. Each row changes one of these replies. If the agent refuses a page, the caller receives RM_STATUS_ERROR,
    // and not the status of the refusal.
    constexpr size_t PAGE_HEADER = 16, ENTRY = sizeof(RM_NodeInfoEntry), HEX_DIGITS_PER_BYTE = 2;
    const auto replyWithPage = [&](size_t size) {
        return formatOrderToReplyWithPayload(opcodes::BINDINGS,
                                             std::string(HEX_DIGITS_PER_BYTE * (PAGE_HEADER + size), '0'));
    };
    constexpr char REASON_AND_STATUS[] = " ff 0 5";  // reason 0xFF, explanation 0, RM_STATUS_ERROR_WWN_FORMAT
    const std::string refusal = std::string("refuse ") + opcodes::BINDINGS + REASON_AND_STATUS;
    const struct {
        const char* title;
        std::string order;
        int normalReplies;  // before the changed reply
        RM_STATUS status;
    } rows[] = {
        {"second page ends within an entry", replyWithPage(2 * ENTRY - 4), 2, RM_STATUS_ERROR_BAD_DATA},
        {"last page has 9 entries", replyWithPage(9 * ENTRY), 3, RM_STATUS_ERROR_BAD_DATA},
        {"last page is empty", replyWithPage(0), 3, RM_STATUS_ERROR_BAD_DATA},
        {"second page is refused", refusal, 2, RM_STATUS_ERROR},
        {"number of bindings is refused", refusal, 0, RM_STATUS_ERROR_WWN_FORMAT},
    };
    for (const auto& row : rows) {
        agent->replyNormally();
        agent->sendOrder(row.order);
        agent->sendOrder(std::string("after ") + opcodes::BINDINGS + " " + std::to_string(row.normalReplies));
        EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, createBindingList(COUNT).get()), row.status)
            << row.title;
    }
}

TEST_P(Bindings, ReportSupportedMethods)
{
    // The test runs twice: for a port of this host, and for a port of a remote host.
    choosePort(DIREZOV_G5);
    uint32_t capability = 0;
    EXPECT_EQ(RM_GetBindingCapability(host, name, &capability), RM_STATUS_OK);
    EXPECT_EQ(capability, BIND_TO_D_ID | BIND_TO_WWPN | BIND_TO_WWNN | BIND_AUTOMAP | BIND_CONFIGURED);

    // The running driver reports by which method a port identifies its targets. The stored configuration does not
    // contain this method.
    constexpr int32_t UNSET = 77;
    int32_t method = UNSET;
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CONFIGURED, &method), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CURRENT, &method), RM_STATUS_OK);
    EXPECT_EQ(method, BIND_AUTOMAP | BIND_TO_WWPN);
    EXPECT_EQ(RM_SetBindingSupport(host, name, BIND_TO_WWPN | BIND_TO_WWNN), RM_STATUS_ERROR_INVALID_ARG)
        << "only one method can be set";

    // A binding can use the target numbers 0 to 254. All other limits of the range are 0. The function must write the
    // whole record.
    RM_BindingRange range;
    memset(&range, 0xEE, sizeof range);
    EXPECT_EQ(RM_GetRangeValue(host, name, &range), RM_STATUS_OK);
    const RM_BindingRange expectedRange = {.maxTarget = 254};
    EXPECT_EQ(hexText(&range, sizeof range), hexText(&expectedRange, sizeof expectedRange));

    // This host does not support automatic bindings, but the remote host does.
    constexpr int32_t NOT_SUPPORTED = 4, ANY_NEW_STATE = 2;
    int32_t state = UNSET;
    EXPECT_EQ(RM_AutoPBConfigure(host, name, ANY_NEW_STATE), isLocal() ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_OK);
    EXPECT_EQ(RM_AutoPBState(host, name, &state), RM_STATUS_OK);
    EXPECT_EQ(state, isLocal() ? NOT_SUPPORTED : ANY_NEW_STATE);

    EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_RemovePersistentBinding(host, name, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetBindingCapability(host, name, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CURRENT, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetRangeValue(host, name, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_AutoPBState(host, name, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(BindingFailures, ReportsSuccessOnlyForExistingBinding)
{
    // Create three bindings many times. Each time, a different call to the adapter fails. If the library reports that
    // it has created a binding, this binding must exist.
    sim::Port& port = this->port(DIREZOV_G5);

    // Each of the three bindings identifies its target by another method. So a binding can be found by its method.
    const auto isBoundIn = [&](sim::BindingSet bindings, const RM_NodeInfoEntry& entry) {
        sim::BindBy method = sim::BindBy::FcId;
        if (entry.Type == NODE_BY_WWPN)
            method = sim::BindBy::Wwpn;
        else if (entry.Type == NODE_BY_WWNN)
            method = sim::BindBy::Wwnn;
        return std::ranges::count(sim::bindings(port, bindings), method, &sim::Binding::by) == 1;
    };
    constexpr struct {
        const char* title;
        uint32_t mode;
    } MODES[] = {
        {"BIND_STORED", BIND_STORED},
        {"BIND_NOW", BIND_NOW},
        {"BIND_STORED | BIND_NOW", BIND_STORED | BIND_NOW},
    };
    for (const auto& row : MODES) {
        SCOPED_TRACE(row.title);
        const uint32_t mode = row.mode;
        List list;
        const auto createBindings = [&] {
            list = createThreeBindings(targetWwpn(port, 1));
            return RM_SetPersistentBinding(LOCAL_HOST, wwpnOf(port), mode, list.get());
        };
        const auto check = [&](const sim::Outcome& outcome) {
            for (const RM_NodeInfoEntry& entry : std::span(list->entries, 3)) {
                const bool isReportedAsBound = outcome.status == RM_STATUS_OK && entry.nodeState == RM_STATUS_OK;
                if (isReportedAsBound && mode & BIND_NOW) {
                    EXPECT_TRUE(isBoundIn(sim::BindingSet::Running, entry)) << "type " << entry.Type;
                }
                if (isReportedAsBound && mode & BIND_STORED) {
                    EXPECT_TRUE(isBoundIn(sim::BindingSet::Stored, entry)) << "type " << entry.Type;
                }
            }
        };
        sim::testWithEachCallFailing({.operation = createBindings, .check = check});
    }
}

TEST_F(BindingFailures, ReportsFailureIfAgentRefusesRequest)
{
    // Each time, the agent refuses a different request. Then RM_SetPersistentBinding() must fail, create no binding,
    // and leave the statuses in the list unchanged.
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(DIREZOV_G5));
    List list;
    const auto createBindings = [&] {
        list = createThreeBindings(targetWwpn(port(DIREZOV_G5), 1));
        return RM_SetPersistentBinding(host, name, BIND_STORED, list.get());
    };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_NE(outcome.status, RM_STATUS_OK);
        EXPECT_THAT(getMemberOfEachEntry(list, &RM_NodeInfoEntry::nodeState), testing::Each(UNTOUCHED));
        EXPECT_THAT(readBoundTargetNumbers(host, name, BINDINGS_CONFIGURED), testing::IsEmpty());
    };

    // The agent refuses a request with status 1, with status 0, or as unsupported. Each text contains the reason, the
    // explanation and the status of the refusal.
    constexpr char STATUS_1[] = "ff 1 1", STATUS_0[] = "ff 0 0", UNSUPPORTED[] = "1 0 0";
    sim::AgentCalls refusedWithStatus1(*agent, "refuse", STATUS_1), refusedWithStatus0(*agent, "refuse", STATUS_0),
        unsupported(*agent, "refuse", UNSUPPORTED);
    sim::testWithEachCallFailing({
        .prepare = [&] { EXPECT_EQ(RM_RemoveAllPersistentBindings(host, name), RM_STATUS_OK); },
        .operation = createBindings,
        .check = check,
        .sources = {&refusedWithStatus1, &refusedWithStatus0, &unsupported},
    });
}

TEST_F(BindingFailures, WritesMethodIntoConfigurationOfOldDriver)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const std::string portKey = "int frfc" + std::to_string(adapters[port->board].driverInstance);
    // Returns the two settings of the port as they appear in the configuration file of the driver.
    const auto formatSettings = [&](const char* automap, const char* method) {
        return portKey + "_automap = " + automap + ";\n" + portKey + "_fcp_bind_method = " + method + ";\n";
    };
    constexpr char OFF[] = "0", ON[] = "1";
    constexpr char BY_WWNN[] = "1", BY_WWPN[] = "2";

    // Drivers up to version 7 read their settings from this configuration file. It is in the directory of the driver,
    // and FRFC_CONF_FILE is only a link to it.
    initDirPaths();
    std::filesystem::create_directories("/etc/frfc");
    std::filesystem::remove(FRFC_CONF_FILE);
    std::filesystem::create_symlink("frfc/frfc.conf", FRFC_CONF_FILE);
    ASSERT_TRUE(replaceFile(FRFC_CONF_FILE, formatSettings(ON, BY_WWPN), 0644));

    // The new setting, BIND_TO_WWNN, does not contain the flag BIND_AUTOMAP. So automatic mapping is switched off.
    EXPECT_EQ(RM_SetBindingSupport(LOCAL_HOST, wwpnOf(port), BIND_TO_WWNN), RM_STATUS_OK);
    std::string text;
    EXPECT_TRUE(readWholeFile(FRFC_CONF_FILE, text));
    EXPECT_EQ(text, formatSettings(OFF, BY_WWNN));
}

TEST_F(BindingFailures, ReturnsNoListIfReadFailsOrIsNotSupported)
{
    sim::Port& port = this->port(DIREZOV_G5);
    const HBA_NAME name = wwpnOf(port);

    // The list of bindings is empty for a CIM host, and if the caller requests neither the current nor the configured
    // bindings (UNKNOWN_SOURCE).
    constexpr int UNKNOWN_SOURCE = 2;
    EXPECT_THAT(readBoundTargetNumbers(LOCAL_HOST, name, UNKNOWN_SOURCE), testing::IsEmpty());
    EXPECT_THAT(readBoundTargetNumbers(CIM_HOST, name, BINDINGS_CONFIGURED), testing::IsEmpty());

    // The port has two stored bindings, but the list has space for only one. Because of the fault, only the number of
    // entries shows that the list is not complete.
    constexpr uint32_t NOT_ZERO = 1;  // without this value, the fault would have no effect
    ASSERT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, BIND_STORED, createThreeBindings(targetWwpn(port, 1)).get()),
              RM_STATUS_OK);
    sim::injectFault(
        {.call = "HBA_GetPersistentBindingV2", .result = HBA_STATUS_OK, .status = NOT_ZERO, .callTakesEffect = true});
    EXPECT_EQ(RM_GetPersistentBinding(LOCAL_HOST, name, BINDINGS_CONFIGURED, createBindingList(1).get()),
              RM_STATUS_ERROR_MORE_DATA);

    // The port does not support lists of targets, and therefore no bindings.
    constexpr uint32_t NO_MODE = 0;
    inventory.GetHbaPortObject(name)->m_Features[FEATURE_TARGETMAP] = 0;
    int32_t support;
    EXPECT_EQ(RM_GetBindingSupport(LOCAL_HOST, name, UNKNOWN_SOURCE, &support), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, NO_MODE, createBindingList(1).get()),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
