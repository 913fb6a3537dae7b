/*
 * Stores a symbolic link as the base object's state followed by two strings, the path and then the
 * target, and rebuilds it by reading them back in that same order.
 */
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xsymbolic_link.h>

namespace orvane::system {

void XSymbolicLink::Initialize(std::string_view path, std::string_view target) {
  path_ = path;
  target_ = target;
}

bool XSymbolicLink::Save(stream::ByteStream* stream) {
  if (!SaveObjectState(stream)) return false;
  stream->Write(std::string_view(path_));
  stream->Write(std::string_view(target_));
  return stream->ok();
}

object_ref<XSymbolicLink> XSymbolicLink::Restore(KernelState* kernel_state,
                                                 stream::ByteStream* stream) {
  auto link = RestoreBase<XSymbolicLink>(kernel_state, stream);
  if (!link) return {};
  // Read in a statement of its own, since two reads within one argument list could run in either
  // order and swap path and target.
  const auto path = stream->Read<std::string>();
  link->Initialize(path, stream->Read<std::string>());
  return link;
}

}  // namespace orvane::system
