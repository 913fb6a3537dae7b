/*
 * Works out which output of one stage feeds which input component of the next. Outputs are found
 * by name and index in the producer's signature, and each one that is read gets a slot in a
 * record; the links then pair the consumer's place with that slot. LinkToRaster lays out the
 * record for the rasteriser, with its fixed beginning, and sets apart what the rasteriser makes
 * itself. LinkVertices does the same for stages that read several vertices at once. Both append to
 * what they are given, and may leave it half filled when they fail.
 */
#include "linkage.h"

#include <algorithm>
#include <bit>

namespace compat::d3d12 {
namespace {

using dxbc::OperandType;
using dxbc::SystemValue;
using shader::Place;
using shader::Program;
using shader::SignatureElement;

// Where the earlier stage leaves a component that the later one knows by this element.
Place FindProduced(const Program& producer, const SignatureElement& element, int component) {
  // The two stages may keep the same element in different components, so the distance from the
  // element's first component is what counts. For an input in y and z, component z has offset 1;
  // if the output lies in x and y, that leads to its y. Place 0 tells that nothing was written.
  const SignatureElement* output =
      FindElement(producer.outputs, element.name, element.semantic_index);
  if (!output) return 0;
  const int offset = component - std::countr_zero(element.mask);
  const int found = std::countr_zero(output->mask) + offset;
  return output->mask >> found & 1
             ? producer.FindOutput(OperandType::kOutput, output->register_index, found)
             : Place{0};
}

// Appends the place unless the record has it already.
uint16_t IndexIn(RecordLayout& record, Place place, size_t first) {
  // The search starts at `first`, but the index counts from the beginning of the record. Slots
  // before `first` are not shared, even when they hold the same place.
  const auto begin = record.places.begin() + static_cast<ptrdiff_t>(first);
  const auto found = std::find(begin, record.places.end(), place);
  // Taken before push_back, which can invalidate the iterator.
  const auto index = static_cast<uint16_t>(found - record.places.begin());
  if (found == record.places.end()) record.places.push_back(place);
  return index;
}

std::string Missing(const SignatureElement* element, uint32_t register_index) {
  if (!element) return "input register " + std::to_string(register_index) + " without a name";
  return "the input " + element->name + std::to_string(element->semantic_index) +
         ", which the stage before it does not write";
}

// All components with that meaning, in the order of their indices.
std::vector<Place> FindSystemOutputs(const Program& producer, SystemValue value) {
  std::vector<const SignatureElement*> elements;
  for (const SignatureElement& element : producer.outputs) {
    if (element.system_value == value) elements.push_back(&element);
  }
  // Distances can be spread over two elements: index 0 with four components and index 1 with one
  // give five places, in that order. Elements with equal indices stay as the signature has them.
  std::ranges::stable_sort(elements, {}, &SignatureElement::semantic_index);
  std::vector<Place> places;
  for (const SignatureElement* element : elements) {
    for (int i = 0; i < 4; ++i) {
      if (!(element->mask >> i & 1)) continue;
      places.push_back(producer.FindOutput(OperandType::kOutput, element->register_index, i));
    }
  }
  return places;
}

// True for components that the rasteriser makes.
bool TakeSystemInput(const Program& program, const shader::RegisterDeclaration& input,
                     const SignatureElement* element, int component, PixelSystemInputs& system) {
  const Place place = program.FindInput(input.type, input.register_index, component);
  // Known by the type of the register, so its system value does not matter.
  if (input.type == OperandType::kInputCoverageMask) {
    system.coverage = place;
    return true;
  }
  // The declaration's own meaning goes first; the signature's is asked where the declaration has
  // none.
  switch (input.system_value != SystemValue::kUndefined || !element ? input.system_value
                                                                    : element->system_value) {
    case SystemValue::kPosition:
      system.position[component] = place;
      system.has_sample_position =
          input.interpolation == dxbc::InterpolationMode::kLinearNoPerspectiveSample;
      return true;
    case SystemValue::kIsFrontFace:
      system.is_front_face = place;
      return true;
    case SystemValue::kSampleIndex:
      system.sample_index = place;
      return true;
    // Other values, clip distances among them, are links to the earlier stage like any named
    // input.
    default:
      return false;
  }
}

}  // namespace

// Several elements can share a register, so the component is needed to tell them apart.
const SignatureElement* FindInputElement(const Program& program, uint32_t register_index,
                                         int component) {
  for (const SignatureElement& element : program.inputs) {
    if (element.register_index == register_index && element.mask >> component & 1) return &element;
  }
  return nullptr;
}

bool LinkToRaster(const Program& producer, const Program* pixel_shader, RasterRecord& record,
                  PixelInputs& inputs, std::string& error) {
  // The place of x; those of y, z and w are taken to follow it directly. Without a position, four
  // empty places keep the slots behind them where they belong.
  const Place position = producer.FindOutput("SV_Position", 0);
  for (int i = 0; i < 4; ++i) {
    record.places.push_back(position ? static_cast<Place>(position + i) : Place{0});
  }
  const auto append = [&](SystemValue value) {
    const std::vector<Place> places = FindSystemOutputs(producer, value);
    record.places.insert(record.places.end(), places.begin(), places.end());
    return static_cast<uint32_t>(places.size());
  };
  record.clip_count = append(SystemValue::kClipDistance);
  record.cull_count = append(SystemValue::kCullDistance);
  // The limit holds for both kinds together: five clip and four cull distances are too many.
  if (record.clip_count + record.cull_count > 8) {
    error = "more than eight clip and cull distances";
    return false;
  }
  // Position and distances are all that is needed to draw without a pixel shader.
  if (!pixel_shader) return true;

  // A pixel shader that reads a clip distance gets a second slot for it behind this point, apart
  // from the rasteriser's own.
  const size_t first_varying = record.places.size();
  for (const shader::RegisterDeclaration& input : pixel_shader->declarations.inputs) {
    for (int i = 0; i < 4; ++i) {
      if (!(input.mask >> i & 1)) continue;
      const SignatureElement* element = FindInputElement(*pixel_shader, input.register_index, i);
      if (TakeSystemInput(*pixel_shader, input, element, i, inputs.system)) continue;
      const Place produced = element ? FindProduced(producer, *element, i) : Place{0};
      if (!produced) {
        error = Missing(element, input.register_index);
        return false;
      }
      // Components that read the same output share a slot, but each has a link with its own
      // interpolation.
      inputs.links.push_back({pixel_shader->FindInput(input.type, input.register_index, i),
                              IndexIn(record, produced, first_varying), input.interpolation});
      using enum dxbc::InterpolationMode;
      const auto mode = input.interpolation;
      // Gathered over all the links: one input with kLinearCentroid is enough to set both flags.
      inputs.has_perspective |= mode == kLinear || mode == kLinearCentroid || mode == kLinearSample;
      inputs.has_centroids |= mode == kLinearCentroid || mode == kLinearNoPerspectiveCentroid;
    }
  }
  return true;
}

bool LinkVertices(const Program& producer, const Program& consumer, RecordLayout& record,
                  VertexLinks& links, std::string& error) {
  for (const shader::RegisterDeclaration& input : consumer.declarations.inputs) {
    // Inputs without vertices do not come from the record, and the consumer has to find them
    // itself.
    if (input.vertex_count == 0) continue;
    if (links.size() < input.vertex_count) links.resize(input.vertex_count);
    for (int i = 0; i < 4; ++i) {
      if (!(input.mask >> i & 1)) continue;
      const SignatureElement* element = FindInputElement(consumer, input.register_index, i);
      const Place produced = element ? FindProduced(producer, *element, i) : Place{0};
      if (!produced) {
        error = Missing(element, input.register_index);
        return false;
      }
      // One slot serves all vertices, since each has a record of the same layout. What differs is
      // the consumer's place, which depends on the vertex.
      const uint16_t index = IndexIn(record, produced, 0);
      for (uint32_t vertex = 0; vertex < input.vertex_count; ++vertex) {
        links[vertex].push_back(
            {consumer.FindInput(input.type, input.register_index, i, vertex), index});
      }
    }
  }
  return true;
}

}  // namespace compat::d3d12
