// What the game's executable image holds, and where. The program that writes the image and the
// game's code share this; a translation has the same addresses as plain numbers.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

#include "player_data.h"

namespace sample {

using orvane::be_f32;
using orvane::be_u32;

// ReadOnlyData is placed here as the section .rdata. The title database follows at 0x82008000, so
// the structure has at most 0x7000 bytes to grow into.
inline constexpr uint32_t kReadOnlyData = 0x82001000;
// The match data begins at 0x82040000, which leaves 0x30000 bytes for Data.
inline constexpr uint32_t kData = 0x82010000;
// The same address as Start, the image's entry point. The code section is declared with 0x10000
// bytes, so a function added to the table must lie below 0x82190000.
inline constexpr uint32_t kCode = 0x82180000;

// Functions of the game, in the order of their addresses: all of units 0 to 5, and of the others
// those that are called by address or from elsewhere.
#define SAMPLE_FUNCTIONS(FUNCTION)     \
  FUNCTION(0x82180000, Start)          \
  FUNCTION(0x82180100, ShowMemory)     \
  FUNCTION(0x82180200, ShowThreads)    \
  FUNCTION(0x82180300, RunWorker)      \
  FUNCTION(0x82180400, ShowFiles)      \
  FUNCTION(0x82180500, ShowExports)    \
  FUNCTION(0x82180600, Add)            \
  FUNCTION(0x82180700, ShowPicture)    \
  FUNCTION(0x82180800, DrawRows)       \
  FUNCTION(0x82180A00, DrawPixel)      \
  FUNCTION(0x82180C00, FollowRays)     \
  FUNCTION(0x82181000, MeetSpheres)    \
  FUNCTION(0x82181200, LookAtFloor)    \
  FUNCTION(0x82181400, LookAtSky)      \
  FUNCTION(0x82181600, ShowGpu)        \
  FUNCTION(0x82181B00, OnGpuInterrupt) \
  FUNCTION(0x82181C00, DrawFrame)      \
  FUNCTION(0x82181F00, Stay)           \
  FUNCTION(0x82183000, ShowInput)      \
  FUNCTION(0x82184000, ShowSound)      \
  FUNCTION(0x82184200, PlayFrame)      \
  FUNCTION(0x82185000, ShowPlayer)     \
  FUNCTION(0x82185100, RunTask)        \
  FUNCTION(0x82185400, ShowSave)       \
  FUNCTION(0x82187000, ShowNetwork)    \
  FUNCTION(0x82188000, ShowOptions)

// Functions of the console that the game calls through import thunks after its own functions:
// library, ordinal, address of the thunk, name.
#define SAMPLE_IMPORTS(IMPORT)                                              \
  IMPORT(xboxkrnl.exe, 0x0F6, 0x82182000, NtSetEvent)                       \
  IMPORT(xboxkrnl.exe, 0x0FE, 0x82182010, NtWaitForMultipleObjectsEx)       \
  IMPORT(xboxkrnl.exe, 0x197, 0x82182020, XexGetProcedureAddress)           \
  IMPORT(xam.xex, 0x3F1, 0x82182030, RtlDebugPrint)                         \
  IMPORT(xboxkrnl.exe, 0x14A, 0x82182040, RtlUpperChar)                     \
  IMPORT(xboxkrnl.exe, 0x1B6, 0x82182100, VdEnableRingBufferRPtrWriteBack)  \
  IMPORT(xboxkrnl.exe, 0x1C3, 0x82182110, VdInitializeRingBuffer)           \
  IMPORT(xboxkrnl.exe, 0x1CA, 0x82182120, VdQueryVideoMode)                 \
  IMPORT(xboxkrnl.exe, 0x1D5, 0x82182130, VdSetGraphicsInterruptCallback)   \
  IMPORT(xboxkrnl.exe, 0x25B, 0x82182140, VdSwap)                           \
  IMPORT(xam.xex, 0x191, 0x82182200, XamInputGetState)                      \
  IMPORT(xam.xex, 0x192, 0x82182210, XamInputSetState)                      \
  IMPORT(xam.xex, 0x198, 0x82182220, XamInputGetKeystrokeEx)                \
  IMPORT(xboxkrnl.exe, 0x1F3, 0x82182300, XAudioRegisterRenderDriverClient) \
  IMPORT(xboxkrnl.exe, 0x1F5, 0x82182310, XAudioSubmitRenderDriverFrame)    \
  IMPORT(xboxkrnl.exe, 0x224, 0x82182320, XMACreateContext)                 \
  IMPORT(xam.xex, 0x1AF, 0x82182400, XamTaskSchedule)                       \
  IMPORT(xam.xex, 0x1F7, 0x82182410, XMsgStartIORequest)                    \
  IMPORT(xam.xex, 0x1FB, 0x82182420, XamGetOverlappedResult)                \
  IMPORT(xam.xex, 0x20E, 0x82182430, XamUserGetName)                        \
  IMPORT(xam.xex, 0x219, 0x82182440, XamUserReadProfileSettings)            \
  IMPORT(xam.xex, 0x21A, 0x82182450, XamUserWriteProfileSettings)           \
  IMPORT(xam.xex, 0x250, 0x82182460, XamEnumerate)                          \
  IMPORT(xam.xex, 0x258, 0x82182470, XamContentCreate)                      \
  IMPORT(xam.xex, 0x259, 0x82182480, XamContentCreateEx)                    \
  IMPORT(xam.xex, 0x25A, 0x82182490, XamContentClose)                       \
  IMPORT(xam.xex, 0x25C, 0x821824A0, XamContentCreateEnumerator)            \
  IMPORT(xam.xex, 0x260, 0x821824B0, XamContentSetThumbnail)                \
  IMPORT(xam.xex, 0x261, 0x821824C0, XamContentGetThumbnail)                \
  IMPORT(xam.xex, 0x28A, 0x821824D0, XamNotifyCreateListener)               \
  IMPORT(xam.xex, 0x28B, 0x821824E0, XNotifyGetNext)                        \
  IMPORT(xam.xex, 0x2EE, 0x821824F0, XamUserCreateAchievementEnumerator)    \
  IMPORT(xam.xex, 0x003, 0x82182600, NetDll_socket)                         \
  IMPORT(xam.xex, 0x004, 0x82182610, NetDll_closesocket)                    \
  IMPORT(xam.xex, 0x007, 0x82182620, NetDll_setsockopt)                     \
  IMPORT(xam.xex, 0x00B, 0x82182630, NetDll_bind)                           \
  IMPORT(xam.xex, 0x00C, 0x82182640, NetDll_connect)                        \
  IMPORT(xam.xex, 0x00D, 0x82182650, NetDll_listen)                         \
  IMPORT(xam.xex, 0x00E, 0x82182660, NetDll_accept)                         \
  IMPORT(xam.xex, 0x012, 0x82182670, NetDll_recv)                           \
  IMPORT(xam.xex, 0x014, 0x82182680, NetDll_recvfrom)                       \
  IMPORT(xam.xex, 0x016, 0x82182690, NetDll_send)                           \
  IMPORT(xam.xex, 0x018, 0x821826A0, NetDll_sendto)                         \
  IMPORT(xam.xex, 0x035, 0x821826B0, NetDll_XNetRandom)                     \
  IMPORT(xam.xex, 0x039, 0x821826C0, NetDll_XNetXnAddrToInAddr)             \
  IMPORT(xam.xex, 0x045, 0x821826D0, NetDll_XNetQosListen)                  \
  IMPORT(xam.xex, 0x046, 0x821826E0, NetDll_XNetQosLookup)                  \
  IMPORT(xam.xex, 0x048, 0x821826F0, NetDll_XNetQosRelease)                 \
  IMPORT(xam.xex, 0x1F4, 0x82182700, XMsgInProcessCall)                     \
  IMPORT(xam.xex, 0x20A, 0x82182710, XamUserGetXUID)

// The image's export table pairs this number with kAddAddress, so a lookup by ordinal must use the
// same constant.
inline constexpr uint16_t kAddOrdinal = 1;  // under which the game itself exports Add

// Pastes a constant's name together from the table: FUNCTION(0x82180600, Add) becomes kAddAddress
// = 0x82180600. The semicolon belongs here, as the table has none.
#define SAMPLE_ADDRESS(address, name) inline constexpr uint32_t k##name##Address = address;
// Must be expanded before ReadOnlyData, whose list of stops is made of these constants.
SAMPLE_FUNCTIONS(SAMPLE_ADDRESS)
#undef SAMPLE_ADDRESS

struct alignas(16) ReadOnlyData {
  // What Start visits, one after the other, up to a 0.
  be_u32 stops[16] = {kShowMemoryAddress,  kShowThreadsAddress, kShowFilesAddress,
                      kShowOptionsAddress, kShowExportsAddress, kShowPictureAddress,
                      kShowGpuAddress,     kShowInputAddress,   kShowPlayerAddress,
                      kShowSaveAddress,    kShowSoundAddress,   kShowNetworkAddress,
                      kStayAddress};

  // Set by the loader: where the console keeps the handle of the game's own module.
  be_u32 executable_module_handle;

  // A text must leave room for its closing zero; what remains of the array is zero as well. The
  // sizes are part of the layout: this text lies at 0x82001044, after 16 stops and the handle, and
  // resizing it would move the members behind it, whose addresses a translation holds as plain
  // numbers.
  char welcome[80] = "Hello! This is the sample game: a tour of the console in {} stops.";
  char farewell[80] = "That was all. Everything worked.";
  char failure[80] = "Stop {} did not work.";

  // Takes three addresses, each filled up to eight hexadecimal digits: 0x1000 would read 00001000.
  char memory[112] = "Memory: what was written at {:08X} can also be read at {:08X} and {:08X}.";

  // Expects the count first and the milliseconds second.
  char threads[112] = "Threads: a second one counted to {} and set an event; a timer took {} ms.";

  // The name must match the scene.bin that the program which makes the game writes into its
  // folder. The doubled backslash is a single character in memory.
  char scene_path[32] = "game:\\scene.bin";
  // The arguments are a string, the size in bytes and the number of spheres, in that order.
  char files[80] = "Files: {:s} holds {} bytes, a scene with {} spheres.";

  // Must agree with the folder data/cpk/EU in which the archive is written. The place after it is
  // only known once the archive is built, so it is filled in while the image is described.
  char archive_path[32] = "game:\\data\\cpk\\EU\\data.cpk";
  be_u32 options_place;  // in the archive
  char options[96] = "Options: the archive reads '{:s}' and '{:s}'; the title has changed {} of 2.";

  char stub[80] = "Exports: the system leaves the next one out and says so.";
  char own_export[80] = "Exports: the game brings RtlUpperChar itself, which makes '{:c}' of 'x'.";
  // The sum is spelled out in the text, so the call has to pass 40 and 2, and 42 is the result to
  // expect.
  char lookup[80] = "Exports: found by its number and called, Add gives 40 + 2 = {}.";

  // Each value is shown as at least four hexadecimal digits, which suits 16 bits: 0x10 reads 0010.
  char pad[96] = "Input: player 1 holds the buttons {:04X}, the stick at {:04X}; keystroke {:04X}.";

  // Embedded whole, so a change to the size of PlayerData also moves the members from tune_path
  // onwards.
  PlayerData player;

  // Names the tune.xma that is written beside the executable.
  char tune_path[32] = "game:\\tune.xma";
  char sound[80] = "Sound: a tune of {} packets is playing.";
  char no_sound[80] = "Sound: there is no sound device; the tour goes on without.";
  // Brings signed 16-bit samples to about -1..1: 32767 becomes 1, and -32768 falls a hair below
  // -1.
  be_f32 sample_scale = 1.0f / 32767;

  // The program that makes the game writes no file of this name into the folder.
  char stay_path[32] = "game:\\stay";
  char staying[80] = "Staying: the left stick turns the die; A and START end the game.";
  char staying_buttons[80] = "Staying: player 1 holds the buttons {:04X}.";

  char drawing[80] = "Picture: {} threads have drawn {} x {} pixels.";
  // Read together with quarter_rows, entry by entry, these are the centres of a pixel's four
  // quarters: entry 2 is (0.25, 0.75). The alignment lets four floats be loaded as one vector; the
  // three arrays after it take 16 bytes each and so stay aligned too.
  alignas(16) be_f32 quarter_columns[4] = {0.25f, 0.75f, 0.25f, 0.75f};
  be_f32 quarter_rows[4] = {0.25f, 0.25f, 0.75f, 0.75f};
  // The same number four times, so that one vector operation can treat four values at once; 255 is
  // the most that a colour channel of eight bits holds.
  be_f32 brightest[4] = {255, 255, 255, 255};
  be_f32 very_far[4] = {1e6f, 1e6f, 1e6f, 1e6f};

  // Names the file that holds the result of WriteGpuCommands.
  char gpu_path[32] = "game:\\gpu.bin";
  char video_mode[80] = "GPU: the display has {} x {} pixels and {} blanks a second.";
  char gpu_frames[80] = "GPU: {} frames took {} vertical blanks, or {} ms.";
  // The order is draws that succeeded, draws in all, then samples.
  char gpu_results[96] = "GPU: {} of {} draws exported their angles; a query counted {} samples.";
};

// The writable counterpart of ReadOnlyData. The image carries it with its variables zeroed. Since
// the stops share that one area, a value that a later stop needs must go into the members behind
// it, which begin at 0x82011000, 4096 bytes in.
struct Data {
  // For the stop that is being visited
  alignas(16) uint8_t variables[4096];

  // Where these lie, once they are there
  be_u32 scene;
  // At 0x82011004; a new member belongs at the end, so that this address and its neighbours hold.
  be_u32 picture;
  be_u32 gpu;  // the block with the commands
};

}  // namespace sample
