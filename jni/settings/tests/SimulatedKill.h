// Simulates that the process is killed during a change of the host. Killing it really would take too long, because each
// test process has to start a Java VM.
#pragma once

// A step is an attempt to replace a file, to remove a file or to start a program. While an object of this class exists,
// only the first `stepsBefore` steps of this process succeed. All further steps fail with EIO, so the host looks as if
// the process had been killed.
class SimulatedKill {
public:
    explicit SimulatedKill(int stepsBefore);
    ~SimulatedKill();
    SimulatedKill(const SimulatedKill&) = delete;
    SimulatedKill& operator=(const SimulatedKill&) = delete;

    static bool hasHappened();  // whether a step has failed
};
