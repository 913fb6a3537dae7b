// A page of the leaderboard as the game reads it: a tree of views, rows and columns, which lies in
// one block of guest memory. The enumerator's only item is its root.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <orvane/kernel/xam/retired_results.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>
#include <vector>

#include "kernel/xam/user/leaderboard_page.h"
#include "kernel/xam/user/local_user.h"

namespace orvane::kernel::xam {
namespace {

constexpr u32 kLastType = 3;
constexpr u32 kMaxRows = 100;
constexpr u32 kMaxSpecs = 64;
// Also the length of the id array in each spec, so raising it would change the layout the game
// fills in.
constexpr u32 kMaxColumns = 64;

// What the game wants of one view.
struct X_STATS_SPEC {
  // The count comes from the game unchecked, so it is cut to the array: 999 gives 64 columns. The
  // span points into this spec and must not outlive it.
  std::span<const be_u16> columns() const {
    return {column_ids, std::min<u32>(column_count, kMaxColumns)};
  }

  be_u32 view_id;
  be_u32 column_count;
  be_u16 column_ids[kMaxColumns];
};
static_assert(sizeof(X_STATS_SPEC) == 136);

struct X_USER_STATS_READ_RESULTS {
  be_u32 view_count;
  be_u32 views_address;
};

struct X_STATS_VIEW_RECORD {
  be_u32 view_id;
  be_u32 total_rows;
  be_u32 row_count;
  be_u32 rows_address;
};

struct X_STATS_ROW_RECORD {
  be_u64 xuid;
  be_u32 rank;
  be_u32 reserved_0c;
  be_i64 rating;
  char gamertag[16];
  be_u32 column_count;
  be_u32 columns_address;
};
static_assert(sizeof(X_STATS_ROW_RECORD) == 48);

struct X_STATS_COLUMN_RECORD {
  be_u16 column_id;
  uint8_t reserved_02[6];
  system::xam::X_USER_DATA data;
};
static_assert(sizeof(X_STATS_COLUMN_RECORD) == 24);

// Of the arrays below the root, when each begins at a multiple of the alignment.
u32 TreeSize(std::span<const X_STATS_SPEC> specs, size_t row_count, size_t alignment) {
  // One view of 10 rows and 3 columns at alignment 1 needs 16 + 10 * 48 + 10 * 3 * 24 = 1,216
  // bytes.
  size_t size = AlignUp(specs.size() * sizeof(X_STATS_VIEW_RECORD), alignment);
  for (const X_STATS_SPEC& spec : specs) {
    size += AlignUp(row_count * sizeof(X_STATS_ROW_RECORD), alignment);
    // Each row has its own array of columns, so the rounding comes before the multiplication.
    size += row_count * AlignUp(spec.columns().size() * sizeof(X_STATS_COLUMN_RECORD), alignment);
  }
  // At the limits of 64 views, 100 rows and 64 columns the sum is about 10 MB, far inside 32 bits.
  return static_cast<u32>(size);
}

// Fills a zeroed block of TreeSize bytes, the views first.
class TreeWriter {
 public:
  // The address has to be a multiple of kSystemBlockAlignment, since Take rounds only the sizes.
  // The page is held by reference and must outlive the writer.
  TreeWriter(const LeaderboardPage& page, uint32_t address) : page_(page), next_(address) {}

  void WriteViews(std::span<const X_STATS_SPEC> specs) {
    // Taken first, so that the views lie at the very start of the block, where the root points.
    const auto views = Take<X_STATS_VIEW_RECORD>(specs.size());
    for (size_t i = 0; i < specs.size(); ++i) {
      // Each view repeats the rows of the one page; only the columns can differ. WriteRows moves
      // next_ on, so a view's rows and columns lie before those of the next view.
      views.get()[i] = {specs[i].view_id, page_.total_rows, static_cast<u32>(page_.rows.size()),
                        WriteRows(specs[i])};
    }
  }

 private:
  // Null for none.
  template <typename Record>
  MappedPtr<Record> Take(size_t count) {
    // An empty page thus gives a rows_address of 0, and TreeSize adds nothing for it either.
    if (count == 0) return {};
    const uint32_t address = next_;
    // The same rounding as in TreeSize. If the two differed, the last arrays could run past the
    // block.
    next_ += AlignUp(static_cast<u32>(count * sizeof(Record)), kSystemBlockAlignment);
    return {kernel_state()->memory()->TranslateVirtual<Record>(address), address};
  }

  uint32_t WriteRows(const X_STATS_SPEC& spec) {
    const auto rows = Take<X_STATS_ROW_RECORD>(page_.rows.size());
    for (u32 i = 0; i < page_.rows.size(); ++i) {
      const LanPlayerRecord& player = page_.rows[i];
      // Fields not named here become 0. WriteColumns runs while the record is being built, so the
      // columns follow the array of rows, one row's after the other's.
      rows.get()[i] = {.xuid = player.xuid,
                       .rank = page_.first_rank + i,
                       .rating = player.battle_points,
                       .column_count = static_cast<u32>(spec.columns().size()),
                       .columns_address = WriteColumns(spec, player)};
      // Has to come after the assignment, which sets the whole record and so clears the gamertag.
      WriteGuestText(rows.get()[i].gamertag, player.gamertag);
    }
    return rows.guest_address;
  }

  uint32_t WriteColumns(const X_STATS_SPEC& spec, const LanPlayerRecord& player) {
    const auto columns = Take<X_STATS_COLUMN_RECORD>(spec.columns().size());
    X_STATS_COLUMN_RECORD* column = columns.get();
    for (const uint16_t id : spec.columns()) {
      // The reserved bytes are not written; they are 0 only if the block came zeroed.
      column->column_id = id;
      column->data.type = system::xam::UserDataType::kInt32;
      column->data.Set(ColumnValue(player, spec.view_id, id));
      ++column;
    }
    return columns.guest_address;
  }

  const LeaderboardPage& page_;
  uint32_t next_;
};

// Games close it and go on reading the tree.
class StatsEnumerator final : public system::XStaticUntypedEnumerator {
 public:
  StatsEnumerator(system::KernelState* kernel_state, u32 view_count, u32 tree, u32 tree_size)
      : XStaticUntypedEnumerator(kernel_state, 1, sizeof(X_USER_STATS_READ_RESULTS)),
        tree_(tree),
        tree_size_(tree_size) {
    *reinterpret_cast<X_USER_STATS_READ_RESULTS*>(AppendItem()) = {view_count, tree};
  }
  // The enumerator owns the block until here, then hands it on instead of freeing it, because the
  // game may still hold addresses into it.
  ~StatsEnumerator() override { retired_->Add(tree_, tree_size_); }

 private:
  // Held by the enumerator itself, so the destructor can still use it when the module has dropped
  // its own pointer.
  const std::shared_ptr<RetiredResults> retired_ = XamModule::Current()->retired_statistics();
  const u32 tree_;
  const u32 tree_size_;
};

void LogSpec(size_t index, const X_STATS_SPEC& spec, size_t row_count) {
  if (!IsKnownView(spec.view_id)) {
    log::Warn(krnl_category(),
              "[XEXONLINE][LEADERBOARD] unknown view {:08X}; preserving requested columns with "
              "zero/default values",
              spec.view_id.get());
  }
  const std::vector<uint16_t> ids(spec.columns().begin(), spec.columns().end());
  log::Info(krnl_category(),
            "[XEXONLINE][LEADERBOARD] spec={} view={:08X} columns={} [{:04X}] returned_rows={}",
            index, spec.view_id.get(), ids.size(), fmt::join(ids, ","), row_count);
}

}  // namespace

u32 XamUserCreateStatsEnumerator_entry(u32 title_id, u32 type, u64 pivot, u32 max_rows,
                                       u32 spec_count, MappedPtr<X_STATS_SPEC> guest_specs,
                                       mapped_u32 out_buffer_size, mapped_u32 out_handle) {
  constexpr EnumeratorSource kSource = {kGameInterfaceAppId, 0xB0023, 0xB0024};
  // Both are cleared right after this test, so each later failure leaves the game a size and a
  // handle of 0.
  if (!out_buffer_size || !out_handle) return X_ERROR_INVALID_PARAMETER;
  *out_buffer_size = 0;
  *out_handle = 0;
  if (type > kLastType || !guest_specs || max_rows == 0 || max_rows > kMaxRows || spec_count == 0 ||
      spec_count > kMaxSpecs) {
    log::Warn(krnl_category(),
              "XamUserCreateStatsEnumerator rejected title={:08X} type={} pivot={:016X} rows={} "
              "specs={} ptr={:08X}",
              title_id, type, pivot, max_rows, spec_count, guest_specs.guest_address);
    return X_ERROR_INVALID_PARAMETER;
  }

  // A copy, so that the tree that is written is the one that was measured.
  const std::vector specs(guest_specs.get(), guest_specs.get() + spec_count);
  const LeaderboardPage page = ReadLeaderboardPage(pivot, max_rows);
  const u32 tree_size = TreeSize(specs, page.rows.size(), kSystemBlockAlignment);
  const u32 tree = kernel_state()->memory()->SystemAlloc(tree_size, kSystemBlockAlignment);
  if (tree == 0) return X_STATUS_NO_MEMORY;
  TreeWriter(page, tree).WriteViews(specs);
  for (size_t i = 0; i < specs.size(); ++i) LogSpec(i, specs[i], page.rows.size());

  // From here on the enumerator owns the tree, so the early return below has nothing to free.
  const auto enumerator =
      system::make_object<StatsEnumerator>(kernel_state(), spec_count, tree, tree_size);
  const X_STATUS status = InitializeEnumerator(*enumerator, kEveryUser, kSource);
  if (XFailed(status)) return status;
  // The game is told the size without padding: 8 + 16 + 120 per row for one view of 3 columns, so
  // 1,224 for 10 rows. The block itself was measured with padding.
  const u32 size = u32{sizeof(X_USER_STATS_READ_RESULTS)} + TreeSize(specs, page.rows.size(), 1);
  *out_buffer_size = size;
  *out_handle = enumerator->handle();
  log::Info(krnl_category(),
            "[XEXONLINE][LEADERBOARD] XamUserCreateStatsEnumerator title={:08X} type={} "
            "pivot={:016X} requested_rows={} returned_rows={} specs={} size={} -> handle={:08X}",
            title_id, type, pivot, max_rows, page.rows.size(), spec_count, size,
            enumerator->handle());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserCreateStatsEnumerator);

}  // namespace orvane::kernel::xam
