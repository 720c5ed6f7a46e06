// Simulates that the process is killed during a change of the host. Killing it really would take too long, because each
// test process has to start a Java VM.
#pragma once

// While an object of this class exists, this process can take only `stepsBeforeKill` steps. A step replaces a file,
// removes a file or starts a program. All further steps fail with EIO.
class SimulatedKill {
public:
    explicit SimulatedKill(int stepsBeforeKill);
    ~SimulatedKill();
    SimulatedKill(const SimulatedKill&) = delete;
    SimulatedKill& operator=(const SimulatedKill&) = delete;

    // Returns true if the process has tried to take more than `stepsBeforeKill` steps. Otherwise it was not
    // interrupted.
    static bool hasHappened();
};
