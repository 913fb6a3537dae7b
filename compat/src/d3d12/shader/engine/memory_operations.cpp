// Operations on buffers, arrays and textures; build_memory.cpp lays out their operands. They go
// through the running lanes one by one and leave the others' registers alone.
#include "memory_operands.h"

#include <immintrin.h>

#include <bit>
#include <cstring>

namespace compat::shader {
namespace {

// Other threads may work on the same memory; what they see is their shaders' business.
uint32_t ReadWord(const uint8_t* address) {
  // Relaxed order gives a whole word with no tearing and promises nothing about the order of other
  // accesses. The address must be a multiple of four.
  return __atomic_load_n(reinterpret_cast<const uint32_t*>(address), __ATOMIC_RELAXED);
}
void WriteWord(uint8_t* address, uint32_t value) {
  __atomic_store_n(reinterpret_cast<uint32_t*>(address), value, __ATOMIC_RELAXED);
}
// A plain unaligned load of sixteen bytes, not an atomic one: another thread's store may show up
// in part of the vector. The attribute keeps ThreadSanitizer from reporting that race.
[[gnu::no_sanitize_thread]] __m128 ReadVector(const uint8_t* address) {
  return *reinterpret_cast<const __m128_u*>(address);
}
// The counterpart of ReadVector, under the same terms: no alignment is needed and the sixteen
// bytes are not one atomic store.
[[gnu::no_sanitize_thread]] void WriteVector(uint8_t* address, __m128 value) {
  *reinterpret_cast<__m128_u*>(address) = value;
}

// With the first of every four lanes of which any is in the mask.
template <typename Function>
void ForEachFour(LaneMask lanes, Function function) {
  // After both shifts a bit is set if it or one of the three above it was. For a multiple of four
  // these are exactly the lanes of its own group. An all-ones mask divided by 15 leaves every
  // fourth bit, as 0xFFFF / 15 = 0x1111. Lanes 0x60 become 0x70, then 0x7C, and the mask leaves
  // 0x10: one call, with lane 4.
  lanes |= lanes >> 1;
  lanes |= lanes >> 2;
  ForEachLane(lanes & kAllLanes / 15, function);
}

// The word of a raw buffer, or null outside of it.
uint8_t* WordAt(const BufferView& view, uint32_t address, uint32_t component) {
  // The two low bits of the address are dropped. The sum has 64 bits so that it can't wrap:
  // address 0xFFFFFFFC with component 1 gives 0x100000000, which is past the end, and not word 0.
  // A word that only partly fits is outside too: with a size of 10, offset 4 is good and offset 8
  // is not.
  const uint64_t offset = uint64_t{address & ~3u} + component * 4;
  return offset + 4 <= view.size ? view.data + offset : nullptr;
}

// Null unless the whole element fits: with 16-byte elements and a size of 40, number 1 ends at 32
// and number 2 would end at 48. The product has 64 bits, so a huge number can't wrap back into the
// buffer.
uint8_t* ElementAt(const BufferView& view, uint32_t number) {
  const uint64_t offset = uint64_t{number} * view.element_size;
  return offset + view.element_size <= view.size ? view.data + offset : nullptr;
}

// Elements of whole words, four lanes at a time: the rows that are read become columns.
void LoadElements(const BufferView& view, const Lanes& numbers, LaneMask lanes, ComponentMask,
                  LaneValues& elements) {
  // This also runs for stopped lanes that share a group with a running one. Their numbers may be
  // anything, so the bounds check in ElementAt is needed for them as well; LoadTyped later drops
  // what they got.
  const auto read = [&](int lane) {
    const uint8_t* const element = ElementAt(view, numbers.words[lane]);
    // Outside of the buffer all four components are zero, the last one too: missing_alpha is for
    // elements that exist but are short.
    if (!element) return _mm_setzero_ps();
    if (view.element_size == sizeof(__m128)) return ReadVector(element);
    // Components that the element doesn't have get the other value. An element of 8 bytes gives
    // its two words, then 0, then missing_alpha.
    const auto word = [&](uint32_t i, uint32_t otherwise) {
      return static_cast<int>(i * 4 < view.element_size ? ReadWord(element + i * 4) : otherwise);
    };
    return _mm_castsi128_ps(
        _mm_setr_epi32(word(0, 0), word(1, 0), word(2, 0), word(3, view.missing_alpha)));
  };
  ForEachFour(lanes, [&](int first) {
    // One row for each lane goes in; after the transposition rows[i] holds component i of the four
    // lanes, as LaneValues keeps them. All four components are filled in, whichever were asked
    // for.
    __m128 rows[4] = {read(first), read(first + 1), read(first + 2), read(first + 3)};
    _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
#pragma GCC unroll 4
    // The aligned store relies on `first` being a multiple of four.
    for (int i = 0; i < 4; ++i) _mm_store_ps(elements[i].floats() + first, rows[i]);
  });
}

// The opposite, for four words from each lane. `find` gives their place, or null.
template <typename Find>
void StoreVectors(std::byte* file, const BufferOperands& operands, LaneMask lanes, Find find) {
  // The values are taken by their position in the list, not by their component, and there must be
  // four of them.
  const float* columns[4];
  for (int i = 0; i < 4; ++i) columns[i] = LanesAt(file, operands.transfers.Place(i)).floats();
  ForEachFour(lanes, [&](int first) {
    __m128 rows[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) rows[i] = _mm_load_ps(columns[i] + first);
    // Columns of one component become rows of one lane, each ready to be stored as an element.
    _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      // The group may contain lanes that must not write, as ForEachFour asks only for one that
      // may. Within a group the stores go in lane order, so for the same element the last lane's
      // value stays.
      if (!(lanes >> (first + i) & 1)) continue;
      if (uint8_t* const place = find(operands.addresses.words[first + i]))
        WriteVector(place, rows[i]);
    }
  });
}

// Gives these lanes of the registers their components of the values.
void Deliver(const LaneValues& values, const Transfers& transfers, LaneMask lanes, std::byte* file,
             const Execution& execution) {
  // A component may go to several registers or to none. The values must be complete before this
  // starts, since a destination may be the very register that the addresses came from.
  for (int i = 0; i < transfers.count; ++i) {
    execution.engine.copy(LanesAt(file, transfers.Place(i)), values[transfers.Component(i)], lanes);
  }
}

template <typename Change>
void ChangeWords(const uint16_t* code, std::byte* file, Execution& execution, Change change) {
  // One value and one word for each lane: the first transfer gives the register, and its component
  // isn't used.
  const BufferOperands operands(code, file, execution);
  const Lanes& values = LanesAt(file, operands.transfers.Place(0));
  // Lanes are applied one after another, each with its own atomic change, so several may name the
  // same word and all of them count: 0xFF changed by an AND with 0x0F and then 0x3C ends as 0x0C.
  ForEachLane(execution.running & execution.writing, [&](int lane) {
    if (uint8_t* word = WordAt(operands.view, operands.addresses.words[lane], 0)) {
      change(reinterpret_cast<uint32_t*>(word), values.words[lane]);
    }
  });
}

// An element of an indexable array, of four places each.
struct ArrayOperands {
  // The array's start is counted in whole Lanes, unlike the places that go through LanesAt. The
  // offset takes up two code units, 5 and 6, which puts the transfers at 7.
  ArrayOperands(const uint16_t* code, std::byte* file)
      : first(file + code[2] * sizeof(Lanes)),
        element_count(code[3]),
        indices(LanesAt(file, code[4])),
        offset(LongWord(code + 5)),
        transfers(code + 7) {}

  // The sum wraps at 32 bits, so negative indices work: offset 3 and index 0xFFFFFFFF give element
  // 2. With offset 0 the same index stays huge and fails the one unsigned comparison. The result
  // points to four Lanes, one for each component, in which the caller picks its lane.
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

// A texture or sampler register, for some lanes perhaps another than for the rest.
struct BindingOperand {
  // Four code units: the range, the register in two, and the place of an index with the kVarying
  // flag in it. A zero there means that there is no index, so `indices` then refers to a place
  // that Register doesn't read.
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
    // Without the flag the lanes agree on the register, and asking one of them is enough.
    if (!is_varying) return lanes;
    LaneMask alike = 0;
    ForEachLane(lanes, [&](int lane) { alike |= LaneMask{Register(lane) == wanted} << lane; });
    return alike;
  }

  uint32_t range;
  uint32_t register_index;
  const Lanes& indices;
  bool has_index;
  bool is_varying;
};

// The last register belongs to the range.
bool Contains(const ResourceRange& range, uint32_t register_index) {
  return register_index >= range.first && register_index <= range.last;
}

// Calls the function once for each texture and sampler that the lanes name; the texture is null
// where the shader's ranges have none.
template <typename Function>
void AccessTexture(const uint16_t* code, std::byte* file, Execution& execution, LaneMask lanes,
                   bool needs_sampler, Function function) {
  // The code units from 2 on: texture in 2 to 5, sampler in 6 to 9, four coordinates in 10 to 13,
  // level or sample in 14, x gradients in 15 to 17, y gradients in 18 to 20, then the transfers.
  // They are read for every operation, whether it uses them or not.
  const BindingOperand textures(code + 2, file);
  const BindingOperand samplers(code + 6, file);
  const Transfers transfers(code + 21);
  LaneValues texels;
  TextureAccess access;
  for (int i = 0; i < 4; ++i) access.coordinates[i] = &LanesAt(file, code[10 + i]);
  // One operand serves both purposes; which one it is depends on the operation that is called.
  access.level = access.sample = &LanesAt(file, code[14]);
  for (int i = 0; i < 3; ++i) {
    access.x_gradients[i] = &LanesAt(file, code[15 + i]);
    access.y_gradients[i] = &LanesAt(file, code[18 + i]);
  }
  access.texels = &texels;
  access.components = transfers.Components();
  const auto& ranges = execution.program->declarations.resources;
  Resources& resources = *execution.resources;
  // Each round serves the lanes that agree with the first one left on both texture and sampler.
  // With texture indices 5, 5, 7, 5 and one sampler, lanes 0, 1 and 3 go first and lane 2 follows.
  // The first lane always agrees with itself, so the mask shrinks in each round and the loop ends.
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
    // A sampler register outside of its range leaves the texture null as well, so callers have
    // just one case to check.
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
  // Reading goes by the running lanes alone; lanes that may not write still get their results.
  AccessTexture(code, file, execution, execution.running, needs_sampler,
                [&](const Texture* texture, const Sampler* sampler, const Transfers& transfers,
                    const TextureAccess& access) {
                  LaneValues& texels = *access.texels;
                  if (texture) {
                    read(*texture, sampler, access);
                  } else {
                    // The texels are shared by all rounds of AccessTexture. Without this, lanes
                    // with no texture would get leftovers of an earlier round.
                    std::memset(texels.data(), 0, sizeof(texels));
                  }
                  // Only this round's lanes are written. Lanes still waiting keep their indices
                  // and coordinates, even if a destination is one of those registers.
                  Deliver(texels, transfers, access.lanes, file, execution);
                });
}

}  // namespace

void LoadIndexed(const uint16_t* code, std::byte* file, Execution& execution) {
  const ArrayOperands operands(code, file);
  ForEachLane(execution.running, [&](int lane) {
    // The element is found before the lane's registers are written, so the index register may
    // itself be a destination. Outside of the array the lane gets zeros.
    const Lanes* element = operands.Element(lane);
    for (int i = 0; i < operands.transfers.count; ++i) {
      LanesAt(file, operands.transfers.Place(i)).words[lane] =
          element ? element[operands.transfers.Component(i)].words[lane] : 0;
    }
  });
}

void StoreIndexed(const uint16_t* code, std::byte* file, Execution& execution) {
  const ArrayOperands operands(code, file);
  // Unlike stores to buffers this doesn't ask for `writing`: a lane changes nothing but its own
  // slot of the array.
  ForEachLane(execution.running, [&](int lane) {
    Lanes* element = operands.Element(lane);
    // A lane whose index is outside stores nothing.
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
      // The word comes from the value's position in the list, not from its component: value 2 goes
      // 8 bytes past the address. Each word is checked by itself, so a store across the end still
      // writes the words that fit.
      uint8_t* word = WordAt(operands.view, operands.addresses.words[lane], i);
      if (word) WriteWord(word, values.words[lane]);
    });
  }
}

void LoadTyped(const uint16_t* code, std::byte* file, Execution& execution) {
  const BufferOperands operands(code, file, execution);
  const Transfers& transfers = operands.transfers;
  // A view with its own loader uses that; the rest hold whole words that LoadElements can copy as
  // they are.
  const auto load = operands.view.load ? operands.view.load : LoadElements;
  LaneValues elements;
  load(operands.view, operands.addresses, execution.running, transfers.Components(), elements);
  Deliver(elements, transfers, execution.running, file, execution);
}

void StoreTyped(const uint16_t* code, std::byte* file, Execution& execution) {
  const BufferOperands operands(code, file, execution);
  const BufferView view = operands.view;  // A copy, which no store can change.
  const LaneMask lanes = execution.running & execution.writing;
  // The short paths for sixteen and four bytes give what the general loop below would, as long as
  // nothing has to be encoded.
  if (view.element_size == sizeof(__m128) && !view.encode) {
    return StoreVectors(file, operands, lanes,
                        [&](uint32_t number) { return ElementAt(view, number); });
  }
  if (view.element_size == 4 && !view.encode) {
    const Lanes& values = LanesAt(file, operands.transfers.Place(0));
    // Rounded down, so an incomplete word at the end doesn't count: a size of 10 gives 2 elements.
    // Comparing numbers with this replaces the check in ElementAt.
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
    // The encoder gets the bits of four registers and writes the element itself, so there must be
    // four transfers here even if the format has fewer components.
    if (view.encode) {
      uint32_t components[4];
      for (int i = 0; i < 4; ++i) {
        components[i] = LanesAt(file, operands.transfers.Place(i)).words[lane];
      }
      return view.encode(components, element);
    }
    // Other sizes of whole words: an element of 12 bytes takes the first three values.
    for (uint32_t i = 0; i < view.element_size / 4; ++i) {
      WriteWord(element + i * 4, LanesAt(file, operands.transfers.Place(i)).words[lane]);
    }
  });
}

void AtomicAnd(const uint16_t* code, std::byte* file, Execution& execution) {
  // The old value is dropped; no register changes.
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
  // No sampler is looked up, and Load gets its coordinates and level or sample from `access`.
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
  // The answer comes back through the texels and reaches the registers as a sample would.
  ReadTexture(code, file, execution, true,
              [](const Texture& texture, const Sampler* sampler, const TextureAccess& access) {
                texture.QueryLevel(sampler, access);
              });
}

void StoreTexel(const uint16_t* code, std::byte* file, Execution& execution) {
  AccessTexture(code, file, execution, execution.running & execution.writing, false,
                [&](Texture* texture, const Sampler*, const Transfers& transfers,
                    const TextureAccess& access) {
                  // This skips the lanes of one round; AccessTexture goes on with the others.
                  if (!texture) return;
                  // The reverse of Deliver: registers are gathered into the texels by component
                  // before the store. Components that no transfer names stay unset, and
                  // access.components tells which ones were given.
                  for (int i = 0; i < transfers.count; ++i) {
                    execution.engine.copy((*access.texels)[transfers.Component(i)],
                                          LanesAt(file, transfers.Place(i)), access.lanes);
                  }
                  texture->Store(access);
                });
}

void EmitVertex(const uint16_t*, std::byte* file, Execution& execution) {
  const Program& program = *execution.program;
  Lanes* places = reinterpret_cast<Lanes*>(file);
  ForEachLane(execution.running, [&](int lane) {
    const uint32_t vertex = execution.emitted_vertices[lane];
    // Vertices beyond the declared maximum are dropped and not counted: with a maximum of 4, a
    // lane's fifth one changes nothing. The return ends this lane only.
    if (vertex >= program.declarations.max_output_vertices) return;
    // Lanes may have emitted different numbers of vertices, so each copies its current outputs to
    // the place of its own next vertex.
    for (uint32_t i = 0; i < program.output_count; ++i) {
      const auto output = static_cast<Place>(program.first_output + i);
      places[program.EmittedPlace(vertex, output)].words[lane] = places[output].words[lane];
    }
    // The strip's number is kept with the vertex, which is how a later CutStrip leaves this one
    // alone. The count goes up last, since it is also the number of the vertex being written.
    places[program.StripPlace(vertex)].words[lane] = execution.strips[lane];
    ++execution.emitted_vertices[lane];
  });
}

void CutStrip(const uint16_t*, std::byte*, Execution& execution) {
  // No vertex is touched; those emitted from now on get the next number. After three vertices, a
  // cut and one more, the numbers are 0, 0, 0, 1 if the count began at 0. Two cuts in a row merely
  // skip a number.
  ForEachLane(execution.running, [&](int lane) { ++execution.strips[lane]; });
}

}  // namespace compat::shader
