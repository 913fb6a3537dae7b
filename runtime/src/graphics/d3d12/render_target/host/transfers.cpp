/*
 * Copies tile contents between render targets with draws of rectangles. Perform first saves host
 * depth and makes the source views visible, then handles the claims one by one. For each, Draw
 * lists the passes, sorts them so that those with equal state are neighbors, and hands every such
 * run to DrawBatch, which writes the vertices, binds the sources and draws. The lists invocations_
 * and rects_ are scratch memory shared by these steps: each ListRects call discards the rectangles
 * of the one before.
 */
#include "transfers.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <tuple>

namespace orvane::graphics::d3d12 {

namespace {

using RenderTarget = RenderTargetCache::RenderTarget;
using Transfer = RenderTargetCache::Transfer;

// Copied to the GPU as raw bytes, so its layout has to stay that of kPosition: two floats, 8
// bytes.
struct Vertex {
  float x, y;
};
using Quad = std::array<Vertex, 6>;

// In a viewport that holds the largest target. Its size is a power of two, so these are exact.
Quad MakeQuad(const D3D12_RECT& rect) {
  // Pixel 0 becomes -1, 4096 becomes -0.5 and 16384 becomes 1.
  const auto to_clip = [](LONG pixel) {
    return static_cast<float>(pixel) * (2.0f / kMaxHostTargetSize) - 1.0f;
  };
  const float x0 = to_clip(rect.left), x1 = to_clip(rect.right);
  // Clip space points up while pixel rows count down, so y is negated: row 0 lands at 1.
  const float y0 = -to_clip(rect.top), y1 = -to_clip(rect.bottom);
  return {{{x0, y0}, {x1, y0}, {x0, y1}, {x0, y1}, {x1, y0}, {x1, y1}}};
}

// The stencil pass is checked first because its mode depends on the source alone. Host depth
// matters only for a depth destination.
TransferMode GetMode(const Transfer& transfer, RenderTargetKey dest, bool is_stencil_pass) {
  using enum TransferMode;
  const bool from_depth = transfer.source->key().is_depth;
  if (is_stencil_pass) return from_depth ? kDepthToStencilBit : kColorToStencilBit;
  if (!dest.is_depth) return from_depth ? kDepthToColor : kColorToColor;
  if (!transfer.host_depth_source) return from_depth ? kDepthToDepth : kColorToDepth;
  return from_depth ? kDepthAndHostDepthToDepth : kColorAndHostDepthToDepth;
}

TransferShaderKey MakeKey(const Transfer& transfer, const RenderTarget& dest,
                          bool is_stencil_pass) {
  const RenderTargetKey source = transfer.source->key();
  const RenderTarget* const host_depth = transfer.host_depth_source;
  TransferShaderKey key{};
  key.dest_msaa_samples = dest.key().msaa;
  key.dest_resource_format = dest.key().resource_format;
  key.source_msaa_samples = source.msaa;
  key.source_resource_format = source.resource_format;
  // A target cannot be sampled while it is drawn to, so when the host depth is the destination's
  // own, it is read from the copy in the EDRAM buffer.
  key.host_depth_source_is_copy = host_depth == &dest;
  // The samples of a copy are those of the destination, which the key already has, so the field
  // stays zero there.
  if (host_depth && host_depth != &dest) {
    key.host_depth_source_msaa_samples = host_depth->key().msaa;
  }
  key.mode = GetMode(transfer, dest.key(), is_stencil_pass);
  return key;
}

// The last value is how many tiles the destination's base lies past the source's: bases 2046 and
// 2040 give 6.
TransferAddressConstant MakeAddress(RenderTargetKey dest, RenderTargetKey source) {
  return {dest.stride_tiles(), source.stride_tiles(), dest.base_tile - source.base_tile};
}

}  // namespace

Transfers::Transfers(RenderTargetContext& context, HostTargets& targets)
    : context_(context),
      targets_(targets),
      host_depth_store_(context),
      pipelines_(context),
      vertex_pool_(context.provider()) {}

void Transfers::CompletedSubmissionUpdated() {
  // Vertex memory is tagged with its submission, so it can be reused only once the GPU has
  // finished that one.
  vertex_pool_.Reclaim(context_.services.GetCompletedSubmission());
}

void Transfers::Perform(std::span<const Claim> claims, const TransferRectangle& cutout) {
  if (std::ranges::all_of(claims, [](const Claim& claim) { return claim.transfers.empty(); })) {
    return;
  }
  // This has to come before any draw, since the draws overwrite the depth that is to be saved.
  for (const Claim& claim : claims) host_depth_store_.Store(claim, cutout);
  if (!PrepareSources(claims)) return;

  constexpr auto kSize = static_cast<float>(kMaxHostTargetSize);
  // The viewport has this size whatever the target's own size is, because MakeQuad scales by the
  // same constant.
  context_.services.SetViewport({0.0f, 0.0f, kSize, kSize, 0.0f, 1.0f});
  context_.services.SetScissorRect({0, 0, kMaxHostTargetSize, kMaxHostTargetSize});
  context_.services.SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  // These draws are not the guest's and must not add to its sample counts. The early returns are
  // above this line, so each pause is followed by its resume.
  context_.services.PauseOcclusionQuery();
  for (const Claim& claim : claims) {
    if (!claim.transfers.empty()) Draw(claim, cutout);
  }
  context_.services.ResumeOcclusionQuery();
}

bool Transfers::PrepareSources(std::span<const Claim> claims) {
  ViewBatch& views = context_.views;
  // Every view that BindArguments will look up has to be added in this pass, before MakeVisible.
  views.Clear();
  const auto is_dest = [&](const RenderTarget* target) {
    return std::ranges::find(claims, target, &Claim::target) != claims.end();
  };
  for (const Claim& claim : claims) {
    for (const Transfer& transfer : claim.transfers) {
      AsHost(*transfer.source).AddShaderViews(views);
      if (transfer.host_depth_source == claim.target) {
        views.Add(EdramView::kUint32Srv);
      } else if (transfer.host_depth_source) {
        views.Add(AsHost(*transfer.host_depth_source).shader_view());
      }
      // Barriers are cheaper together. Those of targets that are also drawn to wait for their turn.
      if (!is_dest(transfer.source)) TransitionSources(transfer, claim.target);
    }
  }
  return views.MakeVisible();
}

void Transfers::TransitionSources(const Transfer& transfer, const RenderTarget* dest) {
  constexpr D3D12_RESOURCE_STATES kState = D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
  AsHost(*transfer.source).Transition(context_.services, kState);
  // The destination itself has to stay a depth target; its saved depth is in the buffer, so that
  // is what changes state.
  if (transfer.host_depth_source == dest) {
    context_.edram.TransitionEdramBuffer(kState);
  } else if (transfer.host_depth_source) {
    AsHost(*transfer.host_depth_source).Transition(context_.services, kState);
  }
}

void Transfers::Draw(const Claim& claim, const TransferRectangle& cutout) {
  D3D12RenderTarget& dest = AsHost(*claim.target);
  // If the shader cannot output a stencil reference, stencil is cleared and then rebuilt by extra
  // passes, one bit at a time.
  const bool with_stencil_bits =
      dest.key().is_depth && !context_.settings.use_stencil_reference_output;
  targets_.BindAlone(dest);
  // Until the sort below, the first entries are the plain passes, one for each transfer; the
  // stencil passes after them would only repeat the same rectangles.
  ListInvocations(claim, with_stencil_bits);
  if (with_stencil_bits) {
    // The draws can only set bits.
    ListRects(std::span(invocations_).first(claim.transfers.size()), dest.key(), cutout);
    // The clear needs the target in its depth-write state, and transitions only wait in the queue
    // until they are submitted.
    context_.services.SubmitBarriers();
    context_.list().ClearDepthStencilView(dest.draw_view(), D3D12_CLEAR_FLAG_STENCIL, 0.0f, 0,
                                          static_cast<UINT>(rects_.size()), rects_.data());
    // With every bit of the reference set, the write mask of each pipeline decides which bit a
    // draw sets.
    context_.services.SetStencilReference(0xFF);
  }

  // DrawBatch binds the state of a batch's first entry for all of it, so whatever that state
  // depends on has to be in this tuple.
  const auto batch_of = [](const Invocation& invocation) {
    const Transfer& transfer = invocation.transfer;
    return std::tuple(invocation.key.word(), transfer.source->key().word(),
                      transfer.host_depth_source ? transfer.host_depth_source->key().word() : 0);
  };
  // Sorting turns passes A, B, A into A, A, B, and so into two draws. The order of batches is
  // free: with separate stencil passes, depth passes leave stencil alone and stencil passes leave
  // depth alone.
  std::ranges::sort(invocations_, {}, batch_of);
  for (auto first = invocations_.begin(); first != invocations_.end();) {
    const auto end =
        std::ranges::upper_bound(first, invocations_.end(), batch_of(*first), {}, batch_of);
    DrawBatch({first, end}, dest, cutout);
    first = end;
  }
}

void Transfers::ListInvocations(const Claim& claim, bool with_stencil_bits) {
  invocations_.clear();
  for (const Transfer& transfer : claim.transfers) {
    invocations_.push_back({MakeKey(transfer, *claim.target, false), transfer});
  }
  if (!with_stencil_bits) return;
  for (Transfer transfer : claim.transfers) {
    // Stencil passes do not read host depth. Dropping it from this copy of the transfer keeps it
    // from splitting keys and batches.
    transfer.host_depth_source = nullptr;
    invocations_.push_back({MakeKey(transfer, *claim.target, true), transfer});
  }
}

void Transfers::ListRects(std::span<const Invocation> invocations, RenderTargetKey dest,
                          const TransferRectangle& cutout) {
  rects_.clear();
  for (const auto& [key, transfer] : invocations) {
    for (const TransferRectangle& rectangle :
         GetTransferRectangles(transfer.start_tile, transfer.end_tile, dest, cutout)) {
      rects_.push_back(ToHostRect(rectangle, context_.settings.edram));
    }
  }
}

bool Transfers::BindVertices() {
  // Six vertices of 8 bytes make 48 bytes for each rectangle, so three rectangles take 144.
  const size_t size = rects_.size() * sizeof(Quad);
  const auto memory =
      vertex_pool_.Request(context_.services.GetCurrentSubmission(), size, alignof(Vertex));
  if (!memory) return false;
  for (size_t i = 0; i < rects_.size(); ++i) {
    const Quad quad = MakeQuad(rects_[i]);
    std::memcpy(memory.data + i * sizeof quad, &quad, sizeof quad);
  }
  const D3D12_VERTEX_BUFFER_VIEW view = {memory.gpu_address, static_cast<UINT>(size),
                                         sizeof(Vertex)};
  context_.list().IASetVertexBuffers(0, 1, &view);
  return true;
}

void Transfers::BindArguments(const Invocation& invocation, RenderTargetKey dest) {
  const uint32_t bindings = invocation.key.bindings(context_.settings);
  // A binding is a single bit, so binding - 1 covers the bits below it. With bindings 0x13,
  // binding 0x10 leaves 0x03, two bits, hence parameter 2.
  const auto parameter = [&](TransferBinding binding) {
    return static_cast<UINT>(std::popcount(bindings & (binding - 1)));
  };
  const auto set_view = [&](TransferBinding binding, auto view) {
    context_.list().SetGraphicsRootDescriptorTable(parameter(binding), context_.views[view]);
  };
  const auto set_address = [&](TransferBinding binding, const RenderTarget& source) {
    const TransferAddressConstant address = MakeAddress(dest, source.key());
    context_.list().SetGraphicsRoot32BitConstants(parameter(binding), 1, &address, 0);
  };

  // Setting a different root signature invalidates the arguments set before it, so this goes
  // first.
  context_.services.SetExternalGraphicsRootSignature(pipelines_.GetRootSignature(invocation.key));
  const D3D12RenderTarget& source = AsHost(*invocation.transfer.source);
  set_address(kTransferAddress, source);
  if (bindings & kTransferColor) set_view(kTransferColor, source.shader_view());
  if (bindings & kTransferDepth) set_view(kTransferDepth, source.shader_view());
  if (bindings & kTransferStencil) set_view(kTransferStencil, source.stencil_view());
  if (!(bindings & kTransferHostDepth)) return;

  const D3D12RenderTarget& host_depth = AsHost(*invocation.transfer.host_depth_source);
  // For a copy this is the destination's own key, so both strides agree and the tile offset is 0.
  set_address(kTransferHostDepthAddress, host_depth);
  if (invocation.key.host_depth_source_is_copy) {
    set_view(kTransferHostDepth, EdramView::kUint32Srv);
  } else {
    set_view(kTransferHostDepth, host_depth.shader_view());
  }
}

void Transfers::DrawBatch(std::span<const Invocation> batch, D3D12RenderTarget& dest,
                          const TransferRectangle& cutout) {
  const Invocation& first = batch.front();
  const auto pipelines = pipelines_.GetOrCreateTransferPipelines(first.key);
  ListRects(batch, dest.key(), cutout);
  if (pipelines.empty() || !BindVertices()) return;
  // Sources that are also destinations in this call were passed over by PrepareSources. One that
  // an earlier claim has drawn to is still in its draw state here.
  TransitionSources(first.transfer, &dest);
  BindArguments(first, dest.key());
  // Marked only once pipelines and vertices are at hand, so a skipped batch does not count as
  // drawn.
  drawn_modes_ |= 1u << static_cast<uint32_t>(first.key.mode);
  context_.services.SubmitBarriers();

  for (size_t i = 0; i < pipelines.size(); ++i) {
    if (first.key.output() == TransferOutput::kStencilBit) {
      const uint32_t bit = 1u << i;
      // Tells the shader which bit this pass is for; it has to match the write mask of pipeline i.
      context_.list().SetGraphicsRoot32BitConstants(0, 1, &bit, 0);
    }
    context_.services.SetExternalPipeline(pipelines[i].Get());
    context_.list().DrawInstanced(static_cast<UINT>(rects_.size() * std::tuple_size_v<Quad>), 1, 0,
                                  0);
  }
}

}  // namespace orvane::graphics::d3d12
