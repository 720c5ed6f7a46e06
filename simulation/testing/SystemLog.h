// The system log of a simulated host, from the making of this object on. Without one the lines go nowhere.
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <syslog.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "common/Files.h"

namespace sim {

class SystemLog {
public:
    struct Line {
        int level;  // LOG_ERR, LOG_INFO
        std::string text;
    };

    SystemLog()
    {
        closelog();  // this process may still be connected to the one before
        EXPECT_EQ(bind(m_socket.get(), reinterpret_cast<const sockaddr*>(&ADDRESS), sizeof ADDRESS), 0);
    }
    ~SystemLog() { unlink(ADDRESS.sun_path); }

    // What was written since the last call. A writer waits when some ten lines have not been taken.
    std::vector<Line> take() const
    {
        std::vector<Line> lines;
        char message[2048];
        for (ssize_t size; (size = recv(m_socket.get(), message, sizeof message, MSG_DONTWAIT)) > 0;) {
            const std::string line(message, size_t(size));  // "<11>Jan  1 12:00:00 program: text"
            lines.push_back({LOG_PRI(std::stoi(line.substr(1))), line.substr(line.find(": ") + 2)});
        }
        return lines;
    }

private:
    static constexpr sockaddr_un ADDRESS = {AF_UNIX, "/dev/log"};
    const Descriptor m_socket{socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
};

}  // namespace sim
