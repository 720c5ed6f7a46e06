// The fixture of tests of the multipath natives. The other host is that of multipath.scn; what it holds is prepared and
// read with the management calls, not through the bridge.
#pragma once

#include <gmock/gmock.h>

#include "RmMultipath.h"
#include "common/Bytes.h"
#include "common/HexText.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestAgent.h"

class MultipathTest : public LoadedJavaTest {
protected:
    using Paths = std::vector<mplPathEntry>;
    using Numbers = std::vector<uint32_t>;

    static constexpr HBA_NAME PORT{{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    static constexpr HBA_NAME TARGETS[] = {{{0x50, 0, 0, 0, 0, 0, 0, 0xA0}}, {{0x50, 0, 0, 0, 0, 0, 0, 0xB1}}};

    explicit MultipathTest(const std::string& network) : agent(&getSharedAgent(network)), host(agent->host()) {}

    // The front end then has chosen that host.
    void prepareHost(int type = 4)
    {
        m_type = type;
        agent->sendOrder("normal");
        agent->sendOrder("multipath " + std::to_string(type));
        allPaths = freePaths();
        ASSERT_EQ(allPaths.size(), 28u);
        ASSERT_EQ(callNative("JniGetMpHostEnabled", {host, PORT}), type);
    }

    // The text of the path with this number.
    std::string path(int number) const
    {
        const int board = number / 14, place = number % 14, target = place >= 12;
        const std::string lun = std::to_string(target ? place - 12 : place ? place : 12);
        if (m_type == 2)
            return "frfc" + std::to_string(board) + "t" + std::to_string(target) + "d" + lun;
        return "hba:100002D0F020000" + std::to_string(board) + ":tgt:50000000000000" + (target ? "B1" : "A0") +
               ":lun:" + lun;
    }

    // A native; each text is followed by its length.
    struct NativeArgument {
        NativeArgument(const std::string& text) : values{text, text.size()} {}
        NativeArgument(const char* text) : NativeArgument(std::string(text)) {}
        NativeArgument(const auto& value) : values(1, Java(value)) {}
        JavaList values;
    };
    static Java callNative(const std::string& name, std::initializer_list<NativeArgument> given = {})
    {
        JavaList arguments;
        for (const NativeArgument& each : given)
            arguments.insert(arguments.end(), each.values.begin(), each.values.end());
        return FrontEnd::callNative(name, arguments);
    }
    Java viewTarget(int target, int lun, const Java& view = createObject("RendlowTemplate")) const
    {
        return callNative("JniGetTargetMpRouteInfo", {host, PORT, TARGETS[target], target, lun, 0, view, false});
    }

    // ---- The other host

    static EntryList<mplPathList> createPathList(const mplIdentifier& owner, const Paths& paths)
    {
        auto list = makeEntryList(&mplPathList::pathCount, uint32_t(paths.size()));
        list->routeId = owner;
        std::ranges::copy(paths, list->entries);
        return list;
    }
    EntryList<mplPathList> createPathList(const mplIdentifier& owner, const Numbers& numbers) const
    {
        Paths paths;
        for (const uint32_t number : numbers)
            paths.push_back(allPaths.at(number));
        return createPathList(owner, paths);
    }
    static mplIdentifier createIdentifier(const std::string& name)
    {
        mplIdentifier id{.idType = MPL_ID_TEXT};
        std::ranges::copy(name, id.value);
        return id;
    }

    void exportPaths(const Numbers& numbers) const
    {
        EXPECT_EQ(RM_mplExportPaths(host, PORT, createPathList({}, numbers).get()), 0u);
    }
    void createRoute(const std::string& name, const Numbers& numbers, uint32_t primary) const
    {
        const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH,
                                      .primary = {allPaths[primary].pathId, allPaths[primary].validationId}};
        EXPECT_EQ(RM_mplCreateRoute(host, PORT, createPathList(createIdentifier(name), numbers).get(), &control), 0u);
    }
    Paths read(decltype(RM_mplGetPathList)* get, const mplIdentifier& owner = {}) const
    {
        const auto list = createPathList(owner, Paths(28));
        EXPECT_EQ(get(host, PORT, list.get()), 0u);
        return {list->entries, list->entries + list->pathCount};
    }
    Paths freePaths() const { return read(RM_mplGetFreePathList); }

    // Lets the agent accept with these bytes behind the first word, in the order of the host's memory.
    void setReply(const std::string& opcode, std::string bytes) const
    {
        for (auto word = bytes.begin(); word != bytes.end(); word += 4)
            std::reverse(word, word + 4);
        std::string head = "020000000a10200080020000";
        head.resize(2 * 108, '0');
        agent->sendOrder("answer " + opcode + " " + head + hexText(bytes.data(), bytes.size()));
    }
    static std::string bytesOf(const auto&... records)
    {
        return (std::string(reinterpret_cast<const char*>(&records), sizeof records) + ...);
    }

    const sim::TestAgent* const agent;
    const HBA_NAME host;
    Paths allPaths;

private:
    static const sim::TestAgent& getSharedAgent(const std::string& network)
    {
        static const sim::TestAgent agent(network, "", "multipath.scn");
        return agent;
    }

    int m_type = 0;
};
