/*
 * Turns root signatures into a flat string of words and back, checks them, and finds which root
 * parameter or static sampler feeds a shader's registers. Serialising and creating share one path:
 * ReadContent parses the bytes into a Content, then Check fills in what they leave open, namely
 * appended table offsets, the places of constants and ready-made samplers. The RootSignature keeps
 * the bytes as they came beside the completed parameters, since IsLike compares the former and
 * Find searches the latter. Find relies on Check having run, because it takes the offsets and
 * sizes of ranges as final.
 */
#include "root_signature.h"

#include <algorithm>
#include <cstring>

#include "d3d12/blob.h"
#include "d3d12/report.h"

namespace compat::d3d12 {
namespace {

// The serialised form: this word, then everything in the order of the description, a word each.
constexpr uint32_t kSignature = 0x31534752;

// What the bytes say, in a form that Check may still complete. RootSignature::Create then moves
// both vectors into the object.
struct Content {
  std::vector<RootParameter> parameters;
  std::vector<StaticSampler> static_samplers;
};

// Each part of variable length follows its count, which is how ReadContent knows where it ends, so
// the two have to change together. A table with one range takes 2 + 1 + 5 words, any other
// parameter 5.
std::string Serialize(const D3D12_ROOT_SIGNATURE_DESC& description) {
  std::string bytes;
  const auto add = [&](const auto& value) {
    static_assert(sizeof value % sizeof(uint32_t) == 0);
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  add(kSignature);
  add(description.Flags);
  add(description.NumParameters);
  add(description.NumStaticSamplers);
  for (UINT i = 0; i < description.NumParameters; ++i) {
    const D3D12_ROOT_PARAMETER& parameter = description.pParameters[i];
    add(parameter.ParameterType);
    add(parameter.ShaderVisibility);
    if (parameter.ParameterType == D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
      const D3D12_ROOT_DESCRIPTOR_TABLE& table = parameter.DescriptorTable;
      add(table.NumDescriptorRanges);
      for (UINT j = 0; j < table.NumDescriptorRanges; ++j) add(table.pDescriptorRanges[j]);
    } else {
      // Constants and single descriptors share a union, and both begin with the register and its
      // space, so reading them through Constants serves either kind.
      add(parameter.Constants.ShaderRegister);
      add(parameter.Constants.RegisterSpace);
      const bool has_constants =
          parameter.ParameterType == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
      // A single descriptor has no third member to read. The 0 keeps all parameters but tables at
      // the same length.
      add(has_constants ? parameter.Constants.Num32BitValues : 0u);
    }
  }
  for (UINT i = 0; i < description.NumStaticSamplers; ++i) add(description.pStaticSamplers[i]);
  return bytes;
}

// Walks over bytes that it doesn't own, which have to outlive it. Values are copied out with
// memcpy because the caller's blob need not be aligned for them.
class Reader {
 public:
  Reader(const void* bytes, size_t size) : next_(static_cast<const char*>(bytes)), left_(size) {}

  template <typename T>
  bool Read(T& value) {
    // A failed read moves nothing and leaves the value as it was.
    if (left_ < sizeof value) return false;
    std::memcpy(&value, next_, sizeof value);
    next_ += sizeof value;
    left_ -= sizeof value;
    return true;
  }
  size_t left() const { return left_; }

 private:
  const char* next_;
  size_t left_;
};

bool ReadParameter(Reader& reader, RootParameter& parameter) {
  uint32_t count = 0;
  if (!reader.Read(parameter.type) || !reader.Read(parameter.visibility)) return false;
  if (parameter.type != D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
    return reader.Read(parameter.shader_register) && reader.Read(parameter.space) &&
           reader.Read(parameter.constant_count);
  }
  // The count comes from the blob, so it is held against the bytes that are left before any memory
  // is taken for it. Dividing these, rather than multiplying the count, can't overflow.
  if (!reader.Read(count) || count > reader.left() / sizeof(D3D12_DESCRIPTOR_RANGE)) return false;
  parameter.ranges.resize(count);
  // The check above has made sure of the bytes for all ranges, so the results of these reads need
  // no look.
  for (D3D12_DESCRIPTOR_RANGE& range : parameter.ranges) reader.Read(range);
  return true;
}

bool ReadContent(const void* blob, size_t size, Content& content) {
  Reader reader(blob, size);
  uint32_t signature = 0;
  uint32_t flags = 0;
  uint32_t parameter_count = 0;
  uint32_t sampler_count = 0;
  // The null check has to come before the first read. Each parameter costs at least one word, so a
  // count above kMostRootWords could never pass Check and is refused before the resize.
  if (!blob || !reader.Read(signature) || signature != kSignature || !reader.Read(flags) ||
      !reader.Read(parameter_count) || !reader.Read(sampler_count) ||
      parameter_count > kMostRootWords) {
    return false;
  }
  content.parameters.resize(parameter_count);
  for (RootParameter& parameter : content.parameters) {
    if (!ReadParameter(reader, parameter)) return false;
  }
  if (sampler_count > reader.left() / sizeof(D3D12_STATIC_SAMPLER_DESC)) return false;
  content.static_samplers.resize(sampler_count);
  for (StaticSampler& sampler : content.static_samplers) reader.Read(sampler.description);
  // Bytes left over mean that this is not what Serialize writes.
  return reader.left() == 0;
}

// The last register is included: 3 registers from 5 on end at 7. A count of ~0u means no end, and
// a sum that would wrap also stops at ~0u. A count of 0 would give the register before the first,
// so CheckTable refuses it beforehand.
uint32_t LastRegister(uint32_t first, uint32_t count) {
  return count == ~0u || count > ~0u - first ? ~0u : first + count - 1;
}

// Completes the offsets of the ranges.
std::string CheckTable(RootParameter& table) {
  uint64_t next_offset = 0;
  bool is_endless = false;
  if (table.ranges.empty()) return "a table without ranges";
  for (D3D12_DESCRIPTOR_RANGE& range : table.ranges) {
    if (range.RangeType < 0 || range.RangeType > D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER) {
      return "a range of an unknown type";
    }
    if (range.NumDescriptors == 0) return "a range without descriptors";
    // Samplers live in a descriptor heap of their own, so one table can't point at both kinds.
    // Comparing with the first range is enough to find a mixture.
    if ((range.RangeType == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER) !=
        (table.ranges[0].RangeType == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER)) {
      return "samplers and views in one table";
    }
    // Appended ranges start where the one before them ends: with 4 and then 2 descriptors they get
    // offsets 0 and 4, and a third would get 6. Behind a range without end there is no such place,
    // though an explicit offset is still accepted there.
    if (range.OffsetInDescriptorsFromTableStart == D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND) {
      if (is_endless) return "a range after one without end";
      range.OffsetInDescriptorsFromTableStart = static_cast<UINT>(next_offset);
    }
    is_endless = range.NumDescriptors == ~0u;
    next_offset = uint64_t{range.OffsetInDescriptorsFromTableStart} + range.NumDescriptors;
  }
  return {};
}

// A run of registers, both ends included, that one parameter or static sampler claims for the
// stages that see it.
struct Registers {
  D3D12_DESCRIPTOR_RANGE_TYPE type;
  uint32_t space;
  uint32_t first;
  uint32_t last;
  D3D12_SHADER_VISIBILITY visibility;

  // Registers clash only if some stage sees both. Registers 0 to 3 for the vertex shader and 2 for
  // the pixel shader are fine, but not once either is visible to all stages.
  bool Overlaps(const Registers& other) const {
    return type == other.type && space == other.space && first <= other.last &&
           other.first <= last &&
           (visibility == other.visibility || visibility == D3D12_SHADER_VISIBILITY_ALL ||
            other.visibility == D3D12_SHADER_VISIBILITY_ALL);
  }
};

// Constants are read by shaders as a constant buffer, so they share its registers and fall under
// the default. So would tables, which is why callers sort those out first.
D3D12_DESCRIPTOR_RANGE_TYPE RangeTypeOf(D3D12_ROOT_PARAMETER_TYPE type) {
  switch (type) {
    case D3D12_ROOT_PARAMETER_TYPE_SRV:
      return D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
    case D3D12_ROOT_PARAMETER_TYPE_UAV:
      return D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
    default:
      return D3D12_DESCRIPTOR_RANGE_TYPE_CBV;
  }
}

// What is wrong with the signature, or nothing. Completes its fields.
std::string Check(Content& content) {
  uint32_t words = 0;
  uint32_t constants = 0;
  std::vector<Registers> taken;
  std::string fault;
  const auto take = [&](const Registers& registers) {
    for (const Registers& other : taken) {
      if (other.Overlaps(registers)) {
        fault = "register " + std::to_string(registers.first) + " of space " +
                std::to_string(registers.space) + " given twice";
      }
    }
    taken.push_back(registers);
  };
  for (RootParameter& parameter : content.parameters) {
    if (parameter.visibility < 0 || parameter.visibility > D3D12_SHADER_VISIBILITY_PIXEL) {
      return "a parameter for an unknown stage";
    }
    switch (parameter.type) {
      case D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE:
        fault = CheckTable(parameter);
        if (!fault.empty()) return fault;
        for (const D3D12_DESCRIPTOR_RANGE& range : parameter.ranges) {
          take({range.RangeType, range.RegisterSpace, range.BaseShaderRegister,
                LastRegister(range.BaseShaderRegister, range.NumDescriptors),
                parameter.visibility});
        }
        ++words;
        break;
      case D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS:
        // A count of 0 wraps round to the largest number, so this one comparison refuses 0 as well
        // as everything above 64.
        if (parameter.constant_count - 1 >= kMostRootWords) return "a wrong number of constants";
        // The constants of all parameters lie in one array, in the order of the parameters: after
        // one with 4 constants the next begins at 4. ShaderResources::FindConstantBuffer cuts its
        // span from there.
        parameter.first_constant = constants;
        constants += parameter.constant_count;
        words += parameter.constant_count;
        break;
      case D3D12_ROOT_PARAMETER_TYPE_CBV:
      case D3D12_ROOT_PARAMETER_TYPE_SRV:
      case D3D12_ROOT_PARAMETER_TYPE_UAV:
        // An address has 64 bits and so costs two words, where a table costs one and a constant
        // one each.
        words += 2;
        break;
      default:
        return "a parameter of an unknown type";
    }
    if (parameter.type != D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
      take({RangeTypeOf(parameter.type), parameter.space, parameter.shader_register,
            parameter.shader_register, parameter.visibility});
    }
  }
  for (StaticSampler& sampler : content.static_samplers) {
    const D3D12_STATIC_SAMPLER_DESC& from = sampler.description;
    take({D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, from.RegisterSpace, from.ShaderRegister,
          from.ShaderRegister, from.ShaderVisibility});
    // Static samplers only have three border colours to choose from. Transparent black becomes 0,
    // 0, 0, 0, opaque black 0, 0, 0, 1 and opaque white four ones.
    const float color = from.BorderColor == D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE;
    const float alpha = from.BorderColor != D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK;
    sampler.sampler = MakeSampler({from.Filter,
                                   from.AddressU,
                                   from.AddressV,
                                   from.AddressW,
                                   from.MipLODBias,
                                   from.MaxAnisotropy,
                                   from.ComparisonFunc,
                                   {color, color, color, alpha},
                                   from.MinLOD,
                                   from.MaxLOD});
  }
  // Two tables, one address and 16 constants make 2 + 2 + 16 = 20 words. Static samplers cost
  // nothing. Adding up first can't overflow, as at most 64 parameters bring at most 64 words each.
  if (words > kMostRootWords) return "more than 64 words";
  return fault;
}

// Parameters other than tables have no ranges and so never count here.
bool HasEndlessRange(const RootParameter& parameter) {
  return std::ranges::any_of(parameter.ranges, [](const D3D12_DESCRIPTOR_RANGE& range) {
    return range.NumDescriptors == ~0u;
  });
}

}  // namespace

HRESULT RootSignature::Create(const void* blob, SIZE_T size, const DeviceFaults& faults, REFIID id,
                              void** signature) {
  Content content;
  if (!ReadContent(blob, size, content)) {
    return Refuse(E_INVALIDARG, "CreateRootSignature: no serialised signature");
  }
  if (const std::string fault = Check(content); !fault.empty()) {
    return Refuse(E_INVALIDARG, "CreateRootSignature: %s", fault.c_str());
  }
  if (faults.binding_tier_1 && std::ranges::any_of(content.parameters, HasEndlessRange)) {
    return Refuse(E_INVALIDARG, "CreateRootSignature: a range without end at binding tier 1");
  }
  // The blob is stored as given, without the offsets that Check has filled in. An appended range
  // and the same one with its offset written out are therefore not alike to IsLike.
  return HandOut(
      new RootSignature(std::string(static_cast<const char*>(blob), size),
                        std::move(content.parameters), std::move(content.static_samplers)),
      id, signature);
}

// All the registers asked for have to come from a single source; a run that spans two ranges finds
// none. Parameters are searched in order and the first match wins.
RegisterSource RootSignature::Find(D3D12_DESCRIPTOR_RANGE_TYPE type, uint32_t first, uint32_t last,
                                   uint32_t space, D3D12_SHADER_VISIBILITY stage) const {
  const auto sees = [&](D3D12_SHADER_VISIBILITY visibility) {
    return visibility == D3D12_SHADER_VISIBILITY_ALL || visibility == stage;
  };
  for (size_t i = 0; i < parameters_.size(); ++i) {
    const RootParameter& parameter = parameters_[i];
    // Fits, as ReadContent lets no more than 64 parameters through.
    const auto number = static_cast<uint8_t>(i);
    if (!sees(parameter.visibility)) continue;
    for (const D3D12_DESCRIPTOR_RANGE& range : parameter.ranges) {
      if (range.RangeType == type && range.RegisterSpace == space &&
          range.BaseShaderRegister <= first &&
          last <= LastRegister(range.BaseShaderRegister, range.NumDescriptors)) {
        // The caller gets the start of the range, not of the registers it asked for. With a range
        // from register 4 at offset 10, register 5 is the descriptor at 10 + (5 - 4) = 11.
        return {RegisterSource::Kind::kTable, number, range.BaseShaderRegister,
                range.OffsetInDescriptorsFromTableStart};
      }
    }
    // Constants and addresses feed just one register, so a longer run can't match them.
    if (parameter.type != D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE &&
        RangeTypeOf(parameter.type) == type && parameter.space == space &&
        parameter.shader_register == first && first == last) {
      const bool has_constants = parameter.type == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
      return {has_constants ? RegisterSource::Kind::kConstants : RegisterSource::Kind::kAddress,
              number, first};
    }
  }
  for (size_t i = 0; i < static_samplers_.size(); ++i) {
    const D3D12_STATIC_SAMPLER_DESC& sampler = static_samplers_[i].description;
    if (type == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER && sees(sampler.ShaderVisibility) &&
        sampler.RegisterSpace == space && sampler.ShaderRegister == first && first == last) {
      return {RegisterSource::Kind::kStaticSampler, static_cast<uint8_t>(i), first};
    }
  }
  return {};
}

}  // namespace compat::d3d12

HRESULT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* description,
                                    D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob,
                                    ID3DBlob** error) {
  using namespace compat::d3d12;
  // Cleared before anything can fail, so that callers never find an old pointer after an error.
  if (blob) *blob = nullptr;
  if (error) *error = nullptr;
  if (!description || !blob || version != D3D_ROOT_SIGNATURE_VERSION_1) return E_INVALIDARG;
  std::string bytes = Serialize(*description);
  Content content;
  // The fresh bytes take the same way as in RootSignature::Create, so faults show up here already.
  // Only the number of parameters can make ReadContent refuse what Serialize wrote. Check
  // completes the copy in content and leaves the bytes alone.
  std::string fault =
      ReadContent(bytes.data(), bytes.size(), content) ? Check(content) : "too many parameters";
  if (!fault.empty()) {
    if (error) *error = new Blob(fault);
    return Refuse(E_INVALIDARG, "D3D12SerializeRootSignature: %s", fault.c_str());
  }
  *blob = new Blob(std::move(bytes));
  return S_OK;
}
