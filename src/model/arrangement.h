#pragma once

#include "base/names.h"
#include "base/result.h"
#include "base/time.h"
#include "model/ids.h"

#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// How a person's devices stand next to each other, each on a cell of a grid: it decides which device the
// pointer reaches across an edge of a screen.
namespace pelisto::model {

enum class ScreenEdge : std::uint8_t { Left, Right, Top, Bottom };
constexpr auto json_names(ScreenEdge) {
    return json::names("LEFT", "RIGHT", "TOP", "BOTTOM");
}

// Columns grow to the right, rows downwards. The grid has the 64 by 64 cells from (-32, -32) to (31, 31); a
// Cell may lie beyond it.
struct Cell {
    std::int32_t x = 0;
    std::int32_t y = 0;

    bool on_grid() const;

    // The cell across that edge; none where the grid ends.
    std::optional<Cell> step(ScreenEdge edge) const;

    friend auto operator<=>(const Cell&, const Cell&) = default;
    static const json::Record json_table;
};

struct Place {
    DeviceId device;
    Cell cell;

    bool operator==(const Place&) const = default;
    static const json::Record json_table;
};

struct Unplace {
    DeviceId device;

    bool operator==(const Unplace&) const = default;
    static const json::Record json_table;
};

// One edit. Lists of them are applied front to back.
using ArrangementOp = std::variant<Place, Unplace>;
constexpr auto json_union(const ArrangementOp*) {
    return json::tagged("ArrangementOp", "op", "PLACE", "UNPLACE");
}

class ArrangementError {
public:
    enum Kind : std::uint8_t { OutOfRange, Full, ReadOnly, DuplicateCell };

    constexpr ArrangementError(Kind kind) : kind_(kind) {}

    constexpr Kind kind() const { return kind_; }
    std::string_view text() const;

    friend constexpr bool operator==(ArrangementError, ArrangementError) = default;

private:
    Kind kind_;
};

struct StoredTile {
    std::int64_t x = 0;
    std::int64_t y = 0;

    bool operator==(const StoredTile&) const = default;
    static const json::Record json_table;
};

// The document in which an arrangement is stored. It takes whatever another version or a damaged store may
// hold: tiles that cannot be read vanish, and only DeviceArrangement::from_stored judges the others.
struct ArrangementFields {
    std::uint32_t schema = 0;
    std::uint64_t revision = 0;
    std::optional<Timestamp> updated_at;  // set by the store; never written
    DeviceId updated_by;
    std::map<std::string, StoredTile> tiles;  // by the text of the device's identifier

    bool operator==(const ArrangementFields&) const = default;
    static const json::Record json_table;
};

enum class TileDropReason : std::uint8_t {
    NotADevice,
    CellOutOfRange,
    CellShared,
    OverCapacity,
    DeviceRemoved
};

// A stored tile that has no place in the arrangement.
struct DroppedTile {
    std::string key;
    TileDropReason reason{};

    friend auto operator<=>(const DroppedTile&, const DroppedTile&) = default;
};

// The arrangement itself: at most 32 devices, each on a cell of the grid of its own. Its operations keep it
// so. Equal to another only if the revision is equal too.
struct DeviceArrangement {
    std::map<DeviceId, Cell> tiles;
    std::uint64_t revision = 0;  // of the stored document; edits leave it as it is
    bool read_only = false;      // the stored document is of a schema that this version does not know

    std::optional<DeviceId> at(Cell cell) const;
    std::optional<Cell> cell_of(const DeviceId& device) const;

    // The device on the cell across that edge of the device's own cell.
    std::optional<DeviceId> neighbour(const DeviceId& device, ScreenEdge edge) const;

    // Placing a device on the cell of another one swaps the two; if it had no cell yet, the other one leaves
    // the grid. After a failure nothing has changed.
    Result<void, ArrangementError> apply(const ArrangementOp& op);

    // Whether the tiles keep the rules, as a read-only arrangement does too.
    Result<void, ArrangementError> check_invariants() const;

    // Whether it may be edited and stored: neither read-only nor against the rules.
    Result<void, ArrangementError> validate() const;

    // Takes the devices off the grid that `keep` refuses, in a read-only arrangement too, and tells which.
    std::vector<DroppedTile> retain_devices(const std::function<bool(const DeviceId&)>& keep);

    // The arrangement and, sorted, the tiles that were left out. Of several tiles on one cell none is kept,
    // since nobody can tell which one was meant.
    static std::pair<DeviceArrangement, std::vector<DroppedTile>> from_stored(
        const ArrangementFields& fields);

    // The document that follows the one this was read from, as written by that device. It is always of the
    // schema of this version: storing a read-only arrangement would destroy what the newer one holds, so
    // see to `validate` first.
    ArrangementFields to_stored(const DeviceId& writer) const;

    bool operator==(const DeviceArrangement&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::model
