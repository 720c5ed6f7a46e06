// Receives the messages that programs of the simulated host write to the system log while this object exists. At other
// times, the messages are lost.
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
        int level;  // for example LOG_ERR or LOG_INFO
        std::string text;
    };

    SystemLog()
    {
        closelog();  // disconnects this process from the socket of an earlier SystemLog
        EXPECT_EQ(bind(m_socket.get(), reinterpret_cast<const sockaddr*>(&ADDRESS), sizeof ADDRESS), 0);
    }
    ~SystemLog() { unlink(ADDRESS.sun_path); }

    // Returns the lines since the last call. The socket buffers about ten lines. After that, programs wait in syslog()
    // until the test calls this function.
    std::vector<Line> take() const
    {
        std::vector<Line> lines;
        char message[2048];
        for (ssize_t size; (size = recv(m_socket.get(), message, sizeof message, MSG_DONTWAIT)) > 0;) {
            const std::string line(message, size_t(size));  // for example "<11>Jan  1 12:00:00 program: text"
            lines.push_back({LOG_PRI(std::stoi(line.substr(1))), line.substr(line.find(": ") + 2)});
        }
        return lines;
    }

private:
    static constexpr sockaddr_un ADDRESS = {AF_UNIX, "/dev/log"};
    const Descriptor m_socket{socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
};

}  // namespace sim
