// Measures how long it takes to read the properties of a controller: with MAL_GetBCProperties(), and with direct calls
// for the same properties. The difference is the time that the functions of MalRows.h need.
#include "rmapi/cna/mal/MalController.h"

#include <benchmark/benchmark.h>

#include "simulation/testing/TestService.h"

static void readControllerProperties(benchmark::State& state)
{
    TestService service;
    service.setRequestRecording(false);
    const int32_t controller = service.tag(converged::OLDER_ADAPTER);
    MAL_ControllerProperties properties;
    for (auto _ : state)
        benchmark::DoNotOptimize(MAL_GetBCProperties(controller, &properties));
}
BENCHMARK(readControllerProperties);

// Reads the same properties as readControllerProperties(), but without MalRows.h.
static void readControllerPropertiesWithDirectCalls(benchmark::State& state)
{
    TestService service;
    service.setRequestRecording(false);
    const service::Node& controller = service.at(converged::OLDER_ADAPTER);
    std::vector<const service::Node*> nodes = {&controller};
    for (const char* child : {"OEM", "FATData", "NICCIM", "NCSI"})
        nodes.push_back(&controller.at(child));
    char value[MAL_TEXT_SIZE];
    for (auto _ : state) {
        for (const service::Node* node : nodes) {
            int32_t owner = controller.tag(), property = 0;
            if (node != &controller)
                MAL_get_node_tag(controller.tag(), node->name().c_str(), &owner, MAL_CHILD);
            for (const auto& [name, text] : node->properties()) {
                MAL_get_node_tag(owner, name.c_str(), &property, MAL_PROPERTY);
                benchmark::DoNotOptimize(MAL_get_property_val(owner, property, value, sizeof value));
            }
        }
    }
}
BENCHMARK(readControllerPropertiesWithDirectCalls);
