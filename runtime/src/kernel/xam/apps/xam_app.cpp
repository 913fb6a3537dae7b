/*
 * Answers the few messages of this app by copying the game's parameter block out of guest memory,
 * acting on the copy and writing results to the addresses it names. DispatchMessageSync bundles
 * the arguments into a Message and picks the handler by id; an id it does not know is logged and
 * answered with kFailure. Only the enumeration message does real work, moving an enumerator
 * forward through the kernel's object table.
 */
#include "xam_app.h"

#include <orvane/platform/lossy_text.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>

#include "message.h"

namespace orvane::kernel::xam::apps {
namespace {

enum MessageId : uint32_t {
  kEnumerateContentAggregate = 0x0002000E,
  kUnknown20021 = 0x00020021,
  kUnknown21012 = 0x00021012,
  kUnknown22005 = 0x00022005,
};

X_RESULT EnumerateContentAggregate(system::KernelState& kernel, const Message& message) {
  struct Block {
    be_u32 user_index, unknown_04, enumeration, buffer, buffer_size, unknown_14, out_has_items,
        unknown_1c;
  };
  struct Enumeration {
    be_u32 unknown_00, handle;
  };
  const auto block = message.As<Block>();
  log::Debug(log::krnl_category(),
             "XamAppEnumerateContentAggregate({}, {:08X}, {:08X}, {:08X}, {}, {:08X}, {:08X}, "
             "{:08X})",
             block.user_index, block.unknown_04, block.enumeration, block.buffer, block.buffer_size,
             block.unknown_14, block.out_has_items, block.unknown_1c);
  const auto enumerator = kernel.object_table()->LookupObject<system::XEnumerator>(
      message.guest.Read<Enumeration>(block.enumeration).handle);
  // Room for one item is the least WriteItems needs. Holds also refuses a size of zero, so an
  // enumerator with empty items is rejected too.
  if (!enumerator || !message.guest.Holds(block.buffer, enumerator->item_size())) {
    return kInvalidArgument;
  }
  // Must come before WriteItems, or it would wipe the item just written.
  message.guest.Zero(block.buffer, block.buffer_size);
  uint32_t count = 0;
  const X_RESULT result =
      enumerator->WriteItems(block.buffer, kernel.memory()->TranslateVirtual(block.buffer), &count);
  // An enumerator at its end and one that fails look the same to the game, and out_has_items is
  // left untouched in both cases.
  if (result != X_ERROR_SUCCESS || count == 0) return HResultOf(X_ERROR_NO_MORE_FILES);
  message.guest.WriteWord(block.out_has_items, 1);
  return X_ERROR_SUCCESS;
}

X_RESULT AnswerUnknown20021(const Message& message) {
  struct Block {
    char text[64];
    be_u32 unknown_40, out_word, unknown_48;
  };
  const auto block = message.As<Block>();
  message.guest.WriteWord(block.out_word, 0);
  log::Debug(log::krnl_category(), "XamApp(0x00020021)('{}', {:08X}, {:08X}, {:08X})",
             string::ToValidUtf8({block.text, std::ranges::find(block.text, '\0')}),
             block.unknown_40, block.out_word, block.unknown_48);
  return X_ERROR_SUCCESS;
}

}  // namespace

X_RESULT XamApp::DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) {
  const Message message{GuestView(memory_), message_id, buffer, length};
  switch (message_id) {
    case kEnumerateContentAggregate:
      return EnumerateContentAggregate(*kernel_state_, message);
    case kUnknown20021:
      return AnswerUnknown20021(message);
    case kUnknown21012:
      log::Debug(log::krnl_category(), "XamApp(0x00021012)");
      return X_ERROR_SUCCESS;
    case kUnknown22005:
      log::Debug(log::krnl_category(), "XamApp(0x00022005)({:08X}, {:08X})", message.Word(0),
                 message.Word(1));
      return X_ERROR_SUCCESS;
    default:
      return AnswerUnimplemented("XAM", kId, message);
  }
}

}  // namespace orvane::kernel::xam::apps
