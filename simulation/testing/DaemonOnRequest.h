// Configures the real discovery daemon for tests. The client library starts the daemon as usual, but the daemon starts
// a discovery cycle only when the test requests one.
#pragma once

#include <signal.h>

#include <fstream>
#include <thread>

#include "common/Files.h"
#include "common/Settings.h"

namespace sim {

class DaemonOnRequest {
public:
    DaemonOnRequest()
    {
        // The log mode 0x200 logs only the requests, the start and the end of discovery cycles.
        std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0\nOOB_DISC_INTERVAL:0\n"
                                          << "DISCO_LOG_MODE:0x200\nDISCO_LOG_PATH:" << CYCLE_LOG_FILE << "\n";
    }
    DaemonOnRequest(const DaemonOnRequest&) = delete;
    DaemonOnRequest& operator=(const DaemonOnRequest&) = delete;
    ~DaemonOnRequest() { stop(); }

    // Stops the daemon if it is running, and waits until its process has ended.
    static void stop()
    {
        constexpr int ONLY_CHECK = 0;  // kill() sends no signal, but checks whether the process exists
        pid_t daemonPid = 0;
        std::ifstream("/run/varezuderozuv.pid") >> daemonPid;
        if (daemonPid > 0 && kill(daemonPid, SIGTERM) == 0) {
            do
                std::this_thread::sleep_for(PAUSE);
            while (kill(daemonPid, ONLY_CHECK) == 0);
        }
        unlink(CYCLE_LOG_FILE);
    }

    // Waits until the discovery cycle that was requested last has finished. The next notification of the client library
    // may belong to the cycle before. If a test changes adapters during a cycle, the daemon finds only a part of the
    // change.
    static void waitForLastCycle()
    {
        constexpr size_t NOT_FOUND = std::string::npos;
        const size_t lastRequest = readLog().rfind("Starting in-band cycle");
        if (lastRequest == NOT_FOUND)
            return;
        const auto hasFinished = [&] {
            const std::string lines = readLog();
            const size_t start = lines.find("Doing full", lastRequest);
            return start != NOT_FOUND && lines.find("** DISCOVERY CYCLE DONE", start) != NOT_FOUND;
        };
        while (!hasFinished())
            std::this_thread::sleep_for(PAUSE);
    }

private:
    static constexpr char CYCLE_LOG_FILE[] = "/tmp/discovery-cycles.log";
    static constexpr std::chrono::milliseconds PAUSE{50};

    static std::string readLog()
    {
        std::string lines;
        readWholeFile(CYCLE_LOG_FILE, lines);
        return lines;
    }
};

}  // namespace sim
