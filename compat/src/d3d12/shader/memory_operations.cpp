// Operations on buffers, arrays and textures; build_memory.cpp lays out their operands. They go
// through the running lanes one by one and leave the others' registers alone.
#include "memory_operands.h"

#include <bit>
#include <cstring>

namespace compat::shader {
namespace {

template <typename Function>
void ForEachLane(LaneMask lanes, Function function) {
  // Clears the lowest set bit each time, so lanes come in rising order: 0b1010 gives 1, then 3. An
  // empty mask calls nothing.
  for (; lanes; lanes &= lanes - 1) function(std::countr_zero(lanes));
}

// Other threads may work on the same memory; what they see is their shaders' business.
uint32_t ReadWord(const uint8_t* address) {
  // Relaxed atomics keep a word from being read half written, but set no order between different
  // words.
  return __atomic_load_n(reinterpret_cast<const uint32_t*>(address), __ATOMIC_RELAXED);
}
void WriteWord(uint8_t* address, uint32_t value) {
  __atomic_store_n(reinterpret_cast<uint32_t*>(address), value, __ATOMIC_RELAXED);
}

// The word of a raw buffer, or null outside of it.
uint8_t* WordAt(const BufferView& view, uint32_t address, uint32_t component) {
  // The address is rounded down to a whole word, so 7 becomes 4. The sum is made in 64 bits:
  // 0xFFFFFFFC plus 4 must land behind the buffer, not wrap around to its start.
  const uint64_t offset = uint64_t{address & ~3u} + component * 4;
  return offset + 4 <= view.size ? view.data + offset : nullptr;
}

uint8_t* ElementAt(const BufferView& view, uint32_t number) {
  // Multiplied in 64 bits for the same reason as in WordAt. An element that fits only in part
  // counts as outside.
  const uint64_t offset = uint64_t{number} * view.element_size;
  return offset + view.element_size <= view.size ? view.data + offset : nullptr;
}

// Fills all four components whatever the format. A null element gives zeros, alpha included.
// Without a decoder the element's words are copied and the rest filled up: 8 bytes give x and y,
// then 0 for z and missing_alpha for w.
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

// Shared by the atomic operations, which take one value per lane from the first transfer place.
// Lanes outside the buffer are skipped. Lanes that name the same word each apply their change in
// turn, so none is lost, and lanes that run without writing change nothing.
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
  // In the code, word 2 is the array's first place, 3 its element count and 4 the place of the
  // indices; the offset takes words 5 and 6, and the transfers follow from 7.
  ArrayOperands(const uint16_t* code, std::byte* file)
      : first(file + code[2] * sizeof(Lanes)),
        element_count(code[3]),
        indices(LanesAt(file, code[4])),
        offset(LongWord(code + 5)),
        transfers(code + 7) {}

  Lanes* Element(int lane) const {
    // The sum wraps in 32 bits, which lets an offset of 0xFFFFFFFF act as -1: index 3 gives
    // element 2. Index 0 gives 0xFFFFFFFF, which fails the check below like any other element
    // outside and yields null.
    const uint32_t element = offset + indices.words[lane];
    return element < element_count ? reinterpret_cast<Lanes*>(first) + element * 4 : nullptr;
  }

  std::byte* first;
  uint32_t element_count;
  const Lanes& indices;
  uint32_t offset;
  Transfers transfers;
};

// A texture or sampler register, for some lanes perhaps another than for the rest.
struct BindingOperand {
  BindingOperand(const uint16_t* code, std::byte* file)
      : range(code[0]),
        register_index(LongWord(code + 1)),
        indices(code[3] ? &LanesAt(file, code[3]) : nullptr) {}

  uint32_t Register(int lane) const {
    return register_index + (indices ? indices->words[lane] : 0);
  }

  uint32_t range;
  uint32_t register_index;
  const Lanes* indices;
};

// Positions in the code are fixed: the texture from word 2, the sampler from 6, four coordinates
// from 10, the level or sample at 14, gradients from 15 and 18, offsets from 21 and the transfers
// from 24. build_memory.cpp has to lay them out in the same way.
template <typename Access>
void AccessTexture(const uint16_t* code, std::byte* file, Execution& execution, LaneMask lanes,
                   Access access_texture) {
  const BindingOperand texture_operand(code + 2, file);
  const BindingOperand sampler_operand(code + 6, file);
  const Transfers transfers(code + 24);
  std::array<Lanes, 4> texels;
  TextureAccess access;
  for (int i = 0; i < 4; ++i) access.coordinates[i] = &LanesAt(file, code[10 + i]);
  // One place serves both, and the operation decides which of the two it reads.
  access.level = access.sample = &LanesAt(file, code[14]);
  for (int i = 0; i < 3; ++i) {
    access.x_gradients[i] = &LanesAt(file, code[15 + i]);
    access.y_gradients[i] = &LanesAt(file, code[18 + i]);
    // Only the low byte counts, taken as signed: 0xFF is an offset of -1.
    access.offsets[i] = static_cast<int8_t>(code[21 + i]);
  }
  access.texels = &texels;
  const auto& ranges = execution.program->declarations.resources;
  const auto contains = [](const ResourceRange& range, uint32_t register_index) {
    return register_index >= range.first && register_index <= range.last;
  };
  while (lanes) {
    const int first = std::countr_zero(lanes);
    const uint32_t texture_register = texture_operand.Register(first);
    const uint32_t sampler_register = sampler_operand.Register(first);
    access.lanes = 0;
    ForEachLane(lanes, [&](int lane) {
      if (texture_operand.Register(lane) == texture_register &&
          sampler_operand.Register(lane) == sampler_register) {
        access.lanes |= 1u << lane;
      }
    });
    lanes &= ~access.lanes;
    const ResourceRange& range = ranges[texture_operand.range];
    // A register outside the declared range is not looked up. The callback gets null instead and
    // must handle it: loads then give zeros and stores do nothing.
    Texture* texture = contains(range, texture_register)
                           ? execution.resources->FindTexture(range, texture_register)
                           : nullptr;
    access_texture(texture, sampler_operand.range, sampler_register, transfers, access);
  }
}

// The texels go to a buffer first and reach the registers afterwards, so a target may share a
// place with a coordinate. Copying only access.lanes leaves the registers of other lanes as they
// were.
template <typename Sample>
void LoadFromTexture(const uint16_t* code, std::byte* file, Execution& execution, Sample sample) {
  AccessTexture(code, file, execution, execution.running,
                [&](Texture* texture, uint32_t sampler_range, uint32_t sampler_register,
                    const Transfers& transfers, const TextureAccess& access) {
                  std::array<Lanes, 4>& texels = *access.texels;
                  if (texture) {
                    const auto& ranges = execution.program->declarations.resources;
                    sample(*texture, ranges[sampler_range], sampler_register, access);
                  } else {
                    std::memset(texels.data(), 0, sizeof(texels));
                  }
                  for (int i = 0; i < transfers.count; ++i) {
                    Lanes& target = LanesAt(file, transfers.Place(i));
                    const Lanes& source = texels[transfers.Component(i)];
                    ForEachLane(access.lanes,
                                [&](int lane) { target.words[lane] = source.words[lane]; });
                  }
                });
}

}  // namespace

// An element outside the array reads as zero in each target. The element is found before the
// lane's targets are written, so a target may overwrite the index.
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
    // A lane whose element lies outside the array stores nothing.
    for (int i = 0; i < operands.transfers.count && element; ++i) {
      element[operands.transfers.Component(i)].words[lane] =
          LanesAt(file, operands.transfers.Place(i)).words[lane];
    }
  });
}

// Each component is checked on its own, so a store across the end of the buffer still writes the
// words that fit. It goes component by component: where lanes overlap, a later component wins, and
// within one component the higher lane.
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
    // Read in full before a target is written, so that a target may share the address's place.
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
  // A shortcut for elements of one plain word, with the same result as the general way below. The
  // count rounds down: 10 bytes hold two elements.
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
      // An encoder gets four components, so the transfers must name four places for such views.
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
  LoadFromTexture(code, file, execution,
                  [](const Texture& texture, const ResourceRange&, uint32_t,
                     const TextureAccess& access) { texture.Load(access); });
}

void SampleLevel(const uint16_t* code, std::byte* file, Execution& execution) {
  LoadFromTexture(code, file, execution,
                  [&](const Texture& texture, const ResourceRange& range, uint32_t sampler,
                      const TextureAccess& access) {
                    texture.SampleLevel(execution.resources->FindSampler(range, sampler), access);
                  });
}

void SampleGradient(const uint16_t* code, std::byte* file, Execution& execution) {
  LoadFromTexture(code, file, execution,
                  [&](const Texture& texture, const ResourceRange& range, uint32_t sampler,
                      const TextureAccess& access) {
                    texture.SampleGradient(execution.resources->FindSampler(range, sampler),
                                           access);
                  });
}

void QueryLevel(const uint16_t* code, std::byte* file, Execution& execution) {
  LoadFromTexture(code, file, execution,
                  [&](const Texture& texture, const ResourceRange& range, uint32_t sampler,
                      const TextureAccess& access) {
                    texture.QueryLevel(execution.resources->FindSampler(range, sampler), access);
                  });
}

// Unlike loads, this leaves out lanes that run without writing. The registers are copied whole,
// other lanes included, and access.lanes tells which of them belong to the store.
void StoreTexel(const uint16_t* code, std::byte* file, Execution& execution) {
  AccessTexture(code, file, execution, execution.running & execution.writing,
                [&](Texture* texture, uint32_t, uint32_t, const Transfers& transfers,
                    const TextureAccess& access) {
                  if (!texture) return;
                  for (int i = 0; i < transfers.count; ++i) {
                    (*access.texels)[transfers.Component(i)] = LanesAt(file, transfers.Place(i));
                  }
                  texture->Store(access);
                });
}

// Copies each lane's current outputs to the places set aside for its next vertex, along with the
// strip it belongs to. Lanes may have emitted different numbers of vertices, so each has its own
// count. At the declared maximum a vertex is dropped and the count stays, which keeps the writes
// within those places.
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

// Only raises the lane's strip number, which EmitVertex stores with the vertices that follow. Two
// cuts in a row merely skip a number.
void CutStrip(const uint16_t*, std::byte*, Execution& execution) {
  ForEachLane(execution.running, [&](int lane) { ++execution.strips[lane]; });
}

}  // namespace compat::shader
