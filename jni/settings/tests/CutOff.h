// Simulates that the process is killed during a change of the host. Killing it really would take too long, because each
// test process has to start a Java VM.
#pragma once

// While an object of this class exists, this process can replace files, remove files and start programs `steps` times
// in all. Further attempts fail with EIO, so the host looks as if the process had been killed after the last step.
class CutOff {
public:
    explicit CutOff(int steps);
    ~CutOff();
    CutOff(const CutOff&) = delete;
    CutOff& operator=(const CutOff&) = delete;

    static bool isReached();  // whether an attempt has failed
};
