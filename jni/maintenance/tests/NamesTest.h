// Fixture for tests that read and change the world-wide names of ports.
#pragma once

#include <thread>

#include "RmNames.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
constexpr HBA_NAME OTHER_WWPN = {{0x50, 9, 8, 7, 6, 5, 4, 3}}, OTHER_WWNN = {{0x51, 9, 8, 7, 6, 5, 4, 3}};
constexpr int ALL_NAMES = 99;  // reads the names of all kinds

class NamesTest : public LoadedJavaTest {
protected:
    using NamePair = std::pair<HBA_NAME, HBA_NAME>;  // WWPN and WWNN

    // These natives return this code if Java throws an exception, or if an object is null.
    static constexpr int BRIDGE_EXCEPTION = 1002, BRIDGE_NO_OBJECT = 1003;

    static NamePair getRunningNames(const sim::Port& port) { return {wwpnOf(port), loadLe<HBA_NAME>(port->wwnn)}; }
    // Returns the arguments that Java must receive. The names are the current, pending, non-volatile, current and
    // factory names. Six flags follow: whether the current names are volatile, whether a change is pending, whether the
    // pending names are volatile, whether the change needs a restart of the host or of the driver, and whether the port
    // supports volatile names. The last argument is the status, a value of RM_WWN_STATUS.
    static JavaList expectedInfo(std::initializer_list<NamePair> names, const JavaList& flagsAndStatus)
    {
        JavaList all;
        for (const auto& [wwpn, wwnn] : names)
            all.insert(all.end(), {wwpn, wwnn});
        all.insert(all.end(), flagsAndStatus.begin(), flagsAndStatus.end());
        return all;
    }

    static Java read(const sim::Port& port, int which)
    {
        const Java info = createObject("WWNMgmtInfo");
        EXPECT_EQ(callNative("JniReadWWN", {LOCAL_HOST, wwpnOf(port), info, which, true}), RM_STATUS_OK);
        return info.lastArguments("setWWNMgmtReadInfo");
    }
    // Changes the names of a port. Repeats this while the management library is still processing an earlier change.
    // Returns the result of the native, and the status that Java has received, a value of RM_WWN_STATUS.
    static JavaList changeNames(const sim::Port& port, const NamePair& to, uint32_t kind)
    {
        const Java info = createObject("WWNMgmtInfo");
        Java result;
        while ((result = callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(port), to.first, to.second, info, kind,
                                                     false})) == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return {result, info["status"]};
    }
};
