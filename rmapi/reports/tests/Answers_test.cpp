// run: simhost --scenario small_host.scn
// run: threads
//
// Answers that no simulated adapter gives. The link hands these calls to the functions below.
#include <numeric>

#include "RmApi.h"
#include "common/AttributeList.h"
#include "platform/adapters/VirtualPorts.h"
#include "rmapi/reports/tests/ReportTest.h"

template <typename Call>
struct Answer;
template <typename... Arguments>
struct Answer<RM_STATUS(HBA_NAME, HBA_NAME, Arguments...)> : std::function<RM_STATUS(Arguments...)> {
    using std::function<RM_STATUS(Arguments...)>::operator=;
};

static struct {
    Answer<decltype(RM_GetHBAAttributes)> GetHBAAttributes, GetPortAttributes, GetPortStatistics;
    Answer<decltype(RM_DiagReadPCIRegistersV2)> DiagReadPCIRegistersV2;
    Answer<decltype(RM_GetDriverParams)> GetDriverParams;
    Answer<decltype(RM_GetLunAttributes)> GetLunAttributes;
    Answer<decltype(RM_VPListTargets)> VPListTargets;
    Answer<decltype(RM_ListVM)> ListVM;
    Answer<decltype(RM_GetVMInfo)> GetVMInfo;
    Answer<decltype(RM_GetRizSecInfo)> GetRizSecInfo;
    Answer<decltype(RM_GetPolicyFile)> GetPolicyFile;
} answers;

#define WRAP(call, names, ...)                                                                          \
    extern "C" decltype(RM_##call) __real_RM_##call;                                                    \
    extern "C" RM_STATUS __wrap_RM_##call(HBA_NAME host, HBA_NAME port, __VA_ARGS__)                    \
    {                                                                                                   \
        return answers.call ? answers.call names : std::bind_front(__real_RM_##call, host, port) names; \
    }

WRAP(GetHBAAttributes, (block, size), RM_AttributeBlock* block, uint32_t* size)
WRAP(GetPortAttributes, (block, size), RM_AttributeBlock* block, uint32_t* size)
WRAP(GetPortStatistics, (block, size), RM_AttributeBlock* block, uint32_t* size)
WRAP(DiagReadPCIRegistersV2, (registers), RM_PCI_REGISTERS_V2* registers)
WRAP(GetDriverParams, (params, count), RM_DriverParam* params, uint32_t* count)
WRAP(GetLunAttributes, (target, lun, block, size), HBA_NAME target, uint64_t lun, RM_AttributeBlock* block,
     uint32_t* size)
WRAP(VPListTargets, (vport, list), HBA_NAME vport, RM_VPORT_TARGET_LIST* list)
WRAP(ListVM, (list), RM_VM_LIST* list)
WRAP(GetVMInfo, (id, info), const wchar_t* id, RM_VM_INFO* info)
WRAP(GetRizSecInfo, (text, info), char* text, RM_RizSecInfo* info)
WRAP(GetPolicyFile, (file), const char* file)

class ReportOfAnswers : public ReportTest {
protected:
    ~ReportOfAnswers() override { answers = {}; }

    // A block in which each text is its own tag, with these numbers before them.
    static auto blockOf(std::map<uint16_t, uint64_t> numbers, std::vector<uint16_t> texts = {})
    {
        return [=](RM_AttributeBlock* block, uint32_t* size) {
            AttributeWriter writer(block, *size);
            for (const auto& [tag, number] : numbers)
                tag >= SecondsSinceLastReset ? writer.number64(tag, number) : writer.number32(tag, uint32_t(number));
            for (const uint16_t tag : texts)
                writer.text(tag, std::to_string(tag));
            *size = writer.used();
            return RM_STATUS_OK;
        };
    }
};

TEST_F(ReportOfAnswers, EachTagHasItsPlace)
{
    answers.GetHBAAttributes = blockOf(
        {{526, 0xE200}, {527, 0x1234}, {532, 1}, {551, 0x505A55}, {562, 4}},
        {516, 517, 520, 521, 522, 525, 528, 529, 530, 533, 534, 546, 548, 563, 564, 565, 566, 574, 575, 588, 589, 590});
    answers.GetPortAttributes = blockOf({{772, 0xAB}, {773, 21}, {774, 7}, {779, 0x18}, {782, ~0u}}, {771, 781});
    std::map<uint16_t, uint64_t> counters;
    for (uint16_t tag = 1025; tag <= 1064; ++tag)
        counters[tag] = tag;
    counters[1056] = uint64_t(-1);
    counters[1057] = uint64_t(-2);
    answers.GetPortStatistics = blockOf(counters);

    const Document csv = report(CSV), xml = report(XML);
    const auto row = [&](const std::string& section) {  // without the host
        const std::string cells = csv.cells(section + " row").at(0);
        return cells.substr(cells.find('|') + 1);
    };
    const std::string port = "516|10:00:02:D0:F0:40:00:00|";
    EXPECT_EQ(row("AdapterInformation"),
              "516|Dovove|516|517|KZ40217001|520|E200|Warning. See the product documentation.|Degraded||0|||");
    EXPECT_EQ(row("PortInformation"),
              port + "||534|00AB|533|525|522|Not Available|Point to Point||n/a|781|771||Port Error|4 8 Gbit/sec");
    EXPECT_EQ(row("Firmware"), port + "522|528|529|530|548|546|564|566|574|588|589|590");
    EXPECT_EQ(xml.cells("/Maintenance/Firmware").at(0), "522|528|574|588|589|590|564|566|546");
    EXPECT_EQ(row("PortStatistics"), port +
                                         "1030|1032|1034|1028|1036|1038|1040|1042|1044|1026|1048|1049|1046|1058|1031|"
                                         "1033|1035|1029|1037|1039|1041|1043|1045|1027|1047|n/a|Not Available|1059");
    EXPECT_THAT(csv.cells("HostInformation row", {"NumberOfFabrics"}), ElementsAre("0"));

    answers.GetHBAAttributes = blockOf({{527, 0xE200}, {532, 0}}, {516, 534, 537});
    EXPECT_THAT(report(CSV).cells("PortInformation row", {"AdapterName", "BootVersion"}), Each("537|Disabled"));
}

TEST_F(ReportOfAnswers, EachRegisterHasItsPlace)
{
    // The words behind the header that each layout shows, as runs.
    const std::vector<std::pair<int, int>> layouts[] = {
        {}, {{0, 10}}, {{0, 11}}, {{0, 15}}, {{0, 13}, {48, 62}}, {{0, 0}, {6, 18}, {21, 35}, {48, 62}}, {},
    };
    for (int layout = 0; layout < int(std::size(layouts)); ++layout) {
        answers.DiagReadPCIRegistersV2 = [=](RM_PCI_REGISTERS_V2* registers) {
            std::iota(reinterpret_cast<uint8_t*>(registers), reinterpret_cast<uint8_t*>(registers) + 64, 0);
            std::iota(registers->words + 16, std::end(registers->words), 0);
            registers->expressKind = layout;
            return RM_STATUS_OK;
        };
        std::string expected =
            "0100|0302|0504|0706|08|09|0A|0B|0C|0D|0E|0F|13121110|17161514|1B1A1918|1F1E1D1C|23222120|"
            "27262524|2B2A2928|2D2C|2F2E|33323130|34|3C|3D|3E|3F";
        for (auto [word, last] : layouts[layout])
            for (char text[16]; word <= last; expected += text)
                snprintf(text, sizeof text, "|%08X", word++);
        EXPECT_THAT(report(CSV).cells("Diagnostics row"), Each(testing::EndsWith(expected))) << layout;
        EXPECT_THAT(report(XML).cells("/PCIRegisters"), ElementsAre(expected, expected)) << layout;
    }
}

TEST_F(ReportOfAnswers, AllDriverParametersArriveWhateverTheirNames)
{
    answers.GetDriverParams = [](RM_DriverParam* params, uint32_t* count) {
        if (std::exchange(*count, 160) < 160)
            return RM_STATUS_ERROR_MORE_DATA;
        for (uint32_t i = 0; i < 160; ++i) {
            copyText(params[i].name, "p" + std::to_string(i));
            params[i].current = i - 1;
        }
        copyText(params[1].name, "1,\"<&\x01\xE9");
        memset(params[2].name, 'x', sizeof params[2].name);
        return RM_STATUS_OK;
    };
    const std::string full(32, 'x');
    EXPECT_THAT(report(CSV).cells("DriverParameters row", {"p0", "1,\"<&\x01\xE9", full, "p159"}),
                Each("ffffffff|0|1|158"));
    EXPECT_THAT(report(XML).cells("/AdapterParameter", {"p0", "_1__", full, "p159"}), Each("ffffffff|0|1|158"));
}

TEST_F(ReportOfAnswers, ALunWithoutAttributesIsAskedItself)
{
    const Texts titles = {"VendorName", "ProductName", "Revision", "LunCapacity", "BlockSize"};
    const Document usual = report(CSV);
    EXPECT_THAT(usual.cells("LUNInformation row", {"OSDeviceName"}), Each(Not(IsEmpty())));
    answers.GetLunAttributes = [](auto...) { return RM_STATUS_ERROR; };
    const Document csv = report(CSV);
    EXPECT_EQ(csv.cells("LUNInformation row", titles), usual.cells("LUNInformation row", titles));
    EXPECT_THAT(csv.cells("LUNInformation row", {"OSDeviceName"}), Each(""));

    answers.GetLunAttributes = [](HBA_NAME, uint64_t, auto... block) {
        return blockOf({{LunBlockLength, 512}, {LunLastBlock, 2047}})(block...);
    };
    EXPECT_THAT(report(CSV).cells("LUNInformation row", titles), Each("n/a|n/a|n/a|1 MB|512 Bytes"));
}

TEST_F(ReportOfAnswers, AVirtualPortOrMachineThatFailsHidesNoOther)
{
    for (uint8_t i = 1; i <= 3; ++i) {
        const std::lock_guard lock(port(0xE200));
        sim::addVirtualPort(port(0xE200), {.wwpn = {0x2F, i}, .wwnn = {0x28, i}});
    }
    answers.VPListTargets = [](HBA_NAME vport, RM_VPORT_TARGET_LIST* list) {
        const bool fits = std::exchange(list->count, vport.wwn[1]) >= vport.wwn[1];
        return vport.wwn[1] == 2 ? RM_STATUS_ERROR : fits ? RM_STATUS_OK : RM_STATUS_ERROR_MORE_DATA;
    };
    answers.ListVM = [](RM_VM_LIST* list) {
        list->count = 2;
        wcscpy(list->entries[1].text, L"known");
        return RM_STATUS_OK;
    };
    answers.GetVMInfo = [](const wchar_t* id, RM_VM_INFO* info) {
        *info = {.name = L"wide", .memory = 4096, .state = 5};
        strcpy(reinterpret_cast<char*>(info->guestOs), "narrow");
        return *id ? RM_STATUS_OK : RM_STATUS_ERROR;
    };
    const Document csv = report(CSV);
    EXPECT_THAT(csv.cells("VPorts row", {"VportPortWWN", "NumberOfTargets"}),
                ElementsAre("2F:01:00:00:00:00:00:00|1", "2F:02:00:00:00:00:00:00|", "2F:03:00:00:00:00:00:00|3"));
    EXPECT_THAT(report(XML).cells("/Port/VM"), ElementsAre("narrow|4096|wide|running", "narrow|4096|wide|running"));
    EXPECT_THAT(csv.cells("HostInformation row", {"NumberOfVPorts", "NumberOfVirtualMachines"}), ElementsAre("3|2"));
}

TEST_F(ReportOfAnswers, AnOddHostNameChoosesNoDirectoryAndSpoilsNoRow)
{
    const std::string name = "../a,\"<&\x01\xE9", id(267, 'i');
    char before[256];
    gethostname(before, sizeof before);
    ASSERT_EQ(sethostname(name.data(), name.size()), 0);
    std::string policy;
    answers.GetPolicyFile = [&](const char* file) {
        policy = file;
        return RM_STATUS_OK;
    };
    answers.GetRizSecInfo = [&](char* text, RM_RizSecInfo*) {
        strcpy(text, id.c_str());
        return RM_STATUS_OK;
    };
    EXPECT_THAT(report(CSV).cells("HostInformation row", {"HostName", "HostId"}), ElementsAre(name + "|" + id));
    EXPECT_THAT(report(XML).cells("Hosts/Host"), ElementsAre("../a,?"));
    EXPECT_EQ(policy, ".._a,\"<&\x01\xE9_policy.txt");
    EXPECT_EQ(sethostname(before, strlen(before)), 0);
}
