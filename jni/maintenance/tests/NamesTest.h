// Fixture for tests that read and change the world-wide names of ports.
#pragma once

#include <thread>

#include "RmNames.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
constexpr HBA_NAME OTHER_WWPN = {{0x50, 9, 8, 7, 6, 5, 4, 3}}, OTHER_WWNN = {{0x51, 9, 8, 7, 6, 5, 4, 3}};
constexpr int ALL_NAMES = 99;  // reads the names of all kinds

using NamePair = std::pair<HBA_NAME, HBA_NAME>;  // WWPN and WWNN
constexpr NamePair NO_NAMES = {};

constexpr bool COLD = true;                                    // the host is switched off during the reboot
constexpr bool ON_NEW_THREAD = true, ON_KNOWN_THREAD = false;  // on a new thread, natives call RM_NewThread()

// What Java receives about the names of a port, in addition to the names
struct NameState {
    bool isCurrentVolatile = false;
    bool isChangePending = false, isPendingVolatile = false;
    bool needsReboot = false, needsDriverRestart = false;  // what must happen before the pending names take effect
    bool supportsVolatileNames = true;
    int status = RM_WWN_STATUS_NONE;
};

constexpr NameState NOTHING_PENDING = {};

class NamesTest : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native if Java throws an exception
    static constexpr int BRIDGE_NO_OBJECT = 1003;  // the result of a native if a Java object is null

    // Returns the names that the port is using.
    static NamePair getRunningNames(const sim::Port& port) { return {wwpnOf(port), loadLe<HBA_NAME>(port->wwnn)}; }

    struct NamesOfAllKinds {
        NamePair current, pending, nonVolatile, factory;
    };
    // Returns the values that Java must receive if the test reads the names of all kinds.
    static JavaList getExpectedInfo(const NamesOfAllKinds& names, const NameState& state)
    {
        JavaList values;
        for (const auto& [wwpn, wwnn] : {names.current, names.pending, names.nonVolatile, names.current, names.factory})
            values.insert(values.end(), {wwpn, wwnn});
        values.insert(values.end(),
                      {state.isCurrentVolatile, state.isChangePending, state.isPendingVolatile, state.needsReboot,
                       state.needsDriverRestart, state.supportsVolatileNames, state.status});
        return values;
    }
    // Returns what Java must receive if the native reads only one kind of names. Java then also receives these names in
    // place of all other kinds.
    static JavaList getExpectedInfo(const NamePair& names, const NameState& state)
    {
        return getExpectedInfo(NamesOfAllKinds{names, names, names, names}, state);
    }

    // Reads the names of a port with the native, and returns what Java receives. `which` is ALL_NAMES or a value of
    // RM_WwnReadKind.
    static Java readNames(const sim::Port& port, int which)
    {
        const Java info = createObject("WWNMgmtInfo");
        EXPECT_EQ(callNative("JniReadWWN", {LOCAL_HOST, wwpnOf(port), info, which, ON_NEW_THREAD}), RM_STATUS_OK);
        return info.lastArguments("setWWNMgmtReadInfo");
    }
    // Changes the names of a port as soon as an earlier change has finished. `kind` is a value of RM_WwnChangeKind.
    // Returns the result of the native, and an RM_WWN_STATUS.
    static JavaList changeNames(const sim::Port& port, const NamePair& to, uint32_t kind)
    {
        const Java info = createObject("WWNMgmtInfo");
        Java result;
        while ((result = callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(port), to.first, to.second, info, kind,
                                                     ON_KNOWN_THREAD})) == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return {result, info["status"]};
    }
};
