// For tests in which several hosts take part.
#pragma once

#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace sim {

// A host beside the one that the test runs on. Both reach each other when their --net names the same network:
//
//     // run: simhost --net lab=10.1.0.1
//     sim::AdditionalHost other({"--net", "lab=10.1.0.2", "--scenario", "none", "--", program, "argument"});
//
// It has files of its own; the two share the project's folder and standard input and output.
class AdditionalHost {
public:
    explicit AdditionalHost(const std::vector<std::string>& arguments)
    {
        if (const auto net = std::find(arguments.begin(), arguments.end(), "--net"); net != arguments.end())
            m_network = net[1];
        const std::filesystem::path tests = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::string simhost = tests.parent_path() / "bin/simhost";
        std::vector<char*> all{simhost.data()};
        for (const std::string& argument : arguments)
            all.push_back(const_cast<char*>(argument.c_str()));
        all.push_back(nullptr);
        if (posix_spawn(&m_process, simhost.c_str(), nullptr, nullptr, all.data(), environ))
            m_process = -1;
    }
    AdditionalHost(const AdditionalHost&) = delete;
    AdditionalHost& operator=(const AdditionalHost&) = delete;
    ~AdditionalHost() { stop(); }

    // Asks the command to end, as a terminal or a service manager would, and waits for it.
    int stop()
    {
        if (m_process > 0)
            kill(m_process, SIGTERM);
        return wait();
    }

    // Waits for the command. Returns its exit status, 128 and the signal's number when one ended it, -1 when there is
    // none to wait for.
    int wait()
    {
        int status = 0;
        if (m_process <= 0 || waitpid(m_process, &status, 0) != m_process)
            return -1;
        m_process = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }

    // Its cable to the network, at whose far end it is named by the host's address. Nobody is told that it is gone.
    void unplug() const { setCable("down"); }
    void plugIn() const { setCable("up"); }

private:
    void setCable(const std::string& state) const
    {
        const size_t address = m_network.find('=') + 1;
        const std::string command = "nsenter --net=/run/simhost/networks/" + m_network.substr(0, address - 1) +
                                    " ip link set dev " + m_network.substr(address, m_network.find(',') - address) +
                                    ' ' + state;
        if (system(command.c_str()) != 0)
            fprintf(stderr, "AdditionalHost: %s has failed\n", command.c_str());
    }

    std::string m_network;
    pid_t m_process = -1;
};

}  // namespace sim
