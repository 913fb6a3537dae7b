/*
 * Lays out an executable as it stands in memory, with the kind of each page. Exports come first,
 * as they add a section that the size and the headers must count. Then the memory is sized to
 * whole pages, the sections are copied and their pages marked, and the headers are written.
 * Imports come last because their records go over the sections' bytes. Addresses in the input are
 * absolute, and the base is taken off to find their place.
 */
#include <image_builder/image.h>

#include <algorithm>
#include <stdexcept>

namespace orvane::image_builder {
namespace {

constexpr uint32_t kNtHeaders = 0x80;
constexpr uint32_t kOptionalHeaderSize = 224;

uint32_t RoundUp(uint32_t value, uint32_t unit) {
  return (value + unit - 1) / unit * unit;
}
// A section may be larger than its data; the rest of it is zero in memory.
uint32_t SizeOf(const Section& section) {
  return std::max(section.size, static_cast<uint32_t>(section.data.size()));
}
uint32_t Characteristics(SectionKind kind) {
  // The flags of a PE section: code that can be read and run, data that can be read and written,
  // data that can only be read.
  switch (kind) {
    case SectionKind::kCode:
      return 0x60000020;
    case SectionKind::kData:
      return 0xC0000040;
    case SectionKind::kReadOnly:
      return 0x40000040;
  }
  return 0;
}

// The console's own table: offsets from the base for each ordinal, from the first one on.
Bytes ExportsByOrdinal(const Image& image) {
  // Needs at least one export, which Make checks. Ordinals 3 and 5 make three entries, and the
  // missing 4 gets 0.
  const auto [first, last] = std::ranges::minmax(image.exports, {}, &Export::ordinal);
  ByteWriter table;
  table.Zeros(32).Big<uint32_t>(image.base >> 16);
  table.Big<uint32_t>(last.ordinal - first.ordinal + 1u).Big<uint32_t>(first.ordinal);
  for (uint32_t ordinal = first.ordinal; ordinal <= last.ordinal; ++ordinal) {
    const auto found = std::ranges::find(image.exports, ordinal, &Export::ordinal);
    table.Big<uint32_t>(found == image.exports.end() ? 0 : found->address - image.base);
  }
  return table.Take();
}

// A PE export directory whose offsets count from its own start.
Bytes ExportsByName(const Image& image) {
  const auto count = static_cast<uint32_t>(image.exports.size());
  // With three exports the functions are at 40, the names at 52, the ordinals at 64 and the texts
  // at 72, as 6 bytes of ordinals are filled up to 8.
  const uint32_t functions = 40;
  const uint32_t names = functions + 4 * count;
  const uint32_t ordinals = names + 4 * count;
  const uint32_t texts = ordinals + RoundUp(2 * count, 4);
  ByteWriter directory;
  directory.Zeros(20).Little<uint32_t>(count).Little<uint32_t>(count);
  directory.Little<uint32_t>(functions).Little<uint32_t>(names).Little<uint32_t>(ordinals);
  for (const Export& entry : image.exports) directory.Little<uint32_t>(entry.address - image.base);
  // Adds up the lengths with their closing zeros, so the texts at the end must be written in this
  // same order.
  uint32_t text = texts;
  for (const Export& entry : image.exports) {
    directory.Little<uint32_t>(text);
    text += static_cast<uint32_t>(entry.name.size()) + 1;
  }
  for (uint16_t i = 0; i < count; ++i) directory.Little<uint16_t>(i);
  directory.AlignTo(4);
  for (const Export& entry : image.exports) directory.Text(entry.name, entry.name.size() + 1);
  return directory.Take();
}

Bytes PeHeaders(const Image& image, const std::vector<Section>& sections, uint32_t image_size) {
  ByteWriter pe;
  pe.Append(Bytes{'M', 'Z', 0x90, 0}).Zeros(56).Little<uint32_t>(kNtHeaders);
  pe.AlignTo(kNtHeaders).Text("PE", 4);
  pe.Little<uint16_t>(0x01F2).Little<uint16_t>(static_cast<uint16_t>(sections.size()));
  pe.Zeros(12).Little<uint16_t>(kOptionalHeaderSize).Little<uint16_t>(0x0102);

  const uint32_t optional_header = pe.size();
  // Moves forward only: an offset already passed would make the count wrap, so the fields are
  // written in rising order.
  const auto zeros_to = [&](uint32_t offset) { pe.Zeros(optional_header + offset - pe.size()); };
  pe.Little<uint16_t>(0x010B);
  zeros_to(16);
  pe.Little<uint32_t>(image.entry_point ? image.entry_point - image.base : 0);
  zeros_to(28);
  pe.Little<uint32_t>(image.base).Little<uint32_t>(image.page_size()).Little<uint32_t>(0x200);
  zeros_to(56);
  pe.Little<uint32_t>(image_size);
  zeros_to(68);
  pe.Little<uint16_t>(14);  // the console's subsystem
  zeros_to(92);
  // Sixteen directories, of which the first three stay empty; the fourth is the exception table.
  pe.Little<uint32_t>(16).Zeros(3 * 8);
  const Range& exceptions = image.exception_table;
  pe.Little<uint32_t>(exceptions.size ? exceptions.address - image.base : 0);
  pe.Little<uint32_t>(exceptions.size);
  zeros_to(kOptionalHeaderSize);

  for (const Section& section : sections) {
    const uint32_t offset = section.address - image.base;
    pe.Text(section.name, 8).Little<uint32_t>(SizeOf(section)).Little<uint32_t>(offset);
    pe.Little<uint32_t>(static_cast<uint32_t>(section.data.size())).Little<uint32_t>(offset);
    pe.Zeros(12).Little<uint32_t>(Characteristics(section.kind));
  }
  return pe.Take();
}

// Serves one Make, which gives the memory away. The sections are a copy, since the exports add one
// to them; the image is only referred to and must outlive the object.
class Layout {
 public:
  explicit Layout(const Image& image) : image_(image), sections_(image.sections) {}

  MemoryImage Make() {
    if (!image_.exports.empty()) AddExports();
    const uint32_t page_size = image_.page_size();
    // The end is at least 1, so an image without sections still gets a page.
    const uint32_t size = RoundUp(End(), page_size);
    memory_.bytes.resize(size);
    memory_.pages.assign(size / page_size, SectionKind::kReadOnly);

    const Bytes headers = PeHeaders(image_, sections_, size);
    for (const Section& section : sections_) {
      if (section.address < image_.base + headers.size()) {
        throw std::invalid_argument(section.name + " lies before or in the image's headers");
      }
      Put(section.address, section.data);
      MarkPages(section);
    }
    Put(image_.base, headers);
    for (const ImportLibrary& library : image_.imports) {
      for (const Import& import : library.imports) PutImport(import);
    }
    return std::move(memory_);
  }

 private:
  // One past the last section's last byte, from the base.
  uint32_t End() const {
    uint32_t end = 1;
    for (const Section& section : sections_) {
      end = std::max(end, section.address - image_.base + SizeOf(section));
    }
    return end;
  }

  void AddExports() {
    // Begins on a new page behind the other sections, so the read-only tables share none with
    // them.
    const uint32_t address = image_.base + RoundUp(End(), image_.page_size());
    Bytes tables = ExportsByOrdinal(image_);
    const Bytes directory = ExportsByName(image_);
    memory_.export_table = address;
    memory_.export_directory = {address + static_cast<uint32_t>(tables.size()),
                                static_cast<uint32_t>(directory.size())};
    tables.insert(tables.end(), directory.begin(), directory.end());
    sections_.push_back({".edata", address, SectionKind::kReadOnly, std::move(tables)});
  }

  void Put(uint32_t address, const Bytes& bytes) {
    const uint32_t offset = address - image_.base;
    // Compared in two steps so that no sum can wrap. An address below the base wraps to a large
    // offset and is refused by the first.
    if (offset > memory_.bytes.size() || bytes.size() > memory_.bytes.size() - offset) {
      throw std::invalid_argument("an address lies outside the image");
    }
    std::ranges::copy(bytes, memory_.bytes.begin() + offset);
  }

  // Where kinds meet in one page, it gets the one that allows most.
  void MarkPages(const Section& section) {
    // An empty section has no last byte, and the subtraction of 1 below would reach before its
    // start.
    if (SizeOf(section) == 0) return;
    const uint32_t first = (section.address - image_.base) / image_.page_size();
    const uint32_t last =
        (section.address - image_.base + SizeOf(section) - 1) / image_.page_size();
    for (uint32_t page = first; page <= last; ++page) {
      SectionKind& kind = memory_.pages[page];
      // Data wins over all and code over read-only, whatever the order of the sections: data and
      // then code stays data.
      const bool is_stronger = section.kind == SectionKind::kData || kind == SectionKind::kReadOnly;
      if (is_stronger) kind = section.kind;
    }
  }

  void PutImport(const Import& import) {
    // An address of 0 means that the import has no variable, or further down no thunk.
    if (import.variable) {
      Put(import.variable, ByteWriter().Big<uint32_t>(import.ordinal).Take());
    }
    if (import.thunk) {
      ByteWriter thunk;
      thunk.Big<uint32_t>(0x01000000u | import.ordinal).Big<uint32_t>(0x02000000u | import.ordinal);
      thunk.Big<uint32_t>(0x7D6903A6).Big<uint32_t>(0x4E800420);  // mtctr r11; bctr
      Put(import.thunk, thunk.Take());
    }
  }

  const Image& image_;
  std::vector<Section> sections_;
  MemoryImage memory_;
};

}  // namespace

MemoryImage LayOut(const Image& image) {
  return Layout(image).Make();
}

}  // namespace orvane::image_builder
