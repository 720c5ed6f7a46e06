// Creates user accounts with a password on the simulated host, with the usual tools of an administrator.
#pragma once

#include <gtest/gtest.h>
#include <pwd.h>

#include <cstdlib>
#include <string>

inline void runShell(const std::string& command)
{
    ASSERT_EQ(system(command.c_str()), 0) << command;
}

inline void addAccount(const std::string& name, const std::string& options, const std::string& password)
{
    if (getpwnam(name.c_str()))
        return;
    runShell("useradd -M " + options + " " + name);
    runShell("echo " + name + ":" + password + " | chpasswd");
}
