// Persistent bindings of a port: which remote port has which target number on its SCSI bus. The driver library reads
// and adds those of the running driver, the HBA API the stored ones. When the driver is loaded it takes the stored ones
// and numbers the targets by them.
#pragma once

#include <span>

#include "simulation/adapters/Targets.h"

namespace sim {

inline constexpr size_t MAX_BINDINGS = 256;

enum class BindBy : uint32_t { Wwnn = 1, Wwpn = 2, FcId = 3, Other = 4 };

struct Binding {
    BindBy by;  // tells which of the last three names the remote port
    uint32_t scsiId;
    uint32_t fcId;
    uint8_t wwnn[8];
    uint8_t wwpn[8];
};

enum class BindResult {
    Done,
    MappedElsewhere,  // the remote port has another target number
    NumberTaken,      // another remote port has the number
    ListFull,
};

// A binding for the driver's next start may give a remote port another number than it has now.
enum class BindingSet { Running, Stored };

// The port must be locked while they are used.
std::span<const Binding> bindings(const Port& port, BindingSet from = BindingSet::Running);
BindResult addBinding(Port& port, const Binding& binding, BindingSet from = BindingSet::Running);
// Only stored ones can be removed.
bool removeBinding(Port& port, const Binding& binding);
void removeAllBindings(Port& port);

// The running binding that names the target; null when there is none.
const Binding* findBinding(const Port& port, const Target& target);

}  // namespace sim
