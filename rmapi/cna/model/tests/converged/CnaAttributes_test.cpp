// run: simhost --scenario converged.scn
#include "rmapi/cna/model/tests/converged/Asking.h"
#include "simulation/testing/CommaLocale.h"

namespace {

constexpr char NOTHING[] = "untouched", REFUSED[] = "status 1";

class Attributes : public ModelTest {
protected:
    static std::string speed(HBA_NAME function, uint32_t id)
    {
        char value[255] = "";
        const RM_STATUS status = RizCNAGetPortSpeed(function, value, id, nullptr);
        return status ? joinAsText("status ", status) : value;
    }

    void set(const char* node, const char* property, const std::string& value, HBA_NAME function)
    {
        service.at(node).set(property, value);
        RizRefreshCNAAttrs(function, CNA_GROUP_DISCOVERY);
    }
};

// What a NIC, an iSCSI and an FCoE function of one adapter answer; one value stands for all three.
struct Answers {
    uint32_t tag;
    const char* nic;
    const char* iscsi = nic;
    const char* fcoe = iscsi;
};

template <typename Ask>
void expect(Ask ask, std::initializer_list<Answers> rows)
{
    for (const Answers& row : rows) {
        EXPECT_EQ(ask(THIRD_NIC, row.tag), row.nic) << row.tag;
        EXPECT_EQ(ask(ISCSI_FUNCTION, row.tag), row.iscsi) << row.tag;
        EXPECT_EQ(ask(FCOE_FUNCTION, row.tag), row.fcoe) << row.tag;
    }
}

}  // namespace

TEST_F(Attributes, Texts)
{
    expect([](HBA_NAME name, uint32_t tag) { return text(name, tag); },
           {{514, "Dovove"},
            {515, "KZ50217001"},
            {517, "Bandcore 3 2-port 10Gb Converged Network Adapter"},
            {521, "2.0.281.768"},
            {522, "10.6.228.0"},
            {528, "10.6.228.0"},
            {534, "10.6.210.1"},
            {572, "KZIPL031"},
            {573, "1.0.1"},
            {574, "10.6.211.2"},
            {575, "10.6.212.3"},
            {576, "10.6.213.4"},
            {577, "10.6.214.5"},
            {578, "10.6.215.6"},
            {579, "10.6.216.7"},
            {580, "10.6.217.8"},
            {581, "10.6.218.9"},
            {596, "10.6.219.10"},
            {845, "0x0207"},
            {846, "1.38.2"},
            {591, "10.6.228.4"},
            {567, "Dovove Port Controller", NOTHING},
            {568, "Ethernet", NOTHING},
            {569, "PCI Express", NOTHING},
            {525, "frnet", "friscsi", NOTHING},
            {533, "12.0.1342.0", "12.0.1345.1", NOTHING},
            {592, "PXE,iBFT", NOTHING},
            {593, "PXE", NOTHING},
            {803, "backup-network0", NOTHING},
            {806, "Static", NOTHING},
            {807, "192.168.14.5", NOTHING},
            {808, "255.255.0.0", NOTHING},
            {809, "192.168.0.1", NOTHING},
            {810, "IPv4 endpoint", NOTHING},
            {811, "IPv4", NOTHING},
            {812, "WakeOnLan,FailOver", NOTHING},
            {813, "WakeOnLan", NOTHING},
            {814, "Ethernet", NOTHING},
            {843, "Ethernet CSMA/CD", NOTHING},
            {844, "fd10::5", NOTHING},
            {857, "fd10::1", NOTHING},
            {819, "backup", "", NOTHING},
            {821, "600 Mbit/sec", "0 Mbit/sec", "N/A"},
            {822, "4.00 Gbit/sec", "No Limit", "N/A"},
            {842, "Not Available"},
            {847, "10Gb,1Gb,10Gb/1Gb"},
            {848, "10Gb,1Gb"},
            {849, "10Gb/1Gb"},
            {513, REFUSED},
            {523, REFUSED}});
    EXPECT_EQ(text(SRIOV_NIC, 804), "02-d0-f0-53-00-21");
    EXPECT_EQ(text(SRIOV_NIC, 817), "06-aa-00-00-00-21");

    // The FCoE port knows better than the service.
    EXPECT_EQ(RizRefreshCNAAttrs(FIRST_NIC, CNA_GROUP_ADAPTER), 0u);
    const HbaPort& known = *mainFeatureList().GetHbaPortObject(FCOE_FUNCTION);
    EXPECT_EQ(text(FIRST_NIC, 516), known.Vpd()->model);
    EXPECT_EQ(text(FIRST_NIC, 582) + text(FIRST_NIC, 583), known.m_PcieLinkSpeed + known.m_PcieLinkWidth);
    EXPECT_EQ(text(ROCE_NIC, 582) + text(ROCE_NIC, 583), "5GT/sx8");
}

TEST_F(Attributes, Numbers)
{
    expect(readAttributeNumber, {{523, "64799", "64799", NOTHING},
                                 {524, "3", "1", NOTHING},
                                 {526, "1808", "1810", NOTHING},
                                 {527, "1808", "1810", NOTHING},
                                 {532, "1", NOTHING},
                                 {551, "6909497"},  // 57 degrees; 110 and 105
                                 {555, "33", "33", NOTHING},
                                 {556, "3", "1", "2"},
                                 {557, "59170", "59170", NOTHING},
                                 {558, "2", "0"},
                                 {559, "0", "1", "0"},
                                 {560, "4", "3", NOTHING},
                                 {561, "64783", "64783", NOTHING},
                                 {562, "1"},
                                 {570, "16", NOTHING},
                                 {584, "status 251"},
                                 {595, "0", "1", "0"},
                                 {778, "4", "4", REFUSED},
                                 {784, "9000", "8342", NOTHING},
                                 {785, REFUSED, "25", REFUSED},
                                 {786, REFUSED, "90", REFUSED},
                                 {800, "3", "1", "2"},
                                 {801, REFUSED, "16", REFUSED},
                                 {805, "1500", NOTHING},
                                 {818, "1", "0", NOTHING},
                                 {820, "203", "0", NOTHING},
                                 {824, "4294967295"},
                                 {825, "0"},
                                 {850, "1"},
                                 {851, "3"},
                                 {852, "4"},
                                 {853, "0", "status 2"},
                                 {854, REFUSED, "1", REFUSED},
                                 {865, "0", NOTHING},
                                 {866, "20"},
                                 {514, REFUSED}});

    const std::pair<uint32_t, uint64_t> twistedPair[] = {
        {826, 0x2A}, {827, 48},  {828, 0x81A1}, {829, 0x81B2}, {830, 0x81C3}, {831, 0x81D4},
        {833, 111},  {834, 112}, {835, 113},    {836, 114},    {839, 67},     {841, 0x2A240865},
        {851, ~0u},  {852, 7},   {855, 5},      {1060, 14},    {1062, 9}};
    for (const auto& [tag, value] : twistedPair)
        EXPECT_EQ(readAttributeNumber(SRIOV_NIC, tag), std::to_string(value)) << tag;
    for (const auto& [tag, expected] :
         {std::pair{832u, 2ul << 32 | 86400}, {837u, 3ul << 32 | 905}, {838u, 4ul << 32 | 77}, {1063u, 5000000022}}) {
        uint64_t value = 0;
        EXPECT_EQ(RizGetCNAAttrInt64(SRIOV_NIC, tag, &value), 0u);
        EXPECT_EQ(value, expected) << tag;
    }

    set(converged::NIC, "SRIOVState", "N/A", THIRD_NIC);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, 853) + readAttributeNumber(THIRD_NIC, 865), "status 2status 2");
    set(converged::PORT, "InterfaceType", "NEW_TYPE", THIRD_NIC);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, 852) + readAttributeNumber(THIRD_NIC, 851), "0untouched");
    makeSecondGeneration();
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, 551), "status 251");
}

TEST_F(Attributes, NothingIsWrittenBeyondTheRoom)
{
    for (const HBA_NAME& name : {THIRD_NIC, ISCSI_FUNCTION, FCOE_FUNCTION})
        for (uint32_t tag = 513; tag < 870; ++tag)
            for (const uint32_t room : {0, 1, 3, 7, 8, 12}) {
                const auto exact = std::make_unique<char[]>(room);
                if (RizGetCNAAttrString(name, tag, exact.get(), room) == 0 && room > 0 && tag != 770 && tag != 531) {
                    EXPECT_LT(strnlen(exact.get(), room), room) << tag;
                }
            }
    EXPECT_EQ(text(THIRD_NIC, 514, 4), "Dov");
    EXPECT_EQ(text(THIRD_NIC, 514, 257), REFUSED);
    EXPECT_EQ(text(THIRD_NIC, 821, 12), REFUSED);
    EXPECT_EQ(text(THIRD_NIC, 770, 7), REFUSED);
    EXPECT_EQ(text(ISCSI_FUNCTION, 822, 20), "N/A");
    EXPECT_EQ(text(ISCSI_FUNCTION, 822, 21), "No Limit");

    HBA_NAME name;
    EXPECT_EQ(RizGetCNAAttrString(ISCSI_FUNCTION, 770, reinterpret_cast<char*>(name.wwn), 8), 0u);
    EXPECT_EQ(name, ISCSI_FUNCTION);
    EXPECT_EQ(RizGetCNAAttrString(FCOE_FUNCTION, 531, reinterpret_cast<char*>(name.wwn), 8), 0u);
    EXPECT_EQ(name, (HBA_NAME{{0x02, 0xD0, 0xF0, 0x50}}));
}

TEST_F(Attributes, Speeds)
{
    const CommaLocale programs;
    EXPECT_EQ(joinAsText(std::hex, 0x12345), "12345");
    EXPECT_EQ(speed(THIRD_NIC, 815), "10 Gbit/sec");
    EXPECT_EQ(speed(THIRD_NIC, 817), "status 2");
    EXPECT_EQ(speed(ISCSI_FUNCTION, 816), "status 2");
    for (const auto& [units, most, least] : {std::tuple{"0", "10 Gbit/sec", "0 Mbit/sec"},
                                             {"9", "900 Mbit/sec", "900 Mbit/sec"},
                                             {"125", "12.5 Gbit/sec", "12.5 Gbit/sec"}}) {
        set(converged::NIC, "MaxBitsPerSecond", units, THIRD_NIC);
        set(converged::NIC, "MinBitsPerSecond", units, THIRD_NIC);
        EXPECT_EQ(speed(THIRD_NIC, 816), most);
        EXPECT_EQ(speed(THIRD_NIC, 856), least);
    }
    for (const auto& [told, spelled, code] :
         {std::tuple{"100Mb", "100 Mbit/sec", "0"}, {"20Gb", "20 Gbit/sec", "128"}, {"fast", "Not Available", "0"}}) {
        set(converged::ISCSI, "Network/NICConfiguration/PortSpeed", told, ISCSI_FUNCTION);
        set(converged::ISCSI, "Network/NICConfiguration/PortMaxSpeed", told, ISCSI_FUNCTION);
        EXPECT_EQ(speed(ISCSI_FUNCTION, 815), spelled);
        EXPECT_EQ(readAttributeNumber(ISCSI_FUNCTION, 778), code);
    }
}

TEST_F(Attributes, APortIsUpWhenAFunctionOfItsChannelsIs)
{
    sim::setLink(port(0x0714), sim::LinkState::Down);
    const auto states = [](HBA_NAME name) {
        return readAttributeNumber(name, 774) + " " + readAttributeNumber(name, 802);
    };
    set(converged::NIC, "LogicalLinkStatus", "Down", THIRD_NIC);
    EXPECT_EQ(states(THIRD_NIC), "6 2");
    set(converged::PORT, "PhysicalLinkStatus", "Down", THIRD_NIC);
    EXPECT_EQ(states(THIRD_NIC), "6 2");
    EXPECT_EQ(readAttributeNumber(FCOE_FUNCTION, 802), "2");
    service.at("Bandcore1/NICPhysicalHBA0").set("LogicalLinkStatus", "n/a");  // siblings are read anew
    EXPECT_EQ(states(THIRD_NIC), "6 6");
    EXPECT_EQ(states(FIRST_NIC), "23 6");
    set(converged::PORT, "PortState", "Disabled", THIRD_NIC);
    EXPECT_EQ(states(THIRD_NIC), "22 22");

    set(converged::SECOND_PORT, "PhysicalLinkStatus", "Down", SECOND_NIC);  // it has but one NIC
    EXPECT_EQ(states(SECOND_NIC), "2 6");
    service.at(converged::ISCSI).set("Network/NICConfiguration/LogicalLinkStatus", "down");
    EXPECT_EQ(RizRefreshCNAAttrs(ISCSI_FUNCTION, CNA_GROUP_LINK), 0u);
    EXPECT_EQ(states(ISCSI_FUNCTION), "1 6");
}
