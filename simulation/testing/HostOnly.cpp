// Linked into programs that are for a simulated host alone, such as most benchmarks: anywhere else they end before they
// begin. Benchmarks can be listed.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "simulation/simhost/Host.h"

[[gnu::constructor(101)]] static void needHost(int count, char** arguments)
{
    const std::string_view first = count > 1 ? arguments[1] : "";
    if (access(sim::STARTED_SCRIPTS_FILE, F_OK) == 0 || first == "--benchmark_list_tests" ||
        first == "--benchmark_list_tests=true")
        return;
    fprintf(stderr, "%s runs only on a simulated host: start it with simhost, as its source tells\n", arguments[0]);
    _exit(EXIT_FAILURE);
}
