// Fixture for tests of the natives for multipath drivers. The remote host has the adapters of multipath.scn, and 28
// paths, which tests identify by their numbers:
//
// - Paths 0 to 11 lead to the "shared disk".
// - Paths 12 and 26 lead to the first disk of target 1, and paths 13 and 27 to the second disk.
// - Each of the paths from 14 to 25 leads to a disk of its own.
//
// The paths from 0 to 13 use the first port of the host, and the others use the second port. docs/architecture.md
// explains routes, and exported and free paths.
//
// The tests prepare and read the state of the remote host with the management API, and not with natives.
#pragma once

#include <gmock/gmock.h>

#include "RmMultipath.h"
#include "common/Bytes.h"
#include "common/HexText.h"
#include "jni/support/JniSupportStatus.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestAgent.h"

// How the driver of a host identifies paths
enum PlatformType {
    SCSI_ADDRESSES = 2,
    PORT_NAMES = 3,  // by WWPNs
    UDEV = 4,        // by WWPNs; in addition, udev has a name for each disk
};

class MultipathTest : public LoadedJavaTest {
protected:
    using Paths = std::vector<mplPathEntry>;
    using Numbers = std::vector<uint32_t>;

    static constexpr uint32_t PATH_COUNT = 28, PATHS_OF_SHARED_DISK = 12;
    static constexpr HBA_NAME PORT{{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the first port of the remote host
    static constexpr HBA_NAME TARGETS[] = {{{0x50, 0, 0, 0, 0, 0, 0, 0xA0}}, {{0x50, 0, 0, 0, 0, 0, 0, 0xB1}}};

    // In the requests to the agent and in its replies, the data of the driver begin after this header.
    static constexpr size_t HEADER_SIZE = 108;

    explicit MultipathTest(const std::string& network) : agent(&getSharedAgent(network)), host(agent->host()) {}

    // Restores the remote host, and selects it in the front end. Afterwards all its paths are free: nobody uses them.
    void prepareHost(PlatformType type = UDEV)
    {
        m_platformType = type;
        agent->replyNormally();
        agent->sendOrder("multipath " + std::to_string(type));
        allPaths = readFreePaths();
        ASSERT_EQ(allPaths.size(), PATH_COUNT);
        ASSERT_EQ(callNative("JniGetMpHostEnabled", {host, PORT}), type);
    }

    // ---- Texts and natives

    struct PathAddress {
        int board, target, lun;
    };
    static PathAddress getAddress(int path)
    {
        constexpr int PATHS_OF_PORT = 14, PATHS_TO_TARGET_0 = 12;
        const int board = path / PATHS_OF_PORT, index = path % PATHS_OF_PORT;
        if (index >= PATHS_TO_TARGET_0)
            return {board, 1, index - PATHS_TO_TARGET_0};
        // On each port, the first path leads to LUN 12, and its text begins with the text of the next path, which leads
        // to LUN 1. Natives must not confuse these two paths.
        return {board, 0, index == 0 ? 12 : index};
    }

    // Returns the text by which the front end identifies the path with this number, from 0 to 27. For example, the text
    // of path 1 is "hba:100002D0F0200000:tgt:50000000000000A0:lun:1", or "frfc0t0d1" for SCSI addresses.
    std::string formatPath(int path) const
    {
        const auto [board, target, lun] = getAddress(path);
        if (m_platformType == SCSI_ADDRESSES)
            return "frfc" + std::to_string(board) + "t" + std::to_string(target) + "d" + std::to_string(lun);
        return "hba:100002D0F020000" + std::to_string(board) + ":tgt:50000000000000" + (target ? "B1" : "A0") +
               ":lun:" + std::to_string(lun);
    }

    // An argument for callNative(). A text becomes two arguments of the native: the text and its length.
    struct NativeArgument {
        NativeArgument(const std::string& text) : values{text, text.size()} {}
        NativeArgument(const char* text) : NativeArgument(std::string(text)) {}
        NativeArgument(const auto& value) : values(1, Java(value)) {}
        JavaList values;
    };
    // Calls a native. After each text, also passes the length of this text, as most of the natives expect it.
    static Java callNative(const std::string& name, std::initializer_list<NativeArgument> arguments = {})
    {
        JavaList values;
        for (const NativeArgument& argument : arguments)
            values.insert(values.end(), argument.values.begin(), argument.values.end());
        return FrontEnd::callNative(name, values);
    }

    // Values for the last argument of JniGetTargetMpRouteInfo. With ONLY_SELECT_HOST, the native selects the host of
    // the path, but not the disk, and fails.
    static constexpr bool ONLY_SELECT_HOST = true, SELECT_HOST_AND_DISK = false;

    // Selects the disk to which this path of the first port leads, and stores its routes and paths in `view`. Fails if
    // nobody uses the path.
    Java selectDiskOfPath(int path, const Java& view = createObject("RendlowTemplate")) const
    {
        constexpr int UNUSED = 0;
        const auto [board, target, lun] = getAddress(path);
        return callNative("JniGetTargetMpRouteInfo",
                          {host, PORT, TARGETS[target], target, lun, UNUSED, view, SELECT_HOST_AND_DISK});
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
    struct NewRoute {
        std::string name;
        Numbers paths;
        uint32_t primaryPath;
    };
    void createRoute(const NewRoute& route) const
    {
        const mplPathEntry& primary = allPaths[route.primaryPath];
        const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH,
                                      .primary = {primary.pathId, primary.validationId}};
        const auto paths = createPathList(createIdentifier(route.name), route.paths);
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
    Paths readPathsOfRoute(const mplIdentifier& route) const { return readPaths(RM_mplGetPathList, route); }

    // Removes all routes, and takes the exported paths away from the operating system. Bindings remain.
    void makeAllPathsFree() const { agent->sendOrder("routes 0"); }
    // These functions let the driver mark a path or a route as invalid. Natives must not use invalid paths and routes.
    // Routes are counted from 0.
    void markPathAsInvalid(int path) const { agent->sendOrder("invalid-path " + std::to_string(path)); }
    void markRouteAsInvalid(int route) const { agent->sendOrder("invalid-route " + std::to_string(route)); }

    // ---- Requests to the agent. The namespace `opcodes` contains their numbers.

    // Lets the agent accept requests with this opcode. The reply contains `bytes`, which the function converts from the
    // byte order of this host to that of the network.
    void setReply(const std::string& opcode, std::string bytes) const
    {
        constexpr char ACCEPTED[] = "020000000a10200080020000";  // the first bytes of the header; 8002 means "accepted"
        for (auto word = bytes.begin(); word != bytes.end(); word += 4)
            std::reverse(word, word + 4);
        std::string header = ACCEPTED;
        header.resize(2 * HEADER_SIZE, '0');
        agent->sendOrder("reply " + opcode + " " + header + hexText(bytes.data(), bytes.size()));
    }
    static std::string bytesOf(const auto&... records)
    {
        return (std::string(reinterpret_cast<const char*>(&records), sizeof records) + ...);
    }
    void forgetReceivedRequests() const { agent->sendOrder("forget"); }
    // Returns whether the agent has received a request with this opcode since forgetReceivedRequests() or
    // replyNormally().
    bool hasReceivedRequest(const std::string& opcode) const
    {
        return agent->query("opcodes").find(opcode) != std::string::npos;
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
