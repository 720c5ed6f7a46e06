// A VM cannot be forked, and starting one for each step of a change takes too long: this ends only what the process
// does to its host.
#pragma once

// While one exists, this process replaces or removes a file, or runs a program, only so many times. What it tries after
// that fails, and leaves the host as if the process had been killed.
class CutOff {
public:
    explicit CutOff(int steps);
    ~CutOff();
    CutOff(const CutOff&) = delete;
    CutOff& operator=(const CutOff&) = delete;

    static bool isReached();  // something has failed
};
