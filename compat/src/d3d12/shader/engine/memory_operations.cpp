// Operations on buffers, arrays and textures; build_memory.cpp lays out their operands. They go
// through the running lanes one by one and leave the others' registers alone.
#include "memory_operands.h"

#include <immintrin.h>

#include <bit>
#include <cstring>

namespace compat::shader {
namespace {

template <typename Function>
void ForEachLane(LaneMask lanes, Function function) {
  for (; lanes; lanes &= lanes - 1) function(std::countr_zero(lanes));
}

// Other threads may work on the same memory; what they see is their shaders' business.
uint32_t ReadWord(const uint8_t* address) {
  return __atomic_load_n(reinterpret_cast<const uint32_t*>(address), __ATOMIC_RELAXED);
}
void WriteWord(uint8_t* address, uint32_t value) {
  __atomic_store_n(reinterpret_cast<uint32_t*>(address), value, __ATOMIC_RELAXED);
}

// The word of a raw buffer, or null outside of it.
uint8_t* WordAt(const BufferView& view, uint32_t address, uint32_t component) {
  const uint64_t offset = uint64_t{address & ~3u} + component * 4;
  return offset + 4 <= view.size ? view.data + offset : nullptr;
}

uint8_t* ElementAt(const BufferView& view, uint32_t number) {
  const uint64_t offset = uint64_t{number} * view.element_size;
  return offset + view.element_size <= view.size ? view.data + offset : nullptr;
}

void LoadElement(const BufferView& view, const uint8_t* element, uint32_t components[4]) {
  if (!element) {
    std::memset(components, 0, 16);
  } else if (view.decode) {
    view.decode(element, components);
  } else {
    const uint32_t count = view.element_size / 4;
    for (uint32_t i = 0; i < 4; ++i) {
      components[i] = i < count ? ReadWord(element + i * 4) : i == 3 ? view.missing_alpha : 0;
    }
  }
}

template <typename Change>
void ChangeWords(const uint16_t* code, std::byte* file, Execution& execution, Change change) {
  const BufferOperands operands(code, file, execution);
  const Lanes& values = LanesAt(file, operands.transfers.Place(0));
  ForEachLane(execution.running & execution.writing, [&](int lane) {
    if (uint8_t* word = WordAt(operands.view, operands.addresses.words[lane], 0)) {
      change(reinterpret_cast<uint32_t*>(word), values.words[lane]);
    }
  });
}

// An element of an indexable array, of four places each.
struct ArrayOperands {
  ArrayOperands(const uint16_t* code, std::byte* file)
      : first(file + code[2] * sizeof(Lanes)),
        element_count(code[3]),
        indices(LanesAt(file, code[4])),
        offset(LongWord(code + 5)),
        transfers(code + 7) {}

  Lanes* Element(int lane) const {
    const uint32_t element = offset + indices.words[lane];
    return element < element_count ? reinterpret_cast<Lanes*>(first) + element * 4 : nullptr;
  }

  std::byte* first;
  uint32_t element_count;
  const Lanes& indices;
  uint32_t offset;
  Transfers transfers;
};

// Gives some lanes of registers new values.
class LaneWriter {
 public:
  // What stands in lanes that have nothing to do is of no interest.
  LaneWriter(LaneMask lanes, LaneMask occupied) : writes_all_((occupied & ~lanes) == 0) {
    const __m128i bits = _mm_setr_epi32(1, 2, 4, 8);
    for (int i = 0; i < 4; ++i) {
      const __m128i part = _mm_set1_epi32(static_cast<int>(lanes >> (4 * i)));
      masks_[i] = _mm_cmpeq_epi32(_mm_and_si128(part, bits), bits);
    }
  }

  void Write(const Lanes& source, Lanes& target) const {
    const auto* values = reinterpret_cast<const __m128i*>(source.words);
    auto* result = reinterpret_cast<__m128i*>(target.words);
    for (int i = 0; i < 4; ++i) {
      result[i] = writes_all_ ? values[i] : _mm_blendv_epi8(result[i], values[i], masks_[i]);
    }
  }

 private:
  bool writes_all_;
  __m128i masks_[4];
};

// A texture or sampler register, for some lanes perhaps another than for the rest.
struct BindingOperand {
  BindingOperand(const uint16_t* code, std::byte* file)
      : range(code[0]),
        register_index(LongWord(code + 1)),
        indices(LanesAt(file, code[3] & ~kVarying)),
        has_index(code[3]),
        is_varying(code[3] & kVarying) {}

  uint32_t Register(int lane) const {
    return register_index + (has_index ? indices.words[lane] : 0);
  }
  // The lanes that name the same register.
  LaneMask Alike(LaneMask lanes, uint32_t wanted) const {
    if (!is_varying) return lanes;
    LaneMask alike = 0;
    ForEachLane(lanes, [&](int lane) { alike |= (Register(lane) == wanted) << lane; });
    return alike;
  }

  uint32_t range;
  uint32_t register_index;
  const Lanes& indices;
  bool has_index;
  bool is_varying;
};

bool Contains(const ResourceRange& range, uint32_t register_index) {
  return register_index >= range.first && register_index <= range.last;
}

// Calls the function once for each texture and sampler that the lanes name; the texture is null
// where the shader's ranges have none.
template <typename Function>
void AccessTexture(const uint16_t* code, std::byte* file, Execution& execution, LaneMask lanes,
                   bool needs_sampler, Function function) {
  const BindingOperand textures(code + 2, file);
  const BindingOperand samplers(code + 6, file);
  const Transfers transfers(code + 21);
  std::array<Lanes, 4> texels;
  TextureAccess access;
  for (int i = 0; i < 4; ++i) access.coordinates[i] = &LanesAt(file, code[10 + i]);
  access.level = access.sample = &LanesAt(file, code[14]);
  for (int i = 0; i < 3; ++i) {
    access.x_gradients[i] = &LanesAt(file, code[15 + i]);
    access.y_gradients[i] = &LanesAt(file, code[18 + i]);
  }
  access.texels = &texels;
  const auto& ranges = execution.program->declarations.resources;
  Resources& resources = *execution.resources;
  while (lanes) {
    const int first = std::countr_zero(lanes);
    const uint32_t texture_register = textures.Register(first);
    const uint32_t sampler_register = samplers.Register(first);
    access.lanes = samplers.Alike(textures.Alike(lanes, texture_register), sampler_register);
    lanes &= ~access.lanes;
    Texture* texture = nullptr;
    const Sampler* sampler = nullptr;
    const ResourceRange& texture_range = ranges[textures.range];
    const ResourceRange& sampler_range = ranges[samplers.range];
    if (Contains(texture_range, texture_register) &&
        (!needs_sampler || Contains(sampler_range, sampler_register))) {
      texture = resources.FindTexture(texture_range, texture_register);
      if (needs_sampler) sampler = resources.FindSampler(sampler_range, sampler_register);
    }
    function(texture, sampler, transfers, access);
  }
}

template <typename Read>
void ReadTexture(const uint16_t* code, std::byte* file, Execution& execution, bool needs_sampler,
                 Read read) {
  AccessTexture(code, file, execution, execution.running, needs_sampler,
                [&](const Texture* texture, const Sampler* sampler, const Transfers& transfers,
                    const TextureAccess& access) {
                  std::array<Lanes, 4>& texels = *access.texels;
                  if (texture) {
                    read(*texture, sampler, access);
                  } else {
                    std::memset(texels.data(), 0, sizeof(texels));
                  }
                  const LaneWriter writer(access.lanes, execution.occupied);
                  for (int i = 0; i < transfers.count; ++i) {
                    writer.Write(texels[transfers.Component(i)], LanesAt(file, transfers.Place(i)));
                  }
                });
}

}  // namespace

void LoadIndexed(const uint16_t* code, std::byte* file, Execution& execution) {
  const ArrayOperands operands(code, file);
  ForEachLane(execution.running, [&](int lane) {
    const Lanes* element = operands.Element(lane);
    for (int i = 0; i < operands.transfers.count; ++i) {
      LanesAt(file, operands.transfers.Place(i)).words[lane] =
          element ? element[operands.transfers.Component(i)].words[lane] : 0;
    }
  });
}

void StoreIndexed(const uint16_t* code, std::byte* file, Execution& execution) {
  const ArrayOperands operands(code, file);
  ForEachLane(execution.running, [&](int lane) {
    Lanes* element = operands.Element(lane);
    for (int i = 0; i < operands.transfers.count && element; ++i) {
      element[operands.transfers.Component(i)].words[lane] =
          LanesAt(file, operands.transfers.Place(i)).words[lane];
    }
  });
}

void StoreRaw(const uint16_t* code, std::byte* file, Execution& execution) {
  const BufferOperands operands(code, file, execution);
  const LaneMask lanes = execution.running & execution.writing;
  for (int i = 0; i < operands.transfers.count; ++i) {
    const Lanes& values = LanesAt(file, operands.transfers.Place(i));
    ForEachLane(lanes, [&](int lane) {
      uint8_t* word = WordAt(operands.view, operands.addresses.words[lane], i);
      if (word) WriteWord(word, values.words[lane]);
    });
  }
}

void LoadTyped(const uint16_t* code, std::byte* file, Execution& execution) {
  const BufferOperands operands(code, file, execution);
  const Transfers& transfers = operands.transfers;
  ForEachLane(execution.running, [&](int lane) {
    uint32_t components[4];
    LoadElement(operands.view, ElementAt(operands.view, operands.addresses.words[lane]),
                components);
    for (int i = 0; i < transfers.count; ++i) {
      LanesAt(file, transfers.Place(i)).words[lane] = components[transfers.Component(i)];
    }
  });
}

void StoreTyped(const uint16_t* code, std::byte* file, Execution& execution) {
  const BufferOperands operands(code, file, execution);
  const BufferView& view = operands.view;
  const LaneMask lanes = execution.running & execution.writing;
  if (view.element_size == 4 && !view.encode) {
    const Lanes& values = LanesAt(file, operands.transfers.Place(0));
    const uint32_t count = view.size / 4;
    ForEachLane(lanes, [&](int lane) {
      const uint32_t number = operands.addresses.words[lane];
      if (number < count) WriteWord(view.data + size_t{number} * 4, values.words[lane]);
    });
    return;
  }
  ForEachLane(lanes, [&](int lane) {
    uint8_t* element = ElementAt(operands.view, operands.addresses.words[lane]);
    if (!element) return;
    if (view.encode) {
      uint32_t components[4];
      for (int i = 0; i < 4; ++i) {
        components[i] = LanesAt(file, operands.transfers.Place(i)).words[lane];
      }
      return view.encode(components, element);
    }
    for (uint32_t i = 0; i < view.element_size / 4; ++i) {
      WriteWord(element + i * 4, LanesAt(file, operands.transfers.Place(i)).words[lane]);
    }
  });
}

void AtomicAnd(const uint16_t* code, std::byte* file, Execution& execution) {
  ChangeWords(code, file, execution, [](uint32_t* word, uint32_t value) {
    __atomic_fetch_and(word, value, __ATOMIC_RELAXED);
  });
}

void AtomicOr(const uint16_t* code, std::byte* file, Execution& execution) {
  ChangeWords(code, file, execution, [](uint32_t* word, uint32_t value) {
    __atomic_fetch_or(word, value, __ATOMIC_RELAXED);
  });
}

void LoadTexel(const uint16_t* code, std::byte* file, Execution& execution) {
  ReadTexture(code, file, execution, false,
              [](const Texture& texture, const Sampler*, const TextureAccess& access) {
                texture.Load(access);
              });
}

void SampleLevel(const uint16_t* code, std::byte* file, Execution& execution) {
  ReadTexture(code, file, execution, true,
              [](const Texture& texture, const Sampler* sampler, const TextureAccess& access) {
                texture.SampleLevel(sampler, access);
              });
}

void SampleGradient(const uint16_t* code, std::byte* file, Execution& execution) {
  ReadTexture(code, file, execution, true,
              [](const Texture& texture, const Sampler* sampler, const TextureAccess& access) {
                texture.SampleGradient(sampler, access);
              });
}

void QueryLevel(const uint16_t* code, std::byte* file, Execution& execution) {
  ReadTexture(code, file, execution, true,
              [](const Texture& texture, const Sampler* sampler, const TextureAccess& access) {
                texture.QueryLevel(sampler, access);
              });
}

void StoreTexel(const uint16_t* code, std::byte* file, Execution& execution) {
  AccessTexture(code, file, execution, execution.running & execution.writing, false,
                [&](Texture* texture, const Sampler*, const Transfers& transfers,
                    const TextureAccess& access) {
                  if (!texture) return;
                  for (int i = 0; i < transfers.count; ++i) {
                    (*access.texels)[transfers.Component(i)] = LanesAt(file, transfers.Place(i));
                  }
                  texture->Store(access);
                });
}

void EmitVertex(const uint16_t*, std::byte* file, Execution& execution) {
  const Program& program = *execution.program;
  Lanes* places = reinterpret_cast<Lanes*>(file);
  ForEachLane(execution.running, [&](int lane) {
    const uint32_t vertex = execution.emitted_vertices[lane];
    if (vertex >= program.declarations.max_output_vertices) return;
    for (uint32_t i = 0; i < program.output_count; ++i) {
      const auto output = static_cast<Place>(program.first_output + i);
      places[program.EmittedPlace(vertex, output)].words[lane] = places[output].words[lane];
    }
    places[program.StripPlace(vertex)].words[lane] = execution.strips[lane];
    ++execution.emitted_vertices[lane];
  });
}

void CutStrip(const uint16_t*, std::byte*, Execution& execution) {
  ForEachLane(execution.running, [&](int lane) { ++execution.strips[lane]; });
}

}  // namespace compat::shader
