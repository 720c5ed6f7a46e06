// This file is linked into programs that need a simulated host, such as most benchmarks. On any other host, these
// programs end before main() starts. Only listing the benchmarks works everywhere.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "simulation/simhost/Host.h"

[[gnu::constructor(101)]] static void exitUnlessOnSimulatedHost(int count, char** arguments)
{
    const std::string_view firstArgument = count > 1 ? arguments[1] : "";
    if (access(sim::STARTED_SCRIPTS_FILE, F_OK) == 0 || firstArgument == "--benchmark_list_tests" ||
        firstArgument == "--benchmark_list_tests=true")
        return;
    fprintf(stderr,
            "%s runs only on a simulated host. Start it with \"simhost [OPTION]... -- %s\". If it is a test or a "
            "benchmark, the first lines of its source file show the options.\n",
            arguments[0], arguments[0]);
    _exit(EXIT_FAILURE);
}
