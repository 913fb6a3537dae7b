// Direct3D 12: a device, the memory and programs it works with, and lists of work for its queues.
#pragma once

#include "d3dcommon.h"
#include "dxgicommon.h"
#include "dxgiformat.h"
#include "windef.h"

// Declares the part of Direct3D 12 that callers and devices here are both compiled against: plain
// descriptions that a caller fills in, and the abstract interfaces that take them. A device turns
// descriptions into objects; a command list records work into an allocator's memory, a queue runs
// closed lists in order, and a fence tells when that work is over. Shaders reach resources through
// a root signature, by descriptors in heaps or by plain addresses. Much depends on layout: unions
// are read as a neighbouring type field says, and adding or moving a virtual method shifts the
// slots of those after it for implementers and callers alike.
#define COMPAT_FLAGS(type)                      \
  constexpr type operator|(type a, type b) {    \
    return type(int(a) | int(b));               \
  }                                             \
  constexpr type operator&(type a, type b) {    \
    return type(int(a) & int(b));               \
  }                                             \
  constexpr type operator~(type a) {            \
    return type(~int(a));                       \
  }                                             \
  constexpr type& operator|=(type& a, type b) { \
    return a = a | b;                           \
  }                                             \
  constexpr type& operator&=(type& a, type b) { \
    return a = a & b;                           \
  }                                             \
  static_assert(true)

// Memory.

using D3D12_GPU_VIRTUAL_ADDRESS = UINT64;
using D3D12_RECT = RECT;

// The type settles who may touch the memory. The processor writes UPLOAD and reads READBACK
// through Map, while DEFAULT is reached by copies from or to one of those.
enum D3D12_HEAP_TYPE : int {
  D3D12_HEAP_TYPE_DEFAULT = 1,
  D3D12_HEAP_TYPE_UPLOAD = 2,
  D3D12_HEAP_TYPE_READBACK = 3,
  // The page property and memory pool in D3D12_HEAP_PROPERTIES count with this type alone; with
  // the other three both stay UNKNOWN, which zeroed memory gives.
  D3D12_HEAP_TYPE_CUSTOM = 4,
};

enum D3D12_CPU_PAGE_PROPERTY : int {
  D3D12_CPU_PAGE_PROPERTY_UNKNOWN = 0,
  D3D12_CPU_PAGE_PROPERTY_NOT_AVAILABLE = 1,
  D3D12_CPU_PAGE_PROPERTY_WRITE_COMBINE = 2,
  D3D12_CPU_PAGE_PROPERTY_WRITE_BACK = 3,
};

enum D3D12_MEMORY_POOL : int {
  D3D12_MEMORY_POOL_UNKNOWN = 0,
  D3D12_MEMORY_POOL_L0 = 1,
  D3D12_MEMORY_POOL_L1 = 2,
};

struct D3D12_HEAP_PROPERTIES {
  D3D12_HEAP_TYPE Type;
  D3D12_CPU_PAGE_PROPERTY CPUPageProperty;
  D3D12_MEMORY_POOL MemoryPoolPreference;
  // A bit for each graphics card of a linked group. On a single one, 0 and 1 mean the same.
  UINT CreationNodeMask;
  UINT VisibleNodeMask;
};

enum D3D12_HEAP_FLAGS : int {
  D3D12_HEAP_FLAG_NONE = 0,
  D3D12_HEAP_FLAG_DENY_BUFFERS = 0x4,
  D3D12_HEAP_FLAG_DENY_RT_DS_TEXTURES = 0x40,
  D3D12_HEAP_FLAG_DENY_NON_RT_DS_TEXTURES = 0x80,
  // Both texture denials at once: 0x40 | 0x80 = 0xC0. To test for it, compare the masked value
  // with 0xC0, since a nonzero result may come from one denial alone.
  D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS = 0xC0,
  // Leaves the first contents undefined, so whoever sets it must write or clear before reading.
  // Strict devices make a mistake visible by filling such resources, up to 32 MiB, with
  // kUnzeroedByte.
  D3D12_HEAP_FLAG_CREATE_NOT_ZEROED = 0x1000,
};
// Without these operators, HEAP_FLAG_A | HEAP_FLAG_B would be an int, which C++ does not turn back
// into the enumeration. The casts to int inside them pick the built-in operators; otherwise each
// would call itself. As the enumeration has a fixed underlying type, the result of ~ is a valid
// value too. The static_assert at the macro's end takes up this semicolon.
COMPAT_FLAGS(D3D12_HEAP_FLAGS);

struct D3D12_HEAP_DESC {
  UINT64 SizeInBytes;
  D3D12_HEAP_PROPERTIES Properties;
  UINT64 Alignment;
  D3D12_HEAP_FLAGS Flags;
};

enum D3D12_RESOURCE_DIMENSION : int {
  D3D12_RESOURCE_DIMENSION_UNKNOWN = 0,
  D3D12_RESOURCE_DIMENSION_BUFFER = 1,
  D3D12_RESOURCE_DIMENSION_TEXTURE1D = 2,
  D3D12_RESOURCE_DIMENSION_TEXTURE2D = 3,
  D3D12_RESOURCE_DIMENSION_TEXTURE3D = 4,
};

enum D3D12_TEXTURE_LAYOUT : int {
  D3D12_TEXTURE_LAYOUT_UNKNOWN = 0,
  // What buffers need. Textures usually have UNKNOWN, which leaves the order of texels to the
  // device; so the processor gets at them by way of a buffer and CopyTextureRegion.
  D3D12_TEXTURE_LAYOUT_ROW_MAJOR = 1,
};

enum D3D12_RESOURCE_FLAGS : int {
  D3D12_RESOURCE_FLAG_NONE = 0,
  D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET = 0x1,
  D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL = 0x2,
  D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS = 0x4,
  // Goes together with ALLOW_DEPTH_STENCIL: for depth that no shader reads.
  D3D12_RESOURCE_FLAG_DENY_SHADER_RESOURCE = 0x8,
};
COMPAT_FLAGS(D3D12_RESOURCE_FLAGS);

// Serves buffers and textures. For a buffer, Width is its size in bytes, Height, DepthOrArraySize,
// MipLevels and the sample count are 1, Format is UNKNOWN and Layout is ROW_MAJOR.
struct D3D12_RESOURCE_DESC {
  D3D12_RESOURCE_DIMENSION Dimension;
  UINT64 Alignment;
  UINT64 Width;
  UINT Height;
  // The depth of a 3D texture, otherwise the number of slices. A cube takes six, one per face.
  UINT16 DepthOrArraySize;
  // 0 asks for the full chain down to 1x1: a 256x64 texture gets 9 levels, as 256 halves eight
  // times.
  UINT16 MipLevels;
  DXGI_FORMAT Format;
  DXGI_SAMPLE_DESC SampleDesc;
  D3D12_TEXTURE_LAYOUT Layout;
  D3D12_RESOURCE_FLAGS Flags;
};

// States that only read may be combined with |. One that writes, such as RENDER_TARGET,
// UNORDERED_ACCESS, DEPTH_WRITE or COPY_DEST, stands alone.
enum D3D12_RESOURCE_STATES : int {
  D3D12_RESOURCE_STATE_COMMON = 0,
  D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER = 0x1,
  D3D12_RESOURCE_STATE_INDEX_BUFFER = 0x2,
  D3D12_RESOURCE_STATE_RENDER_TARGET = 0x4,
  D3D12_RESOURCE_STATE_UNORDERED_ACCESS = 0x8,
  D3D12_RESOURCE_STATE_DEPTH_WRITE = 0x10,
  D3D12_RESOURCE_STATE_DEPTH_READ = 0x20,
  D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE = 0x40,
  D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE = 0x80,
  D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT = 0x200,
  D3D12_RESOURCE_STATE_COPY_DEST = 0x400,
  D3D12_RESOURCE_STATE_COPY_SOURCE = 0x800,
  // The union of the reading states 0x1, 0x2, 0x40, 0x80, 0x200 and 0x800. DEPTH_READ (0x20) is
  // not among them. Resources in upload heaps start in this state and stay in it.
  D3D12_RESOURCE_STATE_GENERIC_READ = 0xAC3,
  // The same value as COMMON. No bit test can find it, and a switch cannot have a case for both
  // names.
  D3D12_RESOURCE_STATE_PRESENT = 0,
};
COMPAT_FLAGS(D3D12_RESOURCE_STATES);

struct D3D12_DEPTH_STENCIL_VALUE {
  FLOAT Depth;
  UINT8 Stencil;
};

// Format tells which member of the union counts: DepthStencil for depth formats, Color for the
// others. Both begin at the same byte, so Depth shares its place with Color[0].
struct D3D12_CLEAR_VALUE {
  DXGI_FORMAT Format;
  union {
    FLOAT Color[4];
    D3D12_DEPTH_STENCIL_VALUE DepthStencil;
  };
};

// Bytes from Begin up to but not including End. {0, 0} is therefore empty and tells Map that the
// processor will read nothing, whereas a null pointer in its place stands for the whole
// subresource.
struct D3D12_RANGE {
  SIZE_T Begin;
  SIZE_T End;
};

struct D3D12_RESOURCE_ALLOCATION_INFO {
  UINT64 SizeInBytes;
  UINT64 Alignment;
};

// Copies between buffers and textures.

inline constexpr UINT D3D12_TEXTURE_DATA_PITCH_ALIGNMENT = 256;
// For the Offset of a placed footprint, while the 256 above is for its RowPitch. Several
// subresources in one buffer each start at a multiple of 512.
inline constexpr UINT D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT = 512;
// Constant buffers start at multiples of this, and views of them have such sizes: 80 bytes of
// constants take up 256, and the next set begins there.
inline constexpr UINT D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT = 256;
inline constexpr UINT D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT = 65536;
// Stands in for an index in a transition barrier, so it must be tested before the value is used in
// arithmetic.
inline constexpr UINT D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES = 0xFFFFFFFF;

// How one subresource lies in a buffer. RowPitch is in bytes and a multiple of 256: 100 texels of
// 4 bytes are 400 bytes, so the pitch is 512 and 112 bytes at the end of each row are unused. For
// block-compressed formats a row is a row of blocks, while Width and Height still count texels.
struct D3D12_SUBRESOURCE_FOOTPRINT {
  DXGI_FORMAT Format;
  UINT Width;
  UINT Height;
  UINT Depth;
  UINT RowPitch;
};

struct D3D12_PLACED_SUBRESOURCE_FOOTPRINT {
  // In bytes from the start of the buffer. Without block compression, row y of slice z starts at
  // Offset + (z * Height + y) * RowPitch.
  UINT64 Offset;
  D3D12_SUBRESOURCE_FOOTPRINT Footprint;
};

enum D3D12_TEXTURE_COPY_TYPE : int {
  D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX = 0,
  D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT = 1,
};

// One end of a copy. Type must be set to match the union: an index for a texture, a placed
// footprint for a buffer. Swapping the two structures in CopyTextureRegion gives an upload or a
// readback.
struct D3D12_TEXTURE_COPY_LOCATION {
  // The word "struct" here also introduces the name ID3D12Resource into the global namespace. The
  // barriers below use it long before the interface is defined.
  struct ID3D12Resource* pResource;
  D3D12_TEXTURE_COPY_TYPE Type;
  union {
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT PlacedFootprint;
    UINT SubresourceIndex;
  };
};
// Pointer 8, type 4, padding 4 and a union of 32: an offset of 8 and a footprint of 20, rounded up
// to the alignment of 8. This holds for 64-bit pointers.
static_assert(sizeof(D3D12_TEXTURE_COPY_LOCATION) == 48);

// Half-open in all three directions. The upper left 16x16 texels of a 2D texture are {0, 0, 0, 16,
// 16, 1}; with 0 for back the box would be empty and nothing would be copied.
struct D3D12_BOX {
  UINT left;
  UINT top;
  UINT front;
  UINT right;
  UINT bottom;
  UINT back;
};
static_assert(sizeof(D3D12_BOX) == 24);

// TRANSITION changes what a resource may be used for. UAV keeps the state, but makes unordered
// accesses before it finish ahead of those after it. ALIASING is for resources that share memory.
enum D3D12_RESOURCE_BARRIER_TYPE : int {
  D3D12_RESOURCE_BARRIER_TYPE_TRANSITION = 0,
  D3D12_RESOURCE_BARRIER_TYPE_ALIASING = 1,
  D3D12_RESOURCE_BARRIER_TYPE_UAV = 2,
};

enum D3D12_RESOURCE_BARRIER_FLAGS : int {
  D3D12_RESOURCE_BARRIER_FLAG_NONE = 0,
};

// StateBefore has to be the state that earlier work has left, since a strict device reports a
// mismatch. Such a device keeps one state for the whole resource, so transitions of single
// subresources are judged against that.
struct D3D12_RESOURCE_TRANSITION_BARRIER {
  ID3D12Resource* pResource;
  // Counts mip levels first, then slices, then planes: mip + slice * mips + plane * mips * slices.
  // Level 2 of slice 3 in a texture with 5 levels is 2 + 3 * 5 = 17. In a depth-stencil texture
  // with one level and one slice, stencil is 1.
  UINT Subresource;
  D3D12_RESOURCE_STATES StateBefore;
  D3D12_RESOURCE_STATES StateAfter;
};

struct D3D12_RESOURCE_ALIASING_BARRIER {
  ID3D12Resource* pResourceBefore;
  ID3D12Resource* pResourceAfter;
};

struct D3D12_RESOURCE_UAV_BARRIER {
  // Null means that the barrier covers unordered accesses to whatever resource.
  ID3D12Resource* pResource;
};

struct D3D12_RESOURCE_BARRIER {
  D3D12_RESOURCE_BARRIER_TYPE Type;
  D3D12_RESOURCE_BARRIER_FLAGS Flags;
  union {
    D3D12_RESOURCE_TRANSITION_BARRIER Transition;
    D3D12_RESOURCE_ALIASING_BARRIER Aliasing;
    D3D12_RESOURCE_UAV_BARRIER UAV;
  };
};
// Type and flags 8, then the union's largest member: a transition of 20 bytes, padded to 24 for
// its pointer.
static_assert(sizeof(D3D12_RESOURCE_BARRIER) == 32);

// Tiled resources.

inline constexpr UINT D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES = 65536;

// X, Y and Z count tiles, not texels or bytes. In a buffer X alone is used: byte 327680 lies in
// tile 327680 / 65536 = 5.
struct D3D12_TILED_RESOURCE_COORDINATE {
  UINT X;
  UINT Y;
  UINT Z;
  UINT Subresource;
};

// Without UseBox, NumTiles tiles follow from the starting coordinate on, row after row, and the
// last three fields are ignored. With it they are a box, and Width * Height * Depth must equal
// NumTiles.
struct D3D12_TILE_REGION_SIZE {
  UINT NumTiles;
  BOOL UseBox;
  UINT Width;
  UINT16 Height;
  UINT16 Depth;
};

enum D3D12_TILE_RANGE_FLAGS : int { D3D12_TILE_RANGE_FLAG_NONE = 0 };
enum D3D12_TILE_MAPPING_FLAGS : int { D3D12_TILE_MAPPING_FLAG_NONE = 0 };

// Descriptors.

enum D3D12_DESCRIPTOR_HEAP_TYPE : int {
  D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV = 0,
  D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER = 1,
  D3D12_DESCRIPTOR_HEAP_TYPE_RTV = 2,
  D3D12_DESCRIPTOR_HEAP_TYPE_DSV = 3,
  // The number of types, not one of them: for arrays that the type indexes.
  D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES = 4,
};

enum D3D12_DESCRIPTOR_HEAP_FLAGS : int {
  D3D12_DESCRIPTOR_HEAP_FLAG_NONE = 0,
  // For the first two heap types only. Targets and depth buffers are bound by processor handles
  // and need no visible heap.
  D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE = 1,
};

struct D3D12_DESCRIPTOR_HEAP_DESC {
  D3D12_DESCRIPTOR_HEAP_TYPE Type;
  UINT NumDescriptors;
  D3D12_DESCRIPTOR_HEAP_FLAGS Flags;
  UINT NodeMask;
};

// Descriptors have no public size. The n-th of a heap is at the start's ptr plus n times
// GetDescriptorHandleIncrementSize for the heap's type. Processor and graphics handles are types
// of their own, so that one cannot be passed for the other; the same n leads to the same
// descriptor in both.
struct D3D12_CPU_DESCRIPTOR_HANDLE {
  SIZE_T ptr;
};
struct D3D12_GPU_DESCRIPTOR_HANDLE {
  UINT64 ptr;
};

// Three bits per component: which one of memory, or 4 for 0, 5 for 1.
inline constexpr UINT D3D12_SHADER_COMPONENT_MAPPING_MASK = 0x7;
inline constexpr UINT D3D12_SHADER_COMPONENT_MAPPING_SHIFT = 3;
// Bit 12, just above the four fields of three bits. Without it, a mapping that reads component 0
// four times would be 0 and look like a field that was forgotten.
inline constexpr UINT D3D12_SHADER_COMPONENT_MAPPING_ALWAYS_SET_BIT_AVOIDING_ZEROMEM_MISTAKES =
    0x1000;
// Red is in the lowest bits. The identity (0, 1, 2, 3) gives 0 + 8 + 128 + 1536 = 0x688, with the
// marker 0x1688. The arguments are not masked, so each must be 0 to 5; a larger one would spill
// into the field of the next component.
constexpr UINT D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(UINT red, UINT green, UINT blue,
                                                       UINT alpha) {
  return red | green << 3 | blue << 6 | alpha << 9 |
         D3D12_SHADER_COMPONENT_MAPPING_ALWAYS_SET_BIT_AVOIDING_ZEROMEM_MISTAKES;
}
inline constexpr UINT D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING =
    D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(0, 1, 2, 3);

// The values that the encoder above takes. White with alpha from a one-channel texture is (5, 5,
// 5, 0), which encodes as 0x16D with the marker 0x1000, that is 0x116D.
enum D3D12_SHADER_COMPONENT_MAPPING : int {
  D3D12_SHADER_COMPONENT_MAPPING_FROM_MEMORY_COMPONENT_0 = 0,
  D3D12_SHADER_COMPONENT_MAPPING_FROM_MEMORY_COMPONENT_1 = 1,
  D3D12_SHADER_COMPONENT_MAPPING_FROM_MEMORY_COMPONENT_2 = 2,
  D3D12_SHADER_COMPONENT_MAPPING_FROM_MEMORY_COMPONENT_3 = 3,
  D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_0 = 4,
  D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1 = 5,
};

enum D3D12_SRV_DIMENSION : int {
  D3D12_SRV_DIMENSION_UNKNOWN = 0,
  D3D12_SRV_DIMENSION_BUFFER = 1,
  D3D12_SRV_DIMENSION_TEXTURE2D = 4,
  D3D12_SRV_DIMENSION_TEXTURE2DARRAY = 5,
  D3D12_SRV_DIMENSION_TEXTURE2DMS = 6,
  D3D12_SRV_DIMENSION_TEXTURE3D = 8,
  D3D12_SRV_DIMENSION_TEXTURECUBE = 9,
};

enum D3D12_BUFFER_SRV_FLAGS : int {
  D3D12_BUFFER_SRV_FLAG_NONE = 0,
  D3D12_BUFFER_SRV_FLAG_RAW = 1,
};

// Describes three kinds of view. A typed one has a Format and a stride of 0, a structured one has
// Format UNKNOWN and a stride, and a raw one has the RAW flag, the format R32_TYPELESS and a
// stride of 0. Positions count elements, not bytes: a raw view from byte 256 on has FirstElement
// 64, as its elements are 4 bytes.
struct D3D12_BUFFER_SRV {
  UINT64 FirstElement;
  UINT NumElements;
  UINT StructureByteStride;
  D3D12_BUFFER_SRV_FLAGS Flags;
};
struct D3D12_TEX2D_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;  // 0xFFFFFFFF for all that follow.
  // Picks the plane of a format with several: 0 is depth, 1 is stencil.
  UINT PlaneSlice;
  FLOAT ResourceMinLODClamp;
};
struct D3D12_TEX2D_ARRAY_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;
  UINT FirstArraySlice;
  UINT ArraySize;
  UINT PlaneSlice;
  FLOAT ResourceMinLODClamp;
};
struct D3D12_TEX2DMS_SRV {
  // Multisampled textures have a single mip level, so there is nothing to choose. The member can
  // be left alone.
  UINT UnusedField_NothingToDefine;
};
struct D3D12_TEX3D_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;
  FLOAT ResourceMinLODClamp;
};
// Has no choice of slices: the view takes the first six of the texture as its faces.
struct D3D12_TEXCUBE_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;
  FLOAT ResourceMinLODClamp;
};

// ViewDimension tells which member of the union is read; filling in another one gives nonsense
// without an error from the compiler. Zeroing the structure is not enough, because
// Shader4ComponentMapping needs its marker bit.
struct D3D12_SHADER_RESOURCE_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_SRV_DIMENSION ViewDimension;
  UINT Shader4ComponentMapping;
  union {
    D3D12_BUFFER_SRV Buffer;
    D3D12_TEX2D_SRV Texture2D;
    D3D12_TEX2D_ARRAY_SRV Texture2DArray;
    D3D12_TEX2DMS_SRV Texture2DMS;
    D3D12_TEX3D_SRV Texture3D;
    D3D12_TEXCUBE_SRV TextureCube;
  };
};

enum D3D12_UAV_DIMENSION : int {
  D3D12_UAV_DIMENSION_UNKNOWN = 0,
  D3D12_UAV_DIMENSION_BUFFER = 1,
  D3D12_UAV_DIMENSION_TEXTURE2D = 4,
};

enum D3D12_BUFFER_UAV_FLAGS : int {
  D3D12_BUFFER_UAV_FLAG_NONE = 0,
  D3D12_BUFFER_UAV_FLAG_RAW = 1,
};

struct D3D12_BUFFER_UAV {
  UINT64 FirstElement;
  UINT NumElements;
  UINT StructureByteStride;
  // Where the counter of an append or consume buffer lies in the counter resource given to
  // CreateUnorderedAccessView. 0 when there is none.
  UINT64 CounterOffsetInBytes;
  D3D12_BUFFER_UAV_FLAGS Flags;
};
// An unordered-access view shows a single mip level, so filling a chain by compute takes a view
// for each level.
struct D3D12_TEX2D_UAV {
  UINT MipSlice;
  UINT PlaneSlice;
};

struct D3D12_UNORDERED_ACCESS_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_UAV_DIMENSION ViewDimension;
  union {
    D3D12_BUFFER_UAV Buffer;
    D3D12_TEX2D_UAV Texture2D;
  };
};

enum D3D12_RTV_DIMENSION : int {
  D3D12_RTV_DIMENSION_UNKNOWN = 0,
  D3D12_RTV_DIMENSION_TEXTURE2D = 4,
  D3D12_RTV_DIMENSION_TEXTURE2DMS = 6,
};

struct D3D12_TEX2D_RTV {
  UINT MipSlice;
  UINT PlaneSlice;
};
struct D3D12_TEX2DMS_RTV {
  UINT UnusedField_NothingToDefine;
};

struct D3D12_RENDER_TARGET_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_RTV_DIMENSION ViewDimension;
  union {
    D3D12_TEX2D_RTV Texture2D;
    D3D12_TEX2DMS_RTV Texture2DMS;
  };
};

// Numbered differently from the other views: a 2D texture is 3 here but 4 for shader,
// unordered-access and target views, and a multisampled one 5 instead of 6. Casting between these
// enumerations picks the wrong kind.
enum D3D12_DSV_DIMENSION : int {
  D3D12_DSV_DIMENSION_UNKNOWN = 0,
  D3D12_DSV_DIMENSION_TEXTURE2D = 3,
  D3D12_DSV_DIMENSION_TEXTURE2DMS = 5,
};

enum D3D12_DSV_FLAGS : int {
  D3D12_DSV_FLAG_NONE = 0,
};

struct D3D12_TEX2D_DSV {
  UINT MipSlice;
};
struct D3D12_TEX2DMS_DSV {
  UINT UnusedField_NothingToDefine;
};

struct D3D12_DEPTH_STENCIL_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_DSV_DIMENSION ViewDimension;
  D3D12_DSV_FLAGS Flags;
  union {
    D3D12_TEX2D_DSV Texture2D;
    D3D12_TEX2DMS_DSV Texture2DMS;
  };
};

// Samplers.

enum D3D12_FILTER : int {
  // Filters are made of bits: 0x1 is linear between mip levels, 0x4 when magnifying, 0x10 when
  // minifying. All three make 0x15, and 0x40 on top makes ANISOTROPIC, 0x55.
  D3D12_FILTER_MIN_MAG_MIP_POINT = 0,
  D3D12_FILTER_MIN_MAG_POINT_MIP_LINEAR = 0x1,
  D3D12_FILTER_MIN_POINT_MAG_LINEAR_MIP_POINT = 0x4,
  D3D12_FILTER_MIN_POINT_MAG_MIP_LINEAR = 0x5,
  D3D12_FILTER_MIN_LINEAR_MAG_MIP_POINT = 0x10,
  D3D12_FILTER_MIN_LINEAR_MAG_POINT_MIP_LINEAR = 0x11,
  D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT = 0x14,
  D3D12_FILTER_MIN_MAG_MIP_LINEAR = 0x15,
  D3D12_FILTER_ANISOTROPIC = 0x55,
};

// Begins at 1, as do the comparison functions, so a zeroed sampler description is not valid.
enum D3D12_TEXTURE_ADDRESS_MODE : int {
  D3D12_TEXTURE_ADDRESS_MODE_WRAP = 1,
  D3D12_TEXTURE_ADDRESS_MODE_MIRROR = 2,
  D3D12_TEXTURE_ADDRESS_MODE_CLAMP = 3,
  D3D12_TEXTURE_ADDRESS_MODE_BORDER = 4,
  D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE = 5,
};

// Less 1 these are three bits: 1 passes when less, 2 when equal, 4 when greater. GREATER_EQUAL is
// 7 - 1 = 6 = 4 | 2.
enum D3D12_COMPARISON_FUNC : int {
  D3D12_COMPARISON_FUNC_NEVER = 1,
  D3D12_COMPARISON_FUNC_LESS = 2,
  D3D12_COMPARISON_FUNC_EQUAL = 3,
  D3D12_COMPARISON_FUNC_LESS_EQUAL = 4,
  D3D12_COMPARISON_FUNC_GREATER = 5,
  D3D12_COMPARISON_FUNC_NOT_EQUAL = 6,
  D3D12_COMPARISON_FUNC_GREATER_EQUAL = 7,
  D3D12_COMPARISON_FUNC_ALWAYS = 8,
};

// As MaxLOD it sets no limit. A MaxLOD left at 0 would hold a sampler to the most detailed level.
inline constexpr FLOAT D3D12_FLOAT32_MAX = 3.402823466e+38f;

struct D3D12_SAMPLER_DESC {
  D3D12_FILTER Filter;
  D3D12_TEXTURE_ADDRESS_MODE AddressU;
  D3D12_TEXTURE_ADDRESS_MODE AddressV;
  D3D12_TEXTURE_ADDRESS_MODE AddressW;
  FLOAT MipLODBias;
  // Matters only to the ANISOTROPIC filter, from 1 to 16.
  UINT MaxAnisotropy;
  D3D12_COMPARISON_FUNC ComparisonFunc;
  FLOAT BorderColor[4];
  FLOAT MinLOD;
  FLOAT MaxLOD;
};

// Static samplers choose among these three, since they have no room for a free colour as
// D3D12_SAMPLER_DESC has.
enum D3D12_STATIC_BORDER_COLOR : int {
  D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK = 0,
  D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK = 1,
  D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE = 2,
};

// Root signatures: how the registers of shaders are fed.

enum D3D_ROOT_SIGNATURE_VERSION : int {
  D3D_ROOT_SIGNATURE_VERSION_1 = 1,
  D3D_ROOT_SIGNATURE_VERSION_1_0 = 1,
};

// Compute has no value of its own; signatures for it use ALL.
enum D3D12_SHADER_VISIBILITY : int {
  D3D12_SHADER_VISIBILITY_ALL = 0,
  D3D12_SHADER_VISIBILITY_VERTEX = 1,
  D3D12_SHADER_VISIBILITY_HULL = 2,
  D3D12_SHADER_VISIBILITY_DOMAIN = 3,
  D3D12_SHADER_VISIBILITY_GEOMETRY = 4,
  D3D12_SHADER_VISIBILITY_PIXEL = 5,
};

enum D3D12_DESCRIPTOR_RANGE_TYPE : int {
  D3D12_DESCRIPTOR_RANGE_TYPE_SRV = 0,
  D3D12_DESCRIPTOR_RANGE_TYPE_UAV = 1,
  D3D12_DESCRIPTOR_RANGE_TYPE_CBV = 2,
  D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER = 3,
};

// Puts a range right behind the one before it in the table: after one of 3 descriptors at offset 0
// it starts at 3. Behind a range without end there is no such place, so an explicit offset is
// needed.
inline constexpr UINT D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND = 0xFFFFFFFF;

// Ties consecutive registers to consecutive places in a table. With base register 2 and offset 3,
// register 4 is found at place 3 + (4 - 2) = 5, counted from the handle that the list sets for the
// table.
struct D3D12_DESCRIPTOR_RANGE {
  D3D12_DESCRIPTOR_RANGE_TYPE RangeType;
  UINT NumDescriptors;  // 0xFFFFFFFF for a range without end.
  UINT BaseShaderRegister;
  UINT RegisterSpace;
  UINT OffsetInDescriptorsFromTableStart;
};

// A signature has room for 64 words: a table costs 1, a root descriptor 2 and constants one per
// value. So 16 constants, 2 root buffers and 3 tables cost 16 + 4 + 3 = 23.
enum D3D12_ROOT_PARAMETER_TYPE : int {
  D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE = 0,
  D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS = 1,
  D3D12_ROOT_PARAMETER_TYPE_CBV = 2,
  D3D12_ROOT_PARAMETER_TYPE_SRV = 3,
  D3D12_ROOT_PARAMETER_TYPE_UAV = 4,
};

struct D3D12_ROOT_DESCRIPTOR_TABLE {
  UINT NumDescriptorRanges;
  const D3D12_DESCRIPTOR_RANGE* pDescriptorRanges;
};
// A shader sees these values as a constant buffer at the register, though they are kept in the
// list and need no memory of the caller's.
struct D3D12_ROOT_CONSTANTS {
  UINT ShaderRegister;
  UINT RegisterSpace;
  UINT Num32BitValues;
};
// Bound by bare address, which carries no size: nothing stops a shader from reading past the end.
// It works for buffers, not for textures.
struct D3D12_ROOT_DESCRIPTOR {
  UINT ShaderRegister;
  UINT RegisterSpace;
};

// ParameterType selects the union's member. The position in the array of parameters is the number
// that the SetGraphicsRoot and SetComputeRoot calls take, so inserting one renumbers those behind
// it.
struct D3D12_ROOT_PARAMETER {
  D3D12_ROOT_PARAMETER_TYPE ParameterType;
  union {
    D3D12_ROOT_DESCRIPTOR_TABLE DescriptorTable;
    D3D12_ROOT_CONSTANTS Constants;
    D3D12_ROOT_DESCRIPTOR Descriptor;
  };
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

struct D3D12_STATIC_SAMPLER_DESC {
  D3D12_FILTER Filter;
  D3D12_TEXTURE_ADDRESS_MODE AddressU;
  D3D12_TEXTURE_ADDRESS_MODE AddressV;
  D3D12_TEXTURE_ADDRESS_MODE AddressW;
  FLOAT MipLODBias;
  UINT MaxAnisotropy;
  D3D12_COMPARISON_FUNC ComparisonFunc;
  D3D12_STATIC_BORDER_COLOR BorderColor;
  FLOAT MinLOD;
  FLOAT MaxLOD;
  UINT ShaderRegister;
  UINT RegisterSpace;
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

enum D3D12_ROOT_SIGNATURE_FLAGS : int {
  D3D12_ROOT_SIGNATURE_FLAG_NONE = 0,
  // Pipelines that have an input layout need this in their signature. Those that fetch vertices in
  // the shader can do without.
  D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT = 1,
};
COMPAT_FLAGS(D3D12_ROOT_SIGNATURE_FLAGS);

// Goes through D3D12SerializeRootSignature into a blob, whose bytes CreateRootSignature then
// takes. The arrays, and the ranges that their tables point to, must stay alive during the first
// call.
struct D3D12_ROOT_SIGNATURE_DESC {
  UINT NumParameters;
  const D3D12_ROOT_PARAMETER* pParameters;
  UINT NumStaticSamplers;
  const D3D12_STATIC_SAMPLER_DESC* pStaticSamplers;
  D3D12_ROOT_SIGNATURE_FLAGS Flags;
};

// Pipelines.

struct D3D12_SHADER_BYTECODE {
  // Null with a length of 0 for a stage that the pipeline does not use.
  const void* pShaderBytecode;
  SIZE_T BytecodeLength;
};

// Declared for the pointer below alone. Pipelines without stream output leave that null and the
// counts 0.
struct D3D12_SO_DECLARATION_ENTRY;

struct D3D12_STREAM_OUTPUT_DESC {
  const D3D12_SO_DECLARATION_ENTRY* pSODeclaration;
  UINT NumEntries;
  const UINT* pBufferStrides;
  UINT NumStrides;
  UINT RasterizedStream;
};

enum D3D12_BLEND : int {
  D3D12_BLEND_ZERO = 1,
  D3D12_BLEND_ONE = 2,
  D3D12_BLEND_SRC_COLOR = 3,
  D3D12_BLEND_INV_SRC_COLOR = 4,
  D3D12_BLEND_SRC_ALPHA = 5,
  D3D12_BLEND_INV_SRC_ALPHA = 6,
  D3D12_BLEND_DEST_ALPHA = 7,
  D3D12_BLEND_INV_DEST_ALPHA = 8,
  D3D12_BLEND_DEST_COLOR = 9,
  D3D12_BLEND_INV_DEST_COLOR = 10,
  D3D12_BLEND_SRC_ALPHA_SAT = 11,
  D3D12_BLEND_BLEND_FACTOR = 14,
  D3D12_BLEND_INV_BLEND_FACTOR = 15,
  D3D12_BLEND_ALPHA_FACTOR = 20,
  D3D12_BLEND_INV_ALPHA_FACTOR = 21,
};

// SUBTRACT is source minus destination, REV_SUBTRACT the reverse. MIN and MAX compare the plain
// values and ignore the blend factors.
enum D3D12_BLEND_OP : int {
  D3D12_BLEND_OP_ADD = 1,
  D3D12_BLEND_OP_SUBTRACT = 2,
  D3D12_BLEND_OP_REV_SUBTRACT = 3,
  D3D12_BLEND_OP_MIN = 4,
  D3D12_BLEND_OP_MAX = 5,
};

enum D3D12_LOGIC_OP : int {
  D3D12_LOGIC_OP_CLEAR = 0,
  D3D12_LOGIC_OP_NOOP = 4,
};

// Has no COMPAT_FLAGS, so RED | GREEN is the int 3. That suits the UINT8 mask of a target, which
// takes it without a cast.
enum D3D12_COLOR_WRITE_ENABLE : int {
  D3D12_COLOR_WRITE_ENABLE_RED = 1,
  D3D12_COLOR_WRITE_ENABLE_GREEN = 2,
  D3D12_COLOR_WRITE_ENABLE_BLUE = 4,
  D3D12_COLOR_WRITE_ENABLE_ALPHA = 8,
  D3D12_COLOR_WRITE_ENABLE_ALL = 15,
};

struct D3D12_RENDER_TARGET_BLEND_DESC {
  BOOL BlendEnable;
  BOOL LogicOpEnable;
  D3D12_BLEND SrcBlend;
  D3D12_BLEND DestBlend;
  D3D12_BLEND_OP BlendOp;
  // The alpha factors may not be those named after a colour, such as SRC_COLOR; the ALPHA ones
  // take their place.
  D3D12_BLEND SrcBlendAlpha;
  D3D12_BLEND DestBlendAlpha;
  D3D12_BLEND_OP BlendOpAlpha;
  D3D12_LOGIC_OP LogicOp;
  // A zeroed mask writes no colour at all, even with blending off.
  UINT8 RenderTargetWriteMask;
};

inline constexpr UINT D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT = 8;

struct D3D12_BLEND_DESC {
  BOOL AlphaToCoverageEnable;
  // While this is FALSE, RenderTarget[0] holds for all eight targets and the other entries are
  // ignored.
  BOOL IndependentBlendEnable;
  D3D12_RENDER_TARGET_BLEND_DESC RenderTarget[D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT];
};

enum D3D12_FILL_MODE : int {
  D3D12_FILL_MODE_WIREFRAME = 2,
  D3D12_FILL_MODE_SOLID = 3,
};

enum D3D12_CULL_MODE : int {
  D3D12_CULL_MODE_NONE = 1,
  D3D12_CULL_MODE_FRONT = 2,
  D3D12_CULL_MODE_BACK = 3,
};

enum D3D12_CONSERVATIVE_RASTERIZATION_MODE : int {
  D3D12_CONSERVATIVE_RASTERIZATION_MODE_OFF = 0,
  D3D12_CONSERVATIVE_RASTERIZATION_MODE_ON = 1,
};

struct D3D12_RASTERIZER_DESC {
  D3D12_FILL_MODE FillMode;
  D3D12_CULL_MODE CullMode;
  // FALSE makes triangles that are clockwise on the screen the front ones, and so decides what
  // CullMode removes.
  BOOL FrontCounterClockwise;
  INT DepthBias;
  FLOAT DepthBiasClamp;
  FLOAT SlopeScaledDepthBias;
  // With FALSE, geometry in front of or behind the depth range is not cut away; its depth is
  // clamped to the viewport's range instead. A zeroed description therefore turns clipping off.
  BOOL DepthClipEnable;
  BOOL MultisampleEnable;
  BOOL AntialiasedLineEnable;
  UINT ForcedSampleCount;
  D3D12_CONSERVATIVE_RASTERIZATION_MODE ConservativeRaster;
};

enum D3D12_DEPTH_WRITE_MASK : int {
  D3D12_DEPTH_WRITE_MASK_ZERO = 0,
  D3D12_DEPTH_WRITE_MASK_ALL = 1,
};

// The two SAT operations stop at the ends and the other two wrap around: 255 stays 255 with
// INCR_SAT and becomes 0 with INCR.
enum D3D12_STENCIL_OP : int {
  D3D12_STENCIL_OP_KEEP = 1,
  D3D12_STENCIL_OP_ZERO = 2,
  D3D12_STENCIL_OP_REPLACE = 3,
  D3D12_STENCIL_OP_INCR_SAT = 4,
  D3D12_STENCIL_OP_DECR_SAT = 5,
  D3D12_STENCIL_OP_INVERT = 6,
  D3D12_STENCIL_OP_INCR = 7,
  D3D12_STENCIL_OP_DECR = 8,
};

// The stencil test comes first. StencilFailOp applies when it fails, StencilDepthFailOp when it
// passes but depth fails, StencilPassOp when both pass.
struct D3D12_DEPTH_STENCILOP_DESC {
  D3D12_STENCIL_OP StencilFailOp;
  D3D12_STENCIL_OP StencilDepthFailOp;
  D3D12_STENCIL_OP StencilPassOp;
  D3D12_COMPARISON_FUNC StencilFunc;
};

// The reference value is not here: a list sets it with OMSetStencilRef. The read mask is applied
// to both the reference and the stored value before they are compared, and the write mask limits
// the bits that an operation changes.
struct D3D12_DEPTH_STENCIL_DESC {
  BOOL DepthEnable;
  D3D12_DEPTH_WRITE_MASK DepthWriteMask;
  D3D12_COMPARISON_FUNC DepthFunc;
  BOOL StencilEnable;
  UINT8 StencilReadMask;
  UINT8 StencilWriteMask;
  D3D12_DEPTH_STENCILOP_DESC FrontFace;
  D3D12_DEPTH_STENCILOP_DESC BackFace;
};

enum D3D12_INPUT_CLASSIFICATION : int {
  D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA = 0,
  D3D12_INPUT_CLASSIFICATION_PER_INSTANCE_DATA = 1,
};

// Places an element right after the one before it in the same slot, aligned if needed: behind
// three floats at 0 the next one is at 12.
inline constexpr UINT D3D12_APPEND_ALIGNED_ELEMENT = 0xFFFFFFFF;

// Matched to the vertex shader's inputs by name and index together; the name goes without a
// number, so TEXCOORD1 is "TEXCOORD" with 1. InstanceDataStepRate is 0 for data per vertex.
struct D3D12_INPUT_ELEMENT_DESC {
  LPCSTR SemanticName;
  UINT SemanticIndex;
  DXGI_FORMAT Format;
  UINT InputSlot;
  UINT AlignedByteOffset;
  D3D12_INPUT_CLASSIFICATION InputSlotClass;
  UINT InstanceDataStepRate;
};

struct D3D12_INPUT_LAYOUT_DESC {
  const D3D12_INPUT_ELEMENT_DESC* pInputElementDescs;
  UINT NumElements;
};

// Has to fit the index format: 0xFFFF for 16 bits, 0xFFFFFFFF for 32. As it is part of the
// pipeline, drawing strips with both formats takes two pipelines.
enum D3D12_INDEX_BUFFER_STRIP_CUT_VALUE : int {
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED = 0,
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF = 1,
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFFFFFF = 2,
};

using D3D12_PRIMITIVE_TOPOLOGY = D3D_PRIMITIVE_TOPOLOGY;

// The coarse kind, fixed in the pipeline. The list sets the exact one, a list or a strip, with
// IASetPrimitiveTopology, and the two must agree. PATCH goes with hull and domain shaders.
enum D3D12_PRIMITIVE_TOPOLOGY_TYPE : int {
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED = 0,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT = 1,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE = 2,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE = 3,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH = 4,
};

struct D3D12_CACHED_PIPELINE_STATE {
  const void* pCachedBlob;
  SIZE_T CachedBlobSizeInBytes;
};

enum D3D12_PIPELINE_STATE_FLAGS : int {
  D3D12_PIPELINE_STATE_FLAG_NONE = 0,
};

// Everything a draw needs that is compiled ahead. Zeroing it does not give usable defaults: blend
// factors, comparison functions, fill and cull modes start above 0. The stages stand in the order
// VS, PS, DS, HS, GS, which designated initializers have to follow.
struct D3D12_GRAPHICS_PIPELINE_STATE_DESC {
  struct ID3D12RootSignature* pRootSignature;
  D3D12_SHADER_BYTECODE VS;
  D3D12_SHADER_BYTECODE PS;
  D3D12_SHADER_BYTECODE DS;
  D3D12_SHADER_BYTECODE HS;
  D3D12_SHADER_BYTECODE GS;
  D3D12_STREAM_OUTPUT_DESC StreamOutput;
  D3D12_BLEND_DESC BlendState;
  // Bits of the samples that may be written. Left at 0 it drops them all and the draw leaves no
  // colour; 0xFFFFFFFF is the usual value.
  UINT SampleMask;
  D3D12_RASTERIZER_DESC RasterizerState;
  D3D12_DEPTH_STENCIL_DESC DepthStencilState;
  D3D12_INPUT_LAYOUT_DESC InputLayout;
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE IBStripCutValue;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE PrimitiveTopologyType;
  // Formats from this index on in RTVFormats must be UNKNOWN. The formats and the sample count
  // must match the targets that are set when the pipeline draws.
  UINT NumRenderTargets;
  DXGI_FORMAT RTVFormats[D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT];
  DXGI_FORMAT DSVFormat;
  DXGI_SAMPLE_DESC SampleDesc;
  UINT NodeMask;
  D3D12_CACHED_PIPELINE_STATE CachedPSO;
  D3D12_PIPELINE_STATE_FLAGS Flags;
};

struct D3D12_COMPUTE_PIPELINE_STATE_DESC {
  ID3D12RootSignature* pRootSignature;
  D3D12_SHADER_BYTECODE CS;
  UINT NodeMask;
  D3D12_CACHED_PIPELINE_STATE CachedPSO;
  D3D12_PIPELINE_STATE_FLAGS Flags;
};

// Commands.

struct D3D12_VIEWPORT {
  FLOAT TopLeftX;
  FLOAT TopLeftY;
  FLOAT Width;
  FLOAT Height;
  FLOAT MinDepth;
  FLOAT MaxDepth;
};
static_assert(sizeof(D3D12_VIEWPORT) == 24);

// The stride is given here, not in the input layout, so one pipeline can draw from buffers with
// different spacing. SizeInBytes counts from BufferLocation, not from the start of the resource.
struct D3D12_VERTEX_BUFFER_VIEW {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  UINT SizeInBytes;
  UINT StrideInBytes;
};
static_assert(sizeof(D3D12_VERTEX_BUFFER_VIEW) == 16);

struct D3D12_INDEX_BUFFER_VIEW {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  UINT SizeInBytes;
  // R16_UINT or R32_UINT, the two widths that indices have.
  DXGI_FORMAT Format;
};
static_assert(sizeof(D3D12_INDEX_BUFFER_VIEW) == 16);

// In sixteenths of a pixel from its centre, from -8 to 7.
struct D3D12_SAMPLE_POSITION {
  INT8 X;
  INT8 Y;
};

enum D3D12_CLEAR_FLAGS : int {
  D3D12_CLEAR_FLAG_DEPTH = 1,
  D3D12_CLEAR_FLAG_STENCIL = 2,
};
COMPAT_FLAGS(D3D12_CLEAR_FLAGS);

enum D3D12_QUERY_HEAP_TYPE : int {
  D3D12_QUERY_HEAP_TYPE_OCCLUSION = 0,
  D3D12_QUERY_HEAP_TYPE_TIMESTAMP = 1,
};

struct D3D12_QUERY_HEAP_DESC {
  D3D12_QUERY_HEAP_TYPE Type;
  UINT Count;
  UINT NodeMask;
};

// OCCLUSION counts the samples that pass, BINARY_OCCLUSION only says 0 or 1. Both resolve to 8
// bytes per query.
enum D3D12_QUERY_TYPE : int {
  D3D12_QUERY_TYPE_OCCLUSION = 0,
  D3D12_QUERY_TYPE_BINARY_OCCLUSION = 1,
};

// A list has the type of its allocator and of the queue that runs it.
enum D3D12_COMMAND_LIST_TYPE : int {
  D3D12_COMMAND_LIST_TYPE_DIRECT = 0,
  D3D12_COMMAND_LIST_TYPE_BUNDLE = 1,
  D3D12_COMMAND_LIST_TYPE_COMPUTE = 2,
  D3D12_COMMAND_LIST_TYPE_COPY = 3,
};

enum D3D12_COMMAND_QUEUE_PRIORITY : int {
  D3D12_COMMAND_QUEUE_PRIORITY_NORMAL = 0,
  D3D12_COMMAND_QUEUE_PRIORITY_HIGH = 100,
  D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME = 10000,
};

enum D3D12_COMMAND_QUEUE_FLAGS : int {
  D3D12_COMMAND_QUEUE_FLAG_NONE = 0,
};

struct D3D12_COMMAND_QUEUE_DESC {
  D3D12_COMMAND_LIST_TYPE Type;
  // A plain number, not the enumeration, though the values of D3D12_COMMAND_QUEUE_PRIORITY are
  // what goes in.
  INT Priority;
  D3D12_COMMAND_QUEUE_FLAGS Flags;
  UINT NodeMask;
};

enum D3D12_FENCE_FLAGS : int {
  D3D12_FENCE_FLAG_NONE = 0,
};

// Features.

enum D3D12_FEATURE : int {
  D3D12_FEATURE_D3D12_OPTIONS = 0,
  D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS = 4,
  D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT = 6,
  D3D12_FEATURE_D3D12_OPTIONS2 = 18,
  D3D12_FEATURE_D3D12_OPTIONS7 = 32,
  D3D12_FEATURE_D3D12_OPTIONS8 = 36,
};

enum D3D12_SHADER_MIN_PRECISION_SUPPORT : int { D3D12_SHADER_MIN_PRECISION_SUPPORT_NONE = 0 };
enum D3D12_TILED_RESOURCES_TIER : int {
  D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED = 0,
  D3D12_TILED_RESOURCES_TIER_1 = 1,
};
enum D3D12_RESOURCE_BINDING_TIER : int {
  D3D12_RESOURCE_BINDING_TIER_1 = 1,
  D3D12_RESOURCE_BINDING_TIER_2 = 2,
  D3D12_RESOURCE_BINDING_TIER_3 = 3,
};
enum D3D12_CONSERVATIVE_RASTERIZATION_TIER : int {
  D3D12_CONSERVATIVE_RASTERIZATION_TIER_NOT_SUPPORTED = 0,
};
enum D3D12_CROSS_NODE_SHARING_TIER : int { D3D12_CROSS_NODE_SHARING_TIER_NOT_SUPPORTED = 0 };
enum D3D12_RESOURCE_HEAP_TIER : int { D3D12_RESOURCE_HEAP_TIER_1 = 1 };

struct D3D12_FEATURE_DATA_D3D12_OPTIONS {
  BOOL DoublePrecisionFloatShaderOps;
  BOOL OutputMergerLogicOp;
  D3D12_SHADER_MIN_PRECISION_SUPPORT MinPrecisionSupport;
  D3D12_TILED_RESOURCES_TIER TiledResourcesTier;
  // Under tier 1 the device allows no descriptor ranges without end, so bindless tables need a
  // higher one. Tests get this answer with DeviceFaults::binding_tier_1.
  D3D12_RESOURCE_BINDING_TIER ResourceBindingTier;
  BOOL PSSpecifiedStencilRefSupported;
  BOOL TypedUAVLoadAdditionalFormats;
  BOOL ROVsSupported;
  D3D12_CONSERVATIVE_RASTERIZATION_TIER ConservativeRasterizationTier;
  UINT MaxGPUVirtualAddressBitsPerResource;
  BOOL StandardSwizzle64KBSupported;
  D3D12_CROSS_NODE_SHARING_TIER CrossNodeSharingTier;
  BOOL CrossAdapterRowMajorTextureSupported;
  BOOL VPAndRTArrayIndexFromAnyShaderFeedingRasterizerSupportedWithoutGSEmulation;
  D3D12_RESOURCE_HEAP_TIER ResourceHeapTier;
};

enum D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER : int {
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER_NOT_SUPPORTED = 0,
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS2 {
  BOOL DepthBoundsTestSupported;
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER ProgrammableSamplePositionsTier;
};

enum D3D12_MESH_SHADER_TIER : int { D3D12_MESH_SHADER_TIER_NOT_SUPPORTED = 0 };
enum D3D12_SAMPLER_FEEDBACK_TIER : int { D3D12_SAMPLER_FEEDBACK_TIER_NOT_SUPPORTED = 0 };

struct D3D12_FEATURE_DATA_D3D12_OPTIONS7 {
  D3D12_MESH_SHADER_TIER MeshShaderTier;
  D3D12_SAMPLER_FEEDBACK_TIER SamplerFeedbackTier;
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS8 {
  BOOL UnalignedBlockTexturesSupported;
};

struct D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT {
  // As a power of two: 40 bits allow a resource of 1 TiB, which for a reserved buffer is address
  // space, not memory.
  UINT MaxGPUVirtualAddressBitsPerResource;
  UINT MaxGPUVirtualAddressBitsPerProcess;
};

enum D3D12_MULTISAMPLE_QUALITY_LEVEL_FLAGS : int {
  D3D12_MULTISAMPLE_QUALITY_LEVELS_FLAG_NONE = 0,
};

// Goes both ways: the caller fills in the format, the sample count and the flags, and the device
// answers in NumQualityLevels. 0 there means that the combination is not supported.
struct D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS {
  DXGI_FORMAT Format;
  UINT SampleCount;
  D3D12_MULTISAMPLE_QUALITY_LEVEL_FLAGS Flags;
  UINT NumQualityLevels;
};

// Interfaces.

struct ID3D12Object : IUnknown {
  virtual HRESULT SetName(LPCWSTR name) = 0;
};
COMPAT_INTERFACE_ID(ID3D12Object);

struct ID3D12DeviceChild : ID3D12Object {};
COMPAT_INTERFACE_ID(ID3D12DeviceChild);

struct ID3D12RootSignature : ID3D12DeviceChild {};
COMPAT_INTERFACE_ID(ID3D12RootSignature);

struct ID3D12Pageable : ID3D12DeviceChild {};
COMPAT_INTERFACE_ID(ID3D12Pageable);

struct ID3D12Heap : ID3D12Pageable {};
COMPAT_INTERFACE_ID(ID3D12Heap);

struct ID3D12Resource : ID3D12Pageable {
  // The read range is a promise by the caller about what it will read, not a limit on the pointer,
  // which is to the start of the subresource whatever the range.
  virtual HRESULT Map(UINT subresource, const D3D12_RANGE* read_range, void** data) = 0;
  virtual void Unmap(UINT subresource, const D3D12_RANGE* written_range) = 0;
  virtual D3D12_RESOURCE_DESC GetDesc() = 0;
  // For buffers. Views and root descriptors add byte offsets to it; textures are reached through
  // descriptors instead.
  virtual D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() = 0;
};
COMPAT_INTERFACE_ID(ID3D12Resource);

struct ID3D12CommandAllocator : ID3D12Pageable {
  // Gives back the memory of the commands recorded with it, so the queue must be through with
  // those lists: signal a fence after them and wait for its value first. A strict device reports a
  // reset that comes too early.
  virtual HRESULT Reset() = 0;
};
COMPAT_INTERFACE_ID(ID3D12CommandAllocator);

struct ID3D12Fence : ID3D12Pageable {
  // Work is done once this is at least the value signalled after it, so compare with >=, not ==.
  // After a loss of the device, fences have reached every value, and a wait that ended does not
  // prove that the work was done.
  virtual UINT64 GetCompletedValue() = 0;
  // Without an event it waits itself.
  virtual HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) = 0;
};
COMPAT_INTERFACE_ID(ID3D12Fence);

struct ID3D12PipelineState : ID3D12Pageable {};
COMPAT_INTERFACE_ID(ID3D12PipelineState);

struct ID3D12DescriptorHeap : ID3D12Pageable {
  virtual D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() = 0;
  // Means something for shader-visible heaps only.
  virtual D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() = 0;
};
COMPAT_INTERFACE_ID(ID3D12DescriptorHeap);

struct ID3D12QueryHeap : ID3D12Pageable {};
COMPAT_INTERFACE_ID(ID3D12QueryHeap);

struct ID3D12CommandList : ID3D12DeviceChild {};
COMPAT_INTERFACE_ID(ID3D12CommandList);

struct ID3D12GraphicsCommandList : ID3D12CommandList {
  // Recording calls return nothing, so their errors come out here. A list whose Close failed must
  // not be executed.
  virtual HRESULT Close() = 0;
  // Needs a closed list. Unlike its allocator, a list may be reset right after it was submitted.
  // Bindings and other state do not carry over and have to be set again; the initial pipeline may
  // be null.
  virtual HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) = 0;
  virtual void DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                             UINT start_instance) = 0;
  // base_vertex is added to each index after it is read and may be negative: index 5 with base 100
  // fetches vertex 105.
  virtual void DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                                    INT base_vertex, UINT start_instance) = 0;
  virtual void Dispatch(UINT x, UINT y, UINT z) = 0;
  virtual void CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                                ID3D12Resource* source, UINT64 source_offset, UINT64 size) = 0;
  // A null box copies the whole source subresource. x, y and z are the corner in the destination.
  virtual void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y,
                                 UINT z, const D3D12_TEXTURE_COPY_LOCATION* source,
                                 const D3D12_BOX* source_box) = 0;
  virtual void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) = 0;
  virtual void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) = 0;
  virtual void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) = 0;
  virtual void RSSetScissorRects(UINT count, const D3D12_RECT* rects) = 0;
  virtual void OMSetBlendFactor(const FLOAT factor[4]) = 0;
  virtual void OMSetStencilRef(UINT reference) = 0;
  virtual void SetPipelineState(ID3D12PipelineState* state) = 0;
  virtual void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) = 0;
  // Replaces the heaps set before, at most one of each visible type. So both have to be passed
  // together, and tables set under other heaps have to be set again.
  virtual void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) = 0;
  // Compute and graphics keep separate signatures and arguments. Changing to a different signature
  // voids the arguments of that side, so it comes before the calls that set them.
  virtual void SetComputeRootSignature(ID3D12RootSignature* signature) = 0;
  virtual void SetGraphicsRootSignature(ID3D12RootSignature* signature) = 0;
  virtual void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) = 0;
  virtual void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) = 0;
  // count and first are in 32-bit values: 4 values from 8 on replace bytes 32 to 47 and leave the
  // others.
  virtual void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                            UINT first) = 0;
  virtual void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                             UINT first) = 0;
  virtual void SetComputeRootConstantBufferView(UINT parameter,
                                                D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootConstantBufferView(UINT parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetComputeRootShaderResourceView(UINT parameter,
                                                D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootShaderResourceView(UINT parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetComputeRootUnorderedAccessView(UINT parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootUnorderedAccessView(UINT parameter,
                                                  D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) = 0;
  virtual void IASetVertexBuffers(UINT first_slot, UINT count,
                                  const D3D12_VERTEX_BUFFER_VIEW* views) = 0;
  // With is_one_range, targets points to a single handle and the remaining ones follow it in its
  // heap. Without it, targets is an array of count handles, which may be scattered.
  virtual void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets,
                                  BOOL is_one_range,
                                  const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) = 0;
  // With a count of 0 the whole view is cleared. Leaving out a flag keeps that part: DEPTH alone
  // does not touch stencil.
  virtual void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags,
                                     FLOAT depth, UINT8 stencil, UINT count,
                                     const D3D12_RECT* rects) = 0;
  virtual void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT color[4],
                                     UINT count, const D3D12_RECT* rects) = 0;
  // Takes two handles to the same view: one in the shader-visible heap that is set, and one in a
  // heap that is not visible, from which the processor can read. The values are stored as bits,
  // without conversion to the format.
  virtual void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE visible_view,
                                            D3D12_CPU_DESCRIPTOR_HANDLE view,
                                            ID3D12Resource* resource, const UINT values[4],
                                            UINT count, const D3D12_RECT* rects) = 0;
  // Must be closed by EndQuery with the same heap, type and index in the same list; a strict
  // device reports a query left open at the list's end.
  virtual void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) = 0;
  virtual void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) = 0;
  // Writes the results into a buffer, at a multiple of 8. The processor can read them from a
  // readback heap once a fence shows that the list is done.
  virtual void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first,
                                UINT count, ID3D12Resource* destination, UINT64 offset) = 0;
  virtual void SetMarker(UINT metadata, const void* data, UINT size) = 0;
  virtual void BeginEvent(UINT metadata, const void* data, UINT size) = 0;
  virtual void EndEvent() = 0;
};
COMPAT_INTERFACE_ID(ID3D12GraphicsCommandList);

// Lists here do not have it, as sample positions are fixed.
struct ID3D12GraphicsCommandList1 : ID3D12GraphicsCommandList {
  virtual void SetSamplePositions(UINT samples_per_pixel, UINT pixel_count,
                                  D3D12_SAMPLE_POSITION* positions) = 0;
};
COMPAT_INTERFACE_ID(ID3D12GraphicsCommandList1);

struct ID3D12CommandQueue : ID3D12Pageable {
  // Runs two sequences side by side, tiles of the resource and tiles of the heap, and pairs them
  // in order; both must have the same total. One region of 8 tiles with ranges of 3 from heap tile
  // 0 and 5 from heap tile 10 puts its tile 2 on 2 and its tile 3 on 10.
  virtual void UpdateTileMappings(ID3D12Resource* resource, UINT region_count,
                                  const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                                  const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                                  UINT range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                                  const UINT* heap_range_starts, const UINT* range_tile_counts,
                                  D3D12_TILE_MAPPING_FLAGS flags) = 0;
  virtual void ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) = 0;
  // Takes its place behind the lists submitted so far, and the fence gets the value when they are
  // done. Use rising values, or a wait could be met by earlier work.
  virtual HRESULT Signal(ID3D12Fence* fence, UINT64 value) = 0;
};
COMPAT_INTERFACE_ID(ID3D12CommandQueue);

struct ID3D12Device : ID3D12Object {
  virtual HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* description, REFIID id,
                                     void** queue) = 0;
  virtual HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id,
                                         void** allocator) = 0;
  virtual HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description,
                                              REFIID id, void** state) = 0;
  virtual HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description,
                                             REFIID id, void** state) = 0;
  // The new list is already recording. It must be closed before its first Reset, and an allocator
  // serves one recording list at a time.
  virtual HRESULT CreateCommandList(UINT node_mask, D3D12_COMMAND_LIST_TYPE type,
                                    ID3D12CommandAllocator* allocator,
                                    ID3D12PipelineState* initial_state, REFIID id, void** list) = 0;
  virtual HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) = 0;
  virtual HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id,
                                       void** heap) = 0;
  virtual UINT GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
  virtual HRESULT CreateRootSignature(UINT node_mask, const void* blob, SIZE_T size, REFIID id,
                                      void** signature) = 0;
  // Writes the descriptor at once, and returns nothing that would tell of an error. With a null
  // resource the description is needed, and shaders then read zeros.
  virtual void CreateShaderResourceView(ID3D12Resource* resource,
                                        const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                                        D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                         const D3D12_UNORDERED_ACCESS_VIEW_DESC* description,
                                         D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateRenderTargetView(ID3D12Resource* resource,
                                      const D3D12_RENDER_TARGET_VIEW_DESC* description,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateDepthStencilView(ID3D12Resource* resource,
                                      const D3D12_DEPTH_STENCIL_VIEW_DESC* description,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateSampler(const D3D12_SAMPLER_DESC* description,
                             D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  // Copies count adjacent descriptors. The source must lie in a heap that is not shader-visible,
  // since visible ones may be slow or impossible for the processor to read.
  virtual void CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                     D3D12_CPU_DESCRIPTOR_HANDLE source,
                                     D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
  virtual D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(
      UINT visible_mask, UINT count, const D3D12_RESOURCE_DESC* descriptions) = 0;
  // Makes the resource together with memory of its own. The initial state is GENERIC_READ in an
  // upload heap and COPY_DEST in a readback heap. The clear value is for targets and depth
  // buffers, and null for others.
  virtual HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                          D3D12_HEAP_FLAGS heap_flags,
                                          const D3D12_RESOURCE_DESC* description,
                                          D3D12_RESOURCE_STATES initial_state,
                                          const D3D12_CLEAR_VALUE* clear_value, REFIID id,
                                          void** resource) = 0;
  virtual HRESULT CreateHeap(const D3D12_HEAP_DESC* description, REFIID id, void** heap) = 0;
  // Reserves addresses without memory. UpdateTileMappings has to put heap tiles under the parts
  // that are used.
  virtual HRESULT CreateReservedResource(const D3D12_RESOURCE_DESC* description,
                                         D3D12_RESOURCE_STATES initial_state,
                                         const D3D12_CLEAR_VALUE* clear_value, REFIID id,
                                         void** resource) = 0;
  virtual HRESULT CreateFence(UINT64 initial_value, D3D12_FENCE_FLAGS flags, REFIID id,
                              void** fence) = 0;
  // S_OK while the device works, afterwards the reason for its loss. Calls that fail with a
  // general error can be told apart by asking here.
  virtual HRESULT GetDeviceRemovedReason() = 0;
  // Any of the results may be null.
  virtual void GetCopyableFootprints(const D3D12_RESOURCE_DESC* description, UINT first_subresource,
                                     UINT subresource_count, UINT64 base_offset,
                                     D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                                     UINT64* row_sizes, UINT64* total_size) = 0;
  virtual HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* description, REFIID id,
                                  void** heap) = 0;
};
COMPAT_INTERFACE_ID(ID3D12Device);

// Reports about a lost device, which no device here gives.

enum D3D12_DRED_ENABLEMENT : int {
  D3D12_DRED_ENABLEMENT_SYSTEM_CONTROLLED = 0,
  D3D12_DRED_ENABLEMENT_FORCED_OFF = 1,
  D3D12_DRED_ENABLEMENT_FORCED_ON = 2,
};

enum D3D12_AUTO_BREADCRUMB_OP : int {
  D3D12_AUTO_BREADCRUMB_OP_SETMARKER = 0,
};

// One list's progress, linked to the next by pNext. pCommandHistory has BreadcrumbCount
// operations, and the number behind pLastBreadcrumbValue says how many were completed: with 7 of
// 10, the trouble lies at entry 7 or after it. Equal numbers mean that the list finished.
struct D3D12_AUTO_BREADCRUMB_NODE {
  const char* pCommandListDebugNameA;
  const WCHAR* pCommandListDebugNameW;
  const char* pCommandQueueDebugNameA;
  const WCHAR* pCommandQueueDebugNameW;
  ID3D12GraphicsCommandList* pCommandList;
  ID3D12CommandQueue* pCommandQueue;
  UINT32 BreadcrumbCount;
  const UINT32* pLastBreadcrumbValue;
  const D3D12_AUTO_BREADCRUMB_OP* pCommandHistory;
  const D3D12_AUTO_BREADCRUMB_NODE* pNext;
};

struct D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT {
  const D3D12_AUTO_BREADCRUMB_NODE* pHeadAutoBreadcrumbNode;
};

// Stays opaque here: code can test the pointers below for null, but not walk the nodes.
struct D3D12_DRED_ALLOCATION_NODE;

struct D3D12_DRED_PAGE_FAULT_OUTPUT {
  D3D12_GPU_VIRTUAL_ADDRESS PageFaultVA;
  const D3D12_DRED_ALLOCATION_NODE* pHeadExistingAllocationNode;
  const D3D12_DRED_ALLOCATION_NODE* pHeadRecentFreedAllocationNode;
};

// Takes effect for devices created later, so it is set before D3D12CreateDevice.
struct ID3D12DeviceRemovedExtendedDataSettings : IUnknown {
  virtual void SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
  virtual void SetPageFaultEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
};
COMPAT_INTERFACE_ID(ID3D12DeviceRemovedExtendedDataSettings);

struct ID3D12DeviceRemovedExtendedData : IUnknown {
  virtual HRESULT GetAutoBreadcrumbsOutput(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT* output) = 0;
  virtual HRESULT GetPageFaultAllocationOutput(D3D12_DRED_PAGE_FAULT_OUTPUT* output) = 0;
};
COMPAT_INTERFACE_ID(ID3D12DeviceRemovedExtendedData);

// Functions of the library. Programs find them by name, too.

// With a null pointer for the device it only answers whether there could be one: S_FALSE.
HRESULT D3D12CreateDevice(IUnknown* adapter, D3D_FEATURE_LEVEL minimum_level, REFIID id,
                          void** device);
HRESULT D3D12GetDebugInterface(REFIID id, void** debug);
// On success the bytes are in blob; on failure error may hold a text that says why. The caller
// releases whichever it gets.
HRESULT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* description,
                                    D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob,
                                    ID3DBlob** error);

using PFN_D3D12_CREATE_DEVICE = decltype(&D3D12CreateDevice);
using PFN_D3D12_GET_DEBUG_INTERFACE = decltype(&D3D12GetDebugInterface);
using PFN_D3D12_SERIALIZE_ROOT_SIGNATURE = decltype(&D3D12SerializeRootSignature);
