// What the game asks of the console that the console's libraries do not offer here, where those
// exports only write to the log. Translated code calls these as it calls imports.
#pragma once

#include <orvane/ppc/context.h>

extern "C" {

// Writes a line to the log. (format, numbers...), with the format's places as the host has them;
// {:s} shows the text that the number is the address of.
PPCFunc __imp__SamplePrint;
PPCFunc __imp__SamplePrintError;  // (format, number); ./run shows errors on the terminal

// (size), gives the address of physical memory, filled with zeros.
PPCFunc __imp__SampleAllocate;
PPCFunc __imp__SampleFree;  // (address)

// These give handles, for SampleClose.
PPCFunc __imp__SampleCreateThread;  // (start address, its argument)
PPCFunc __imp__SampleCreateEvent;   // (), which lets one waiter through
PPCFunc __imp__SampleStartTimer;    // (milliseconds)
PPCFunc __imp__SampleClose;         // (handle)

// (path, buffer, size), gives how much was read.
PPCFunc __imp__SampleReadFile;
PPCFunc __imp__SampleReadFileAt;  // (path, buffer, size, offset)
PPCFunc __imp__SampleHasFile;     // (path), gives 1 or 0
PPCFunc __imp__SampleWriteFile;   // (path, bytes, size), gives how much was written

// (), writes the frame that is shown to a file beside the program. Gives 1 or 0.
PPCFunc __imp__SampleSavePicture;
}
