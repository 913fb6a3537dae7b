// A guest image that was loaded: its name, where it lies, its sections and its symbols. Filled
// while it loads and only read afterwards, so any thread may then ask.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::memory {
class Memory;
}

namespace orvane::runtime {

class FunctionDispatcher;

struct Section {
  std::string name;
  uint32_t address;
  uint32_t size;  // in memory
  uint8_t* host;
  bool is_executable;
  bool is_writable;
};

struct Symbol {
  static constexpr uint32_t kImportThunk = 2;

  std::string name;
  uint32_t address;
  uint32_t size;
  uint32_t kind;
};

class Module {
 public:
  // Without a dispatcher the module has no guest memory.
  explicit Module(FunctionDispatcher* function_dispatcher);
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;
  virtual ~Module() = default;

  virtual const std::string& name() const = 0;
  virtual bool is_executable() const = 0;
  virtual bool ContainsAddress(uint32_t) const { return true; }
  virtual uint32_t base_address() const { return 0; }
  virtual uint32_t image_size() const { return 0; }
  virtual uint32_t entry_point() const { return 0; }
  virtual uint32_t export_table_address() const { return 0; }
  virtual uint32_t exception_directory_rva() const { return 0; }
  virtual uint32_t exception_directory_size() const { return 0; }
  virtual uint32_t exception_directory_address() const { return 0; }

  // Look-ups give the first match in the image's order, or null.
  std::span<const Section> sections() const { return sections_; }
  const Section* FindSectionByName(std::string_view name) const;
  const Section* FindSectionByAddress(uint32_t address) const;
  bool IsExecutableAddress(uint32_t address) const;

  std::span<const Symbol> symbols() const { return symbols_; }
  const Symbol* FindSymbolByName(std::string_view name) const;
  const Symbol* FindSymbolByStartAddress(uint32_t address) const;
  const Symbol* FindSymbolByAddress(uint32_t address) const;

 protected:
  void AddSection(Section section) { sections_.push_back(std::move(section)); }
  void ClearSections() { sections_.clear(); }
  void AddSymbol(Symbol symbol) { symbols_.push_back(std::move(symbol)); }
  void ClearSymbols() { symbols_.clear(); }

  FunctionDispatcher* function_dispatcher() const { return function_dispatcher_; }
  memory::Memory* memory() const { return memory_; }

 private:
  FunctionDispatcher* function_dispatcher_;
  memory::Memory* memory_;
  std::vector<Section> sections_;
  std::vector<Symbol> symbols_;
};

}  // namespace orvane::runtime
