// run: simhost --speed 50 --scenario pairs.scn
// An adapter is silent for a moment while the library starts. Afterwards programs get the same answers, and leave the
// same on the adapter, as if nothing had been.
//
// The tests that are disabled fail every call of the start, not only some. They take minutes for each kind of adapter;
// run the test program under simhost with the options above, --gtest_also_run_disabled_tests and
// --gtest_filter='*LibraryStart*Each*/e200'.
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "RmAttributes.h"
#include "RmBoot.h"
#include "RmDiag.h"
#include "RmNames.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "RmProductData.h"
#include "RmServices.h"
#include "common/Files.h"
#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/Sweep.h"

namespace {

// By the call or the place in the adapter: the status and what came, or what is there.
using Picture = std::map<std::string, std::string>;

template <typename Record, typename Call>
void note(Picture& picture, const std::string& name, Call call)
{
    Record record{};
    const RM_STATUS status = call(&record);
    picture[name] = std::to_string(status) + ":" + hexText(&record, sizeof record);
}

struct Block {
    uint32_t words[4096];
};

// A process may ask for a name's change again and again.
template <typename Call>
RM_STATUS untilDone(Call call)
{
    RM_STATUS status;
    while ((status = call()) == 97)
        std::this_thread::sleep_for(std::chrono::milliseconds(25));
    return status;
}

void read(Picture& picture, const HBA_NAME& port)
{
    const auto readBlock = [&](const char* name, auto* call) {
        note<Block>(picture, name, [&](Block* block) {
            uint32_t size = sizeof *block;
            return call(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
        });
    };
    readBlock("HBA attributes", RM_GetHBAAttributes);
    readBlock("port attributes", RM_GetPortAttributes);
    readBlock("discovery attributes", RM_GetDiscoveryAttributes);
    note<std::array<uint8_t, 512>>(
        picture, "capabilities", [&](auto* list) { return RM_GetHBAFeatureList(LOCAL_HOST, port, 512, list->data()); });
    for (uint32_t kind : {WWN_READ_NON_VOLATILE, WWN_READ_FACTORY, WWN_READ_CURRENT})
        note<std::array<HBA_NAME, 2>>(picture, "names " + std::to_string(kind), [&](auto* names) {
            RM_WWN_STATUS status;
            return RM_ReadWWN(LOCAL_HOST, port, kind, &(*names)[0], &(*names)[1], &status);
        });
    note<RM_BOOT_PARAMS_X86>(picture, "x86", [&](auto* boot) { return RM_GetBootParamsX86(LOCAL_HOST, port, boot); });
    note<RM_BOOT_PARAMS_EFI_V2>(picture, "EFI",
                                [&](auto* boot) { return RM_GetBootParamsEFI_V2(LOCAL_HOST, port, boot); });
    note<std::array<RM_FwParam, 9>>(picture, "firmware parameters", [&](auto* params) {
        uint32_t count = 9;
        return RM_GetFwParams(LOCAL_HOST, port, params->data(), &count);
    });
    note<RM_SFF_DATA>(picture, "transceiver", [&](auto* data) {
        uint32_t size = sizeof *data;
        return RM_GetSffData(LOCAL_HOST, port, data, &size);
    });
    note<RM_TRUNK_INFO>(picture, "trunk", [&](auto* info) { return RM_GetTrunkInfo(LOCAL_HOST, port, info); });
    note<std::array<uint8_t, RM_VPD_SIZE>>(picture, "product data", [&](auto* data) {
        uint32_t length = data->size();
        return RM_GetVPD(LOCAL_HOST, port, data->data(), &length);
    });
    note<RM_BEACON_STATE>(picture, "beacon", [&](auto* state) { return RM_DiagBeaconState(LOCAL_HOST, port, state); });
}

void write(Picture& picture, const HBA_NAME& port)
{
    const auto noteStatus = [&](const std::string& name, RM_STATUS status) { picture[name] = std::to_string(status); };
    noteStatus("set beacon", RM_DiagBeacon(LOCAL_HOST, port, RM_BEACON_ON));
    for (const char* name : {"FA-PWWN", "16G-FEC", "DYNAMIC-DPORT", "CGN-MODE", "TOPOLOGY"}) {
        RM_FwParam param{.value = 1};
        copyText(param.name, name);
        noteStatus(std::string("set ") + name, RM_SetFwParam(LOCAL_HOST, port, &param));
    }
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
    noteStatus("set x86", RM_SetBootParamsX86(LOCAL_HOST, port, &x86));
    noteStatus("set EFI", RM_SetBootParamsEFI_V2(LOCAL_HOST, port, &efi));
    efi.Nvme = {};
    noteStatus("set EFI without NVMe", RM_SetBootParamsEFI(LOCAL_HOST, port, &efi.Efi));
    noteStatus("switch boot BIOS", RM_SetBootBiosState(LOCAL_HOST, port, 1));
    noteStatus("set trunk", RM_SetTrunkMode(LOCAL_HOST, port, TRUNK_TWO_LINKS));
    noteStatus("change names", untilDone([&] {
                   constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
                   RM_WWN_STATUS status;
                   return RM_ChangeWWN(LOCAL_HOST, port, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &status);
               }));
    noteStatus("dump", RM_GenerateDump(LOCAL_HOST, port));
}

// Everything that the simulated adapter keeps.
void look(Picture& picture, const sim::Port& port)
{
    picture["adapter"] = hexText(&port.state(), sizeof port.state());
    const std::string folder = std::string(sim::STORE_DIR) + "/" + std::to_string(port.index());
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        std::string content;
        if (entry.is_regular_file() && readWholeFile(entry.path().c_str(), content))
            picture[entry.path().filename()] = hexText(content.data(), content.size());
    }
}

class LibraryStart : public AdapterTest, public testing::WithParamInterface<uint16_t> {
protected:
    // As a new process finds it.
    void prepare()
    {
        store().reset();
        for (const std::string& name : listDirectory(DUMP_PATH_DEFAULT))
            std::filesystem::remove_all(std::string(DUMP_PATH_DEFAULT) + "/" + name);
        std::filesystem::remove(PICTURE);
        HBA_FreeLibrary();
    }

    // What the process that has just started the library gets and does.
    Picture use()
    {
        EXPECT_TRUE(runInOtherProcess([&] {
            Picture picture;
            read(picture, wwpnOf(port));
            write(picture, wwpnOf(port));
            look(picture, port);
            std::ofstream file(PICTURE);
            for (const auto& [name, content] : picture)
                file << name << '\t' << content << '\n';
            return bool(file.flush());
        }));
        Picture picture;
        std::ifstream file(PICTURE);
        for (std::string name, content; std::getline(file, name, '\t') && std::getline(file, content);)
            picture[name] = content;
        for (const std::string& name : listDirectory(DUMP_PATH_DEFAULT))
            picture["dump files"] += name.substr(name.rfind('.'));
        return picture;
    }

    void expectTheSame(const Picture& found)
    {
        for (const auto& [name, content] : expected) {
            const auto other = found.find(name);
            const std::string now = other == found.end() ? "nothing" : other->second;
            const size_t at = size_t(std::ranges::mismatch(content, now).in1 - content.begin());
            const size_t from = at < 8 ? 0 : at - 8;
            EXPECT_TRUE(now == content) << name << " differs at " << at << ": " << now.substr(from, 40)
                                        << " instead of " << content.substr(from, 40);
        }
        EXPECT_EQ(found.size(), expected.size());
    }

    size_t failOnce(sim::AdapterCalls::Failure failure, size_t every, std::string_view unanswerable = "")
    {
        sim::AdapterCalls calls(std::move(failure));
        size_t call = 0;
        return sim::testWithEachCallFailing({
            .prepare = [this] { prepare(); },
            .operation = [] { return startLocalAdapters() > 0 ? 0u : 1u; },
            .check =
                [this](const sim::Outcome& outcome) {
                    EXPECT_EQ(outcome.status, 0u);
                    expectTheSame(use());
                },
            .sources = {&calls},
            .filter =
                [&](const sim::Call& made) {
                    return (made.board == port->board || made.board < 0) && made.name != unanswerable &&
                           call++ % every == 0;
                },
        });
    }

    // Of the driver library in its own way, and of the HBA API.
    static sim::Fault busy(const sim::Call& call)
    {
        if (call.command >= 0)
            return {.result = call.name == "IssueMbox" ? 1 : 0xFD, .status = 0xFD};
        return {.result = call.name == "InitDiagEnv"      ? -1
                          : call.name.starts_with("HBA_") ? int(HBA_STATUS_ERROR_BUSY)
                                                          : 1};
    }
    static sim::Fault withoutContent(const sim::Call& call) { return {.result = call.name == "InitDiagEnv" ? -1 : 0}; }

    const sim::Port& port = AdapterTest::port(GetParam(), 1);
    static inline std::map<uint16_t, Picture> pictures;  // after a start without a failure
    const Picture& expected = pictures[GetParam()];

    LibraryStart()
    {
        getInstallDirPath(gInstallDir);
        getOptDirPath(gOptDir);
        initDirPaths();
        if (!expected.empty())
            return;
        prepare();
        startLocalAdapters();
        pictures[GetParam()] = use();
    }

private:
    static constexpr char PICTURE[] = "/tmp/picture";
};

}  // namespace

TEST_P(LibraryStart, FindsTheAdapterTooHotForEveryCommand)
{
    prepare();
    for (const char* call : {"IssueMbox", "KDL_IssueMboxWithRetry", "KDL_IssueMboxWithRetryV2",
                             "KDL_IssueMboxWithRetryEx", "KDL_IssueDumpMBox"})
        sim::injectFault({.board = port->board, .call = call, .times = 0, .result = KDL_OVERHEATED, .status = 0xFA});
    startLocalAdapters();
    sim::removeAllFaults();
    expectTheSame(use());
}

// With a status that does not say why.
TEST_P(LibraryStart, IsRefusedTheProductData)
{
    constexpr int DUMP_MEMORY = 0x17, READ_OBJECT = 0x1AB;
    prepare();
    for (const int command : {DUMP_MEMORY, READ_OBJECT})
        sim::injectFault(
            {.board = port->board, .command = command, .times = 0, .result = KDL_MAILBOX_FAILED, .status = 1});
    startLocalAdapters();
    sim::removeAllFaults();
    std::this_thread::sleep_for(std::chrono::seconds(6));  // until it is asked again
    expectTheSame(use());
}

TEST_P(LibraryStart, SomeCallsFailOnce)
{
    failOnce(sim::AdapterCalls::plainFailure, 29);
}

TEST_P(LibraryStart, DISABLED_EachCallFailsOnce)
{
    failOnce(sim::AdapterCalls::plainFailure, 1);
}

TEST_P(LibraryStart, DISABLED_EachCallFindsTheAdapterBusyOnce)
{
    failOnce(busy, 1);
}

TEST_P(LibraryStart, DISABLED_EachCallHasOneAnswerWithoutContent)
{
    // Without a name the library of the HBA API takes the adapter for the one before it.
    failOnce(withoutContent, 1, "HBA_GetAdapterName");
}

INSTANTIATE_TEST_SUITE_P(Kinds, LibraryStart,
                         testing::Values(0xF900, 0xF100, 0xE100, 0xFE00, 0xE200, 0xE300, 0xE260, 0x0714, 0xF400,
                                         0xF500),
                         [](const auto& info) { return (testing::Message() << std::hex << info.param).GetString(); });
