// The fixture of tests that read and change the names of ports.
#pragma once

#include <thread>

#include "RmNames.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
constexpr HBA_NAME OTHER_WWPN = {{0x50, 9, 8, 7, 6, 5, 4, 3}}, OTHER_WWNN = {{0x51, 9, 8, 7, 6, 5, 4, 3}};
constexpr int ALL_NAMES = 99;

class NamesTest : public LoadedJavaTest {
protected:
    using Pair = std::pair<HBA_NAME, HBA_NAME>;

    static Pair getRunningNames(const sim::Port& port) { return {wwpnOf(port), loadLe<HBA_NAME>(port->wwnn)}; }
    static JavaList expectedInfo(std::initializer_list<Pair> pairs, const JavaList& flagsAndStatus)
    {
        JavaList all;
        for (const auto& [wwpn, wwnn] : pairs)
            all.insert(all.end(), {wwpn, wwnn});
        all.insert(all.end(), flagsAndStatus.begin(), flagsAndStatus.end());
        return all;
    }

    static Java read(const sim::Port& port, int which)
    {
        const Java info = createObject("WWNMgmtInfo");
        EXPECT_EQ(callNative("JniReadWWN", {LOCAL_HOST, wwpnOf(port), info, which, true}), 0);
        return info.lastArguments("setWWNMgmtReadInfo");
    }
    // The result, and the status that the front end was told.
    static JavaList changeNames(const sim::Port& port, const Pair& to, uint32_t kind)
    {
        const Java info = createObject("WWNMgmtInfo");
        Java result;
        while ((result = callNative("JniChangeWWN",
                                    {LOCAL_HOST, wwpnOf(port), to.first, to.second, info, kind, false})) == 97)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return {result, info["status"]};
    }
};
