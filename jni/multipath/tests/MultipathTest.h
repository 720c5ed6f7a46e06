// Fixture for tests of the multipath natives. The remote host has the adapters of multipath.scn, with 14 paths at each
// of its two ports: 12 paths to the "shared disk", and one path to each of two other disks.
//
// The tests prepare and read the state of the remote host with functions of the management API, and not with natives.
#pragma once

#include <gmock/gmock.h>

#include "RmMultipath.h"
#include "common/Bytes.h"
#include "common/HexText.h"
#include "jni/support/JniSupportStatus.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestAgent.h"

// How the driver of a host identifies paths: by SCSI addresses, or by WWPNs
enum PlatformType { SCSI_ADDRESSES = 2, PORT_NAMES = 3, UDEV = 4 };

// Requests to the agent. Its orders contain these hexadecimal numbers.
inline const std::string READ_ROUTES = "190", COUNT_ROUTES = "191", READ_PATHS_OF_ROUTE = "193",
                         READ_FREE_PATHS = "196", COUNT_FREE_PATHS = "197", ADD_PATH_TO_ROUTE = "199",
                         REMOVE_PATH_FROM_ROUTE = "19a", CREATE_ROUTE = "19b", DELETE_ROUTE = "19c",
                         READ_PATH_INFO = "1a1", READ_EXPORTED_PATHS = "1a2", EXPORT_PATHS = "1a3",
                         IMPORT_PATHS = "1a4", READ_PLATFORM_TYPE = "1a5", READ_ADAPTER_NUMBER = "1a7",
                         READ_UDEV_NAME = "1a9", READ_PARAMETERS = "1aa", COUNT_EXPORTED_PATHS_OF_DEVICE = "1ac",
                         READ_EXPORTED_PATHS_OF_DEVICE = "1ad";

class MultipathTest : public LoadedJavaTest {
protected:
    using Paths = std::vector<mplPathEntry>;
    using Numbers = std::vector<uint32_t>;

    static constexpr uint32_t PATH_COUNT = 28;
    static constexpr HBA_NAME PORT{{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    static constexpr HBA_NAME TARGETS[] = {{{0x50, 0, 0, 0, 0, 0, 0, 0xA0}}, {{0x50, 0, 0, 0, 0, 0, 0, 0xB1}}};

    explicit MultipathTest(const std::string& network) : agent(&getSharedAgent(network)), host(agent->host()) {}

    // Restores the remote host, whose paths are all free then, and selects this host in the front end.
    void prepareHost(PlatformType type = UDEV)
    {
        m_platformType = type;
        agent->sendOrder("normal");
        agent->sendOrder("multipath " + std::to_string(type));
        allPaths = readFreePaths();
        ASSERT_EQ(allPaths.size(), PATH_COUNT);
        ASSERT_EQ(callNative("JniGetMpHostEnabled", {host, PORT}), type);
    }

    // Returns the text that identifies the path with this number, from 0 to 27.
    std::string formatPath(int number) const
    {
        constexpr int PATHS_OF_PORT = 14, PATHS_OF_SHARED_DISK = 12;
        const int board = number / PATHS_OF_PORT, index = number % PATHS_OF_PORT;
        const int target = index < PATHS_OF_SHARED_DISK ? 0 : 1;
        // The first path to the shared disk leads to LUN 12, and the others to the LUNs from 1 to 11.
        int lun = index;
        if (target == 1)
            lun = index - PATHS_OF_SHARED_DISK;
        else if (index == 0)
            lun = 12;
        if (m_platformType == SCSI_ADDRESSES)
            return "frfc" + std::to_string(board) + "t" + std::to_string(target) + "d" + std::to_string(lun);
        return "hba:100002D0F020000" + std::to_string(board) + ":tgt:50000000000000" + (target ? "B1" : "A0") +
               ":lun:" + std::to_string(lun);
    }

    // Calls a native. After each text, also passes the length of this text, as most of the natives expect it.
    struct NativeArgument {
        NativeArgument(const std::string& text) : values{text, text.size()} {}
        NativeArgument(const char* text) : NativeArgument(std::string(text)) {}
        NativeArgument(const auto& value) : values(1, Java(value)) {}
        JavaList values;
    };
    static Java callNative(const std::string& name, std::initializer_list<NativeArgument> arguments = {})
    {
        JavaList values;
        for (const NativeArgument& argument : arguments)
            values.insert(values.end(), argument.values.begin(), argument.values.end());
        return FrontEnd::callNative(name, values);
    }

    // Selects a device by its target and LUN, and stores its routes and paths in `view`.
    Java selectDevice(int target, int lun, const Java& view = createObject("RendlowTemplate")) const
    {
        constexpr bool FAILS_ALWAYS = false;
        return callNative("JniGetTargetMpRouteInfo", {host, PORT, TARGETS[target], target, lun, 0, view, FAILS_ALWAYS});
    }

    // ---- The state of the remote host

    static EntryList<mplPathList> createPathList(const mplIdentifier& owner, const Paths& paths)
    {
        auto list = makeEntryList(&mplPathList::pathCount, uint32_t(paths.size()));
        list->routeId = owner;
        std::ranges::copy(paths, list->entries);
        return list;
    }
    EntryList<mplPathList> createPathList(const mplIdentifier& owner, const Numbers& pathNumbers) const
    {
        Paths paths;
        for (const uint32_t number : pathNumbers)
            paths.push_back(allPaths.at(number));
        return createPathList(owner, paths);
    }
    static mplIdentifier createIdentifier(const std::string& name)
    {
        mplIdentifier id{.idType = MPL_ID_TEXT};
        std::ranges::copy(name, id.value);
        return id;
    }

    void exportPaths(const Numbers& pathNumbers) const
    {
        EXPECT_EQ(RM_mplExportPaths(host, PORT, createPathList({}, pathNumbers).get()), RM_STATUS_OK);
    }
    void createRoute(const std::string& name, const Numbers& pathNumbers, uint32_t primaryPath) const
    {
        const mplPathEntry& primary = allPaths[primaryPath];
        const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH,
                                      .primary = {primary.pathId, primary.validationId}};
        const auto paths = createPathList(createIdentifier(name), pathNumbers);
        EXPECT_EQ(RM_mplCreateRoute(host, PORT, paths.get(), &control), RM_STATUS_OK);
    }
    Paths readPaths(decltype(RM_mplGetPathList)* read, const mplIdentifier& owner = {}) const
    {
        const auto list = createPathList(owner, Paths(PATH_COUNT));
        EXPECT_EQ(read(host, PORT, list.get()), RM_STATUS_OK);
        return {list->entries, list->entries + list->pathCount};
    }
    Paths readFreePaths() const { return readPaths(RM_mplGetFreePathList); }
    Paths readExportedPaths() const { return readPaths(RM_mplGetExportedPaths); }

    // Lets the agent accept requests with this number. Its reply contains these bytes after the first word. They are
    // given in the byte order of this host, and converted to that of the network.
    void setReply(const std::string& opcode, std::string bytes) const
    {
        constexpr size_t HEADER_SIZE = 108;
        for (auto word = bytes.begin(); word != bytes.end(); word += 4)
            std::reverse(word, word + 4);
        std::string header = "020000000a10200080020000";
        header.resize(2 * HEADER_SIZE, '0');
        agent->sendOrder("answer " + opcode + " " + header + hexText(bytes.data(), bytes.size()));
    }
    // Lets the agent refuse requests with this number, and return this status.
    void refuseRequests(const std::string& opcode, uint8_t status = RM_STATUS_ERROR) const
    {
        agent->sendOrder("refuse " + opcode + " ff 1 " + hexText(&status, sizeof status));
    }
    static std::string bytesOf(const auto&... records)
    {
        return (std::string(reinterpret_cast<const char*>(&records), sizeof records) + ...);
    }

    const sim::TestAgent* const agent;
    const HBA_NAME host;
    Paths allPaths;  // in the order of their numbers

private:
    static const sim::TestAgent& getSharedAgent(const std::string& network)
    {
        static const sim::TestAgent agent(network, "", "multipath.scn");
        return agent;
    }

    PlatformType m_platformType = UDEV;
};
