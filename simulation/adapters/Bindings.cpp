#include "simulation/adapters/Bindings.h"

#include <algorithm>
#include <mutex>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

struct BindingState {
    uint32_t count;
    Binding bindings[MAX_BINDINGS];
};

BindingState& getBindingList(const Port& port, BindingSet list)
{
    return port.record<BindingState>(list == BindingSet::Running ? "bindings" : "stored bindings");
}

void activateStoredBindings(Port& port, Change change)
{
    // The stored bindings take effect only when the driver is loaded.
    if (change != Change::Driver)
        return;
    {
        std::lock_guard lock(port);
        getBindingList(port, BindingSet::Running) = getBindingList(port, BindingSet::Stored);
    }
    assignTargetNumbers(port);
}
const OnChange onChange(activateStoredBindings);

bool isBindingForPort(const Binding& binding, uint32_t fcId, const uint8_t wwnn[8], const uint8_t wwpn[8])
{
    switch (binding.by) {
        case BindBy::Wwnn:
            return memcmp(binding.wwnn, wwnn, sizeof binding.wwnn) == 0;
        case BindBy::Wwpn:
            return memcmp(binding.wwpn, wwpn, sizeof binding.wwpn) == 0;
        default:
            return binding.fcId == fcId;
    }
}

bool areBindingsForSamePort(const Binding& a, const Binding& b)
{
    return a.by == b.by && isBindingForPort(a, b.fcId, b.wwnn, b.wwpn);
}

// Returns true if both bindings belong to a target that the port finds now. They can identify it in different ways, for
// example by its name and by its address.
bool areBindingsForSameTarget(Port& port, const Binding& a, const Binding& b)
{
    return std::ranges::any_of(targets(port), [&](const Target& target) {
        return isBindingForPort(a, target.fcId, target.wwnn, target.wwpn) &&
               isBindingForPort(b, target.fcId, target.wwnn, target.wwpn);
    });
}

}  // namespace

std::span<const Binding> bindings(const Port& port, BindingSet list)
{
    const BindingState& state = getBindingList(port, list);
    return {state.bindings, state.count};
}

BindResult addBinding(Port& port, const Binding& binding, BindingSet list)
{
    BindingState& state = getBindingList(port, list);
    for (const Binding& existing : bindings(port, list)) {
        if (areBindingsForSamePort(existing, binding))
            return existing.scsiId == binding.scsiId ? BindResult::Done : BindResult::MappedElsewhere;
        if (existing.scsiId == binding.scsiId)
            return BindResult::NumberTaken;
        if (areBindingsForSameTarget(port, existing, binding))
            return BindResult::MappedElsewhere;
    }
    // Only running bindings must match the current targets. A stored binding takes effect when the driver is loaded
    // again, so its target number can differ from the current number.
    const std::span<Target> currentTargets = list == BindingSet::Running ? targets(port) : std::span<Target>();
    for (const Target& target : currentTargets) {
        const bool isBoundPort = isBindingForPort(binding, target.fcId, target.wwnn, target.wwpn);
        const bool hasNumber = target.scsiId == static_cast<int32_t>(binding.scsiId);
        if (isBoundPort && !hasNumber && target.scsiId >= 0)
            return BindResult::MappedElsewhere;
        if (!isBoundPort && hasNumber)
            return BindResult::NumberTaken;
    }
    if (state.count == MAX_BINDINGS)
        return BindResult::ListFull;
    state.bindings[state.count++] = binding;
    // A target without a number gets the number of a running binding at once.
    for (Target& target : currentTargets) {
        const bool isBoundPort = isBindingForPort(binding, target.fcId, target.wwnn, target.wwpn);
        if (isBoundPort && target.scsiId < 0 && hasScsiLuns(luns(port, target)))
            target.scsiId = static_cast<int32_t>(binding.scsiId);
    }
    return BindResult::Done;
}

bool removeStoredBinding(Port& port, const Binding& binding)
{
    BindingState& state = getBindingList(port, BindingSet::Stored);
    Binding* const end = state.bindings + state.count;
    Binding* const newEnd = std::remove_if(
        state.bindings, end, [&](const Binding& existing) { return areBindingsForSamePort(existing, binding); });
    state.count = static_cast<uint32_t>(newEnd - state.bindings);
    return newEnd != end;
}

void removeAllStoredBindings(Port& port)
{
    getBindingList(port, BindingSet::Stored).count = 0;
}

const Binding* findBinding(const Port& port, const Target& target)
{
    for (const Binding& binding : bindings(port)) {
        if (isBindingForPort(binding, target.fcId, target.wwnn, target.wwpn))
            return &binding;
    }
    return nullptr;
}

}  // namespace sim
