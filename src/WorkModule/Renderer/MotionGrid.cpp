/*
 * Turns the camera's bit map of moved cells into lines along cell borders. Grid first scales the
 * map to the size of the picture; DrawMotionGrid then walks the grid lines, upright ones before
 * level ones, and DrawRuns joins neighbouring borders so that a long edge goes out as one line.
 * Ends are computed in window pixels, turned with the picture if the view is rotated, mapped by
 * the view and handed to the caller's draw function together with its context. Nothing is kept
 * between calls.
 */
#include "src/WorkModule/Renderer/MotionGrid.h"

#include <algorithm>
#include <bitset>
#include <memory>
#include <new>

#include "ZelvoPlayer.h"

namespace {

constexpr uint32_t kMostColumns = 256;
constexpr uint32_t kMostDrawn = 32;  // columns of the camera's grid

// The camera's grid in the size of the picture, with a border of cells that never move.
class Grid {
 public:
  // Sides round up, so a partial cell at the edge counts: a picture 700 wide with cells of 16 has
  // 44 columns. The scales divide by the reference size, which DrawMotionGrid has checked for
  // zero.
  Grid(const _MOTION_DETECT_INFO& motion, const OverlayView& view)
      : columns_(std::min((view.width + motion.cell_width - 1) / motion.cell_width, kMostColumns)),
        rows_(std::min((view.height + motion.cell_height - 1) / motion.cell_height, ZELVO_MOST_MOTION_ROWS)) {
    const bool same = motion.reference_width == view.width && motion.reference_height == view.height;
    const float scale_x = same ? 1 : static_cast<float>(view.width) / static_cast<float>(motion.reference_width);
    const float scale_y = same ? 1 : static_cast<float>(view.height) / static_cast<float>(motion.reference_height);
    for (uint32_t row = 0; row < motion.rows; ++row) {
      const Range to_rows(row, scale_y, rows_);
      // Later rows would start even further down, so nothing after this one can fall into the
      // picture.
      if (to_rows.begin >= rows_) break;
      std::bitset<kMostColumns> cells;
      for (uint32_t column = 0; column < motion.columns; ++column) {
        // The leftmost cell is the highest bit of a byte: column 10 is bit 0x20 of byte 1.
        if (!(motion.row[row][column / 8] & 0x80 >> column % 8)) continue;
        const Range to_columns(column, scale_x, columns_);
        for (uint32_t i = to_columns.begin; i < to_columns.end; ++i) cells.set(i);
      }
      // Or, not assignment: when the map is scaled down, several of the camera's rows fall on the
      // same row here.
      for (uint32_t i = to_rows.begin; i < to_rows.end; ++i) cells_[i] |= cells;
    }
  }

  uint32_t Columns() const { return columns_; }
  uint32_t Rows() const { return rows_; }
  // Whether a border runs along the left side of a cell, or along its upper side.
  bool HasLeft(uint32_t column, uint32_t row) const { return Moved(column, row) || (column && Moved(column - 1, row)); }
  bool HasTop(uint32_t column, uint32_t row) const { return Moved(column, row) || (row && Moved(column, row - 1)); }

 private:
  // The cells that one of the camera's covers. A sliver of the last one doesn't count.
  struct Range {
    uint32_t begin;
    uint32_t end;
    // With scale 1.5, cell 0 spans 0 to 1.5 and covers cells 0 and 1; cell 1 spans 1.5 to 3 and
    // covers 1 and 2, as an end exactly on a border adds no cell. A cell that starts before most
    // covers at least one. The limit of most + 1 keeps the conversion to an integer in range.
    Range(uint32_t cell, float scale, uint32_t most) {
      const float from = static_cast<float>(cell) * scale;
      const float to = std::min(static_cast<float>(cell + 1) * scale, static_cast<float>(most) + 1);
      begin = from < static_cast<float>(most) ? static_cast<uint32_t>(from) : most;
      const auto last = static_cast<uint32_t>(to);
      const bool sliver = begin < last && to - static_cast<float>(last) < 0.001f;
      end = std::min(sliver ? last : last + 1, most);
    }
  };
  // False outside the grid, so that callers may ask for the column or row just behind the last.
  bool Moved(uint32_t column, uint32_t row) const { return column < columns_ && row < rows_ && cells_[row][column]; }

  const uint32_t columns_;
  const uint32_t rows_;
  std::bitset<kMostColumns> cells_[ZELVO_MOST_MOTION_ROWS];
};

// Calls draw(start, end) for every run of cells along a grid line that have a border there.
template <typename HasBorder, typename Draw>
void DrawRuns(uint32_t cells, HasBorder has_border, Draw draw) {
  for (uint32_t start = 0; start < cells; ++start) {
    if (!has_border(start)) continue;
    uint32_t end = start + 1;
    while (end < cells && has_border(end)) ++end;
    draw(start, end);
    // The cell at end has no border or lies behind the last one, so the loop's increment may skip
    // it.
    start = end;
  }
}

}  // namespace

uint32_t DrawMotionGrid(const _MOTION_DETECT_INFO& motion, const OverlayView& view, DrawMotionLine draw,
                        void* context) {
  // Zero sizes would be divisors below, and larger counts would read past the camera's map.
  if (!motion.reference_width || !motion.reference_height || !motion.cell_width || !motion.cell_height ||
      motion.rows > ZELVO_MOST_MOTION_ROWS || motion.columns > kMostDrawn || !view.width || !view.height) {
    return MP_E_PARAMETER;
  }
  const std::unique_ptr<const Grid> grid(new (std::nothrow) Grid(motion, view));
  if (!grid) return MP_E_NO_MEMORY;

  // Size of a cell in window pixels: 16 of a picture 704 wide make 8 in a window of 352.
  const float cell_width =
      static_cast<float>(motion.cell_width) * static_cast<float>(view.window_width) / static_cast<float>(view.width);
  const float cell_height =
      static_cast<float>(motion.cell_height) * static_cast<float>(view.window_height) / static_cast<float>(view.height);
  auto column = [&](uint32_t cells) { return ToInt(static_cast<float>(cells) * cell_width); };
  auto row = [&](uint32_t cells) { return ToInt(static_cast<float>(cells) * cell_height); };
  auto line = [&](int from_x, int from_y, int to_x, int to_y) {
    int ends[2][2] = {{from_x, from_y}, {to_x, to_y}};
    for (auto& [x, y] : ends) {
      if (view.angle != kNotRotated) {
        const IntelPoint turned = view.Turn(IntelPoint{static_cast<float>(x) / static_cast<float>(view.window_width),
                                                       static_cast<float>(y) / static_cast<float>(view.window_height)});
        x = view.Column(turned.x);
        y = view.Row(turned.y);
      }
      x = view.MapColumn(x);
      y = view.MapRow(y);
    }
    draw(context, ends[0][0], ends[0][1], ends[1][0], ends[1][1]);
  };
  // One step more than there are columns: the right border of the last column is the left side of
  // the one behind it. The rows below do the same.
  for (uint32_t c = 0; c <= grid->Columns(); ++c) {
    DrawRuns(
        grid->Rows(), [&](uint32_t r) { return grid->HasLeft(c, r); },
        [&](uint32_t start, uint32_t end) { line(column(c), row(start), column(c), row(end)); });
  }
  for (uint32_t r = 0; r <= grid->Rows(); ++r) {
    DrawRuns(
        grid->Columns(), [&](uint32_t c) { return grid->HasTop(c, r); },
        [&](uint32_t start, uint32_t end) { line(column(start), row(r), column(end), row(r)); });
  }
  return MP_OK;
}
