// CTest runs this file on a simulated host: --scenario converged.scn
// Tests discovery of local converged adapters, from the management service to the functions of hbadisc.h. The scenario
// contains such adapters (see docs/testing.md).
#include <gmock/gmock.h>

#include <semaphore>

#include "common/HexText.h"
#include "hbadisc.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/ModelTest.h"

using testing::ElementsAre;

// Replaces RizGetCNABoardCount() of the library, which finds NIC ports and iSCSI ports only while the management
// service is running. On Linux, this service does not exist.
extern "C" RM_STATUS __wrap_RizGetCNABoardCount(uint32_t* count)
{
    const CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    *count = model ? model->GetiSCSICount() + model->GetNICCount() : 0;
    return RM_STATUS_OK;
}

namespace {

// Returns the names of the flags, for example "CNA+NIC". All flags that the function does not name are appended as one
// number.
std::string formatFlags(uint32_t flags)
{
    std::string text;
    const auto appendIfSet = [&](uint32_t flag, const char* name) {
        if (flags & flag)
            text += (text.empty() ? "" : "+") + std::string(name);
        flags &= ~flag;
    };
    appendIfSet(FUNCTION_CNA, "CNA");
    appendIfSet(FUNCTION_NIC, "NIC");
    appendIfSet(FUNCTION_ROCE, "RoCE");
    appendIfSet(FUNCTION_FCOE, "FCoE");
    appendIfSet(FUNCTION_FC_SLI4, "FC");
    appendIfSet(FUNCTION_EXTENDED_ATTRIBUTES, "extended");
    return flags ? text + "+" + std::to_string(flags) : text;
}

class LocalFunctions : public ModelTest {
protected:
    LocalFunctions()
    {
        constexpr uint32_t ON_REQUEST = 0, ALL_HOSTS = 0;  // for the parameters `interval` and `localOnly`
        constexpr int STARTED = 1;
        HBADisc_RegisterCallBack(countCycle, DISC_REASON_EVERY, this);
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, DISC_NO_OUT_OF_BAND, ALL_HOSTS), STARTED);
        m_cycles.acquire();  // waits for the end of the first cycle
    }
    ~LocalFunctions() override
    {
        HBADisc_Terminate();
        HBADisc_RegisterCallBack(nullptr, 0, nullptr);
    }

    void runCycle()
    {
        HBADisc_StartDiscoveryCycle();
        m_cycles.acquire();
    }

    // Returns a line for each port: name, model, serial number, flags, link status and number of targets.
    static std::vector<std::string> describePorts()
    {
        std::vector<std::string> found;
        hba_discovery_info_V3 port;
        for (bool more = HBADisc_GetFirstHbaV3(&port); more; more = HBADisc_GetNextHbaV3(&port)) {
            char text[256];
            snprintf(text, sizeof text, "%s %s %s %s link %x targets %u",
                     hexText(&port.info.wwpn, sizeof port.info.wwpn).c_str(), port.info.modelDescription,
                     port.serialNumber, formatFlags(port.specialFeatures).c_str(), port.linkStatus, port.targetCount);
            found.push_back(text);
        }
        return found;
    }

    // Returns the MAC addresses of the virtual functions of a NIC.
    static std::vector<std::string> listVirtualFunctions(HBA_NAME nic)
    {
        constexpr uint32_t CAPACITY = 8, MAC_ADDRESS_SIZE = 6;
        // HBADisc_GetVirtualFunctionAddrs() reads a copy of the list of ports. describePorts() iterates over the ports.
        // This discards the copy, so that the next call reads the latest virtual functions.
        describePorts();
        alignas(discovery_vf_addrs) uint8_t memory[sizeof(discovery_vf_addrs) + CAPACITY * sizeof(HBA_NAME)];
        auto* list = reinterpret_cast<discovery_vf_addrs*>(memory);
        list->count = CAPACITY;
        EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(nic, list), 0);
        std::vector<std::string> found;
        for (uint32_t i = 0; i < list->count; ++i)
            found.push_back(hexText(&list->addresses[i], MAC_ADDRESS_SIZE));
        return found;
    }

private:
    static void countCycle(uint32_t reason, void* test)
    {
        if (!(reason & DISC_REASON_INTERMEDIATE))
            static_cast<LocalFunctions*>(test)->m_cycles.release();
    }

    std::counting_semaphore<> m_cycles{0};  // released at the end of each cycle
};

}  // namespace

TEST_F(LocalFunctions, AreFoundWithDataFromTheManagementService)
{
    // The adapters also have an iSCSI function. It is not found, because the names of local initiators cannot be read.

    // The last two digits of the link status are the state of the port. The digits before are the state of the physical
    // port. In both cases, 2 means "online".
    EXPECT_THAT(describePorts(), ElementsAre("02d0f05100100000 KZ10102 KZ50217001 CNA+NIC link 202 targets 0",
                                             "02d0f05100110000 KZ10102 KZ50217001 CNA+NIC link 202 targets 0",
                                             "02d0f05100140000 KZ10102 KZ50217001 CNA+NIC link 202 targets 0",
                                             "02d0f05300200000 KZ14102 KZ50217003 CNA+NIC+RoCE link 202 targets 0",
                                             "02d0f05300210000 KZ14102 KZ50217003 CNA+NIC+extended link 202 targets 0",
                                             "100002d0f0500000 KZ10102 KZ50217001 CNA+FCoE link 202 targets 2",
                                             "100002d0f0500001 KZ16002 KZ50217002 FC link 2 targets 2"));
}

TEST_F(LocalFunctions, RemovedVirtualFunctionDisappearsFromTheList)
{
    EXPECT_THAT(listVirtualFunctions(SRIOV_NIC), ElementsAre("06bb00000001", "06bb00000002", "06bb00000005"));

    // The management service removes the second virtual function.
    service::Node& nic = service.at(converged::SRIOV_NIC);
    nic.remove(nic.at("NICLogicalHBA2"));
    runCycle();
    EXPECT_THAT(listVirtualFunctions(SRIOV_NIC), ElementsAre("06bb00000001", "06bb00000005"));
}
