// Whether a process is still the one that made a thing. A forked child has a copy of it, but not the threads and the
// locks that belong to it:
//
//     const unsigned m_process = thisProcess();
//     ...
//     if (m_process != thisProcess())
//         return;
//
// It is no system call. Who may run in a child that was not made by fork(), as a signal handler, asks getpid().
#pragma once

unsigned thisProcess();  // never 0, and never that of a process from which this one descends
