// For tests with the real discovery daemon, which their client library starts. It looks only on request.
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
        std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0\nOOB_DISC_INTERVAL:0\n"
                                          << "DISCO_LOG_MODE:0x200\nDISCO_LOG_PATH:" << CYCLE_LOG_FILE << "\n";
    }
    DaemonOnRequest(const DaemonOnRequest&) = delete;
    DaemonOnRequest& operator=(const DaemonOnRequest&) = delete;
    ~DaemonOnRequest() { stop(); }

    static void stop()
    {
        pid_t daemon = 0;
        std::ifstream("/run/varezuderozuv.pid") >> daemon;
        for (int signal = SIGTERM; daemon > 0 && kill(daemon, signal) == 0; signal = 0)
            std::this_thread::sleep_for(PAUSE);
        unlink(CYCLE_LOG_FILE);
    }

    // Waits for the end of the cycle that was requested last. No client can tell: the end that it hears of after its
    // request may be that of the cycle before. And a change in the middle of a cycle is told in pieces, as when a host
    // goes off between two questions: the first port loses its targets, and the others are missed.
    static void waitForLastCycle()
    {
        const size_t request = readLog().rfind("Starting in-band cycle");
        const auto isOver = [&](const std::string& lines) {
            return lines.find("** DISCOVERY CYCLE DONE", lines.find("Doing full", request)) != std::string::npos;
        };
        while (request != std::string::npos && !isOver(readLog()))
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
