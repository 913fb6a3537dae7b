// Guest memory for tests that load images: with a function table that no image may touch, and a way
// to see that nothing stays behind.
#pragma once

#include <image_builder/image.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>

#include <algorithm>
#include <span>

#include "testing/guest_memory_test.h"

namespace orvane::runtime {

class ImageFixture : public memory::GuestMemoryTest {
 protected:
  // A program with one of everything. Its 6 pages end before the function table.
  static image_builder::Image SampleImage(uint32_t base = kSmallPageBase) {
    using image_builder::SectionKind;
    const uint32_t page = base >= 0x90000000 ? 0x1000 : 0x10000;
    image_builder::Image image{.base = base};
    const auto at = [&](uint32_t pages, uint32_t offset) { return base + pages * page + offset; };
    image.entry_point = at(1, 0);
    image.alternate_title_ids = {0x11111111, 0x22222222};
    image.sections = {
        {".rdata", at(0, 0x400), SectionKind::kReadOnly, {'t', 'e', 'x', 't', 's'}, 0x800},
        {".text", at(1, 0), SectionKind::kCode, {0x38, 0x60, 0, 5, 0x4E, 0x80, 0, 0x20}, page + 8},
        {".data", at(3, 0), SectionKind::kData, image_builder::Bytes(0x300, 0xA5), 2 * page}};
    image.imports = {{"xboxkrnl.exe",
                      {{.ordinal = 0x0AD, .variable = at(0, 0x500)},
                       {.ordinal = 0x123, .variable = at(0, 0x504)},
                       {.ordinal = 0x321, .variable = at(0, 0x508), .thunk = at(1, 0x100)}}},
                     {"xam.xex", {{.ordinal = 7, .thunk = at(1, 0x110)}}}};
    image.exports = {{3, at(1, 0), "Start"}, {5, at(1, 4), "Return"}};
    image.resources = {{"4F560001", at(0, 0x400), 5}};
    image.exception_table = {at(0, 0x600), 16};
    return image;
  }

  static void SetUpTestSuite() {
    ASSERT_NO_FATAL_FAILURE(GuestMemoryTest::SetUpTestSuite());
    // One table after a program of up to 0x60000 bytes at either base.
    ASSERT_TRUE(memory_->InitializeFunctionTable(kLargePageBase + 0x10000, 0x1000, kLargePageBase,
                                                 kRoomForImage));
    std::ranges::fill(FunctionTable(), 0x5C);
  }

  void SetUp() override { free_pages_ = FreePages(); }
  void TearDown() override { EXPECT_TRUE(IsUntouched()); }

  // Whether function table and page tables are as they were before the test.
  bool IsUntouched() const {
    static const image_builder::Bytes table(FunctionTable().size(), 0x5C);
    return FreePages() == free_pages_ && std::ranges::equal(FunctionTable(), table);
  }

  static std::span<uint8_t> GuestBytes(uint32_t address, size_t size) {
    return {memory_->TranslateVirtual(address), size};
  }
  static std::span<uint8_t> FunctionTable() {
    return GuestBytes(kLargePageBase + kRoomForImage, 0x1000 * 2 + 0x20000);
  }

  // Both show the same memory.
  static constexpr uint32_t kLargePageBase = 0x82000000;
  static constexpr uint32_t kSmallPageBase = 0x92000000;
  static constexpr uint32_t kRoomForImage = 0x60000;

  ExportResolver resolver_;
  FunctionDispatcher dispatcher_{memory_.get(), &resolver_};

 private:
  static uint32_t FreePages() {
    return memory_->HeapForAddress(kLargePageBase)->unreserved_page_count() +
           memory_->HeapForAddress(kSmallPageBase)->unreserved_page_count();
  }

  uint32_t free_pages_ = 0;
};

}  // namespace orvane::runtime
