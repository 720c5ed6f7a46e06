// Starts more simulated hosts, for tests that need several hosts.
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

// A second simulated host, on which a command runs. It can reach the host of the test if the --net options of both
// hosts name the same network:
//
//     // CTest runs this file on a simulated host: --net lab=10.1.0.1
//     sim::AdditionalHost other({"--net", "lab=10.1.0.2", "--scenario", "none", "--", program, "argument"});
//
// The hosts share only the project's folder, standard input and standard output.
class AdditionalHost {
public:
    explicit AdditionalHost(const std::vector<std::string>& arguments)
    {
        if (const auto net = std::find(arguments.begin(), arguments.end(), "--net"); net != arguments.end())
            m_network = net[1];
        const std::filesystem::path tests = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::string simhost = tests.parent_path() / "bin/simhost";
        std::vector<char*> commandLine{simhost.data()};
        for (const std::string& argument : arguments)
            commandLine.push_back(const_cast<char*>(argument.c_str()));
        commandLine.push_back(nullptr);
        if (posix_spawn(&m_process, simhost.c_str(), nullptr, nullptr, commandLine.data(), environ))
            m_process = -1;
    }
    AdditionalHost(const AdditionalHost&) = delete;
    AdditionalHost& operator=(const AdditionalHost&) = delete;
    ~AdditionalHost() { stop(); }

    // Sends SIGTERM to the command, and waits until the command has ended. Returns the same values as wait().
    int stop()
    {
        if (m_process > 0)
            kill(m_process, SIGTERM);
        return wait();
    }

    // Waits until the command has ended. Returns its exit status, or 128 + the signal number if a signal ended the
    // command, or -1 if no command is running.
    int wait()
    {
        int status = 0;
        if (m_process <= 0 || waitpid(m_process, &status, 0) != m_process)
            return -1;
        m_process = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }

    // Unplugs the host's network cable, or plugs it in again. Other hosts do not get any notice of this: their
    // connections just stop working.
    void unplug() const { setCable("down"); }
    void plugIn() const { setCable("up"); }

private:
    void setCable(const std::string& state) const
    {
        // The value of the option --net has the form NAME=ADDRESS or NAME=ADDRESS,IPV6-ADDRESS.
        const size_t nameEnd = m_network.find('='), addressEnd = m_network.find(',');
        const std::string network = m_network.substr(0, nameEnd);
        const std::string address = m_network.substr(nameEnd + 1, addressEnd - nameEnd - 1);
        // The cable of a host connects it to the namespace of the network. The interface in this namespace has the
        // address of the host as its name.
        const std::string command =
            "nsenter --net=/run/simhost/networks/" + network + " ip link set dev " + address + " " + state;
        if (system(command.c_str()) != 0)
            fprintf(stderr, "AdditionalHost: %s has failed\n", command.c_str());
    }

    std::string m_network;
    pid_t m_process = -1;
};

}  // namespace sim
