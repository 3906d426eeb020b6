/*
 * Keeps the devices of a person on a grid, at most one to a cell, and translates between that and
 * the stored form. from_stored() takes whatever tiles are usable and reports the others, so one
 * bad tile doesn't cost the whole arrangement. apply() then changes it one operation at a time and
 * leaves it as it was when it fails. to_stored() writes the result under the next revision. An
 * arrangement of a newer schema can be looked at, but apply() and validate() refuse it.
 */
#include "model/arrangement.h"

#include "base/json.h"

#include <algorithm>
#include <limits>
#include <set>

namespace pelisto::model {

using json::field;

namespace {

// Both ends belong to the grid, which makes 64 columns and 64 rows.
constexpr std::int64_t kFirst = -32;  // column and row
constexpr std::int64_t kLast = 31;
constexpr std::size_t kMostTiles = 32;
constexpr std::uint32_t kSchema = 1;

// Takes 64 bits so that the range is checked before the value is narrowed. A large stored number
// can't wrap round into a cell of the grid that way.
std::optional<Cell> grid_cell(std::int64_t x, std::int64_t y) {
    if (x < kFirst || x > kLast || y < kFirst || y > kLast) return std::nullopt;
    return Cell{static_cast<std::int32_t>(x), static_cast<std::int32_t>(y)};
}

bool read_tiles(json::Reader& in, const json::Value& value, std::map<std::string, StoredTile>& tiles) {
    const auto* members = value.as<json::Value::Object>();
    if (!members) return in.wrong_type(value, "a map");
    for (const auto& [key, item] : *members) {
        StoredTile tile;
        if (in.read(item, tile)) {
            tiles.insert_or_assign(key, tile);
        } else {
            // A key may occur twice. If the later tile can't be read, the earlier one goes as
            // well, so the last one counts in either case.
            tiles.erase(key);
        }
    }
    return true;
}

}  // namespace

constinit const json::Record Cell::json_table{"Cell", {field<&Cell::x>("x"), field<&Cell::y>("y")}};

constinit const json::Record Place::json_table{
    "Place", {field<&Place::device>("device"), field<&Place::cell>("cell")}};

constinit const json::Record Unplace::json_table{"Unplace", {field<&Unplace::device>("device")}};

constinit const json::Record StoredTile::json_table{"StoredTile",
                                                    {field<&StoredTile::x>("x"), field<&StoredTile::y>("y")}};

constinit const json::Record ArrangementFields::json_table{
    "ArrangementFields",
    {
        field<&ArrangementFields::schema>("schema"),
        field<&ArrangementFields::revision>("revision"),
        field<&ArrangementFields::updated_at>("updatedAt", json::read_only),
        field<&ArrangementFields::updated_by>("updatedBy"),
        field<&ArrangementFields::tiles, read_tiles>("tiles", json::defaulted),
    }};

constinit const json::Record DeviceArrangement::json_table{
    "ArrangementRepr",
    {
        field<&DeviceArrangement::tiles>("tiles"),
        field<&DeviceArrangement::revision>("revision"),
        field<&DeviceArrangement::read_only>("readOnly"),
    }};

bool Cell::on_grid() const {
    return grid_cell(x, y).has_value();
}

std::optional<Cell> Cell::step(ScreenEdge edge) const {
    // Widened first, so that a step from the largest or smallest 32-bit value doesn't overflow.
    const std::int64_t column = x;
    const std::int64_t row = y;
    switch (edge) {
        case ScreenEdge::Left: return grid_cell(column - 1, row);
        case ScreenEdge::Right: return grid_cell(column + 1, row);
        case ScreenEdge::Top: return grid_cell(column, row - 1);
        case ScreenEdge::Bottom: return grid_cell(column, row + 1);
    }
    return std::nullopt;
}

std::string_view ArrangementError::text() const {
    switch (kind_) {
        case OutOfRange: return "cell out of range";
        case Full: return "arrangement is full";
        case ReadOnly: return "arrangement schema is newer than this client";
        case DuplicateCell: return "two devices share one cell";
    }
    return {};
}

std::optional<DeviceId> DeviceArrangement::at(Cell cell) const {
    for (const auto& [device, taken] : tiles) {
        if (taken == cell) return device;
    }
    return std::nullopt;
}

std::optional<Cell> DeviceArrangement::cell_of(const DeviceId& device) const {
    const auto tile = tiles.find(device);
    if (tile == tiles.end()) return std::nullopt;
    return tile->second;
}

std::optional<DeviceId> DeviceArrangement::neighbour(const DeviceId& device, ScreenEdge edge) const {
    const std::optional<Cell> cell = cell_of(device);
    // There is no neighbour if the device has no tile, if the step leaves the grid or if the next
    // cell is empty. Empty cells aren't skipped to find a device further on.
    const std::optional<Cell> beyond = cell ? cell->step(edge) : std::nullopt;
    return beyond ? at(*beyond) : std::nullopt;
}

Result<void, ArrangementError> DeviceArrangement::apply(const ArrangementOp& op) {
    if (read_only) return std::unexpected(ArrangementError::ReadOnly);
    if (const auto* unplace = std::get_if<Unplace>(&op)) {
        // Taking away a device that has no tile succeeds too.
        tiles.erase(unplace->device);
        return {};
    }

    const auto& [device, cell] = std::get<Place>(op);
    if (!cell.on_grid()) return std::unexpected(ArrangementError::OutOfRange);
    const std::optional<Cell> former = cell_of(device);
    // Nothing moves, so this succeeds even in a full arrangement.
    if (former == cell) return {};
    const std::optional<DeviceId> occupant = at(cell);
    // Only a new device on an empty cell adds a tile. With 32 tiles a device can still move, or
    // take the cell of another one.
    if (!former && !occupant && tiles.size() >= kMostTiles) return std::unexpected(ArrangementError::Full);

    if (occupant && former) {
        // The two change places. With A on (0, 0) and B on (1, 0), placing A on (1, 0) puts B on
        // (0, 0).
        tiles[*occupant] = *former;
    } else if (occupant) {
        // A device that had no tile has no cell to give in return, so the occupant loses its own.
        tiles.erase(*occupant);
    }
    tiles[device] = cell;
    return {};
}

// Unlike validate(), this accepts a read-only arrangement, so its tiles can be checked as well.
Result<void, ArrangementError> DeviceArrangement::check_invariants() const {
    if (tiles.size() > kMostTiles) return std::unexpected(ArrangementError::Full);
    std::set<Cell> taken;
    for (const auto& [device, cell] : tiles) {
        if (!cell.on_grid()) return std::unexpected(ArrangementError::OutOfRange);
        if (!taken.insert(cell).second) return std::unexpected(ArrangementError::DuplicateCell);
    }
    return {};
}

Result<void, ArrangementError> DeviceArrangement::validate() const {
    if (read_only) return std::unexpected(ArrangementError::ReadOnly);
    return check_invariants();
}

std::vector<DroppedTile> DeviceArrangement::retain_devices(const std::function<bool(const DeviceId&)>& keep) {
    std::vector<DroppedTile> removed;
    std::erase_if(tiles, [&](const auto& tile) {
        if (keep(tile.first)) return false;
        // The id is copied into the result before the tile is erased.
        removed.emplace_back(std::string(tile.first.text()), TileDropReason::DeviceRemoved);
        return true;
    });
    return removed;
}

std::pair<DeviceArrangement, std::vector<DroppedTile>> DeviceArrangement::from_stored(
    const ArrangementFields& fields) {
    // The tiles of a newer schema are read all the same, and only changes are refused.
    DeviceArrangement arrangement{.revision = fields.revision, .read_only = fields.schema > kSchema};
    std::vector<DroppedTile> dropped;

    std::vector<std::pair<DeviceId, Cell>> candidates;
    // Claims are counted before any tile is placed, so that no device wins a shared cell by its
    // order. Two devices on (3, 4) are both dropped, and the cell stays empty.
    std::map<Cell, int> candidates_on;
    for (const auto& [key, tile] : fields.tiles) {
        const auto device = DeviceId::parse(key);
        const std::optional<Cell> cell = grid_cell(tile.x, tile.y);
        if (!device) {
            dropped.emplace_back(key, TileDropReason::NotADevice);
        } else if (!cell) {
            dropped.emplace_back(key, TileDropReason::CellOutOfRange);
        } else {
            candidates.emplace_back(*device, *cell);
            ++candidates_on[*cell];
        }
    }

    for (const auto& [device, cell] : candidates) {
        if (candidates_on[cell] > 1) {
            dropped.emplace_back(std::string(device.text()), TileDropReason::CellShared);
        } else if (arrangement.tiles.size() == kMostTiles) {
            // Candidates come in the order of their keys, so the same ones are kept each time.
            // Those on shared cells have been dropped before this and take up none of the 32
            // places.
            dropped.emplace_back(std::string(device.text()), TileDropReason::OverCapacity);
        } else {
            arrangement.tiles.emplace(device, cell);
        }
    }
    // The reports come from two passes, and sorting makes their order independent of that.
    std::ranges::sort(dropped);
    return {std::move(arrangement), std::move(dropped)};
}

ArrangementFields DeviceArrangement::to_stored(const DeviceId& writer) const {
    // The revision stays at the largest value, since one more would wrap round to 0 and look older
    // than all the others.
    const bool at_end = revision == std::numeric_limits<std::uint64_t>::max();
    ArrangementFields fields{
        .schema = kSchema, .revision = at_end ? revision : revision + 1, .updated_by = writer};
    for (const auto& [device, cell] : tiles) {
        fields.tiles.emplace(std::string(device.text()), StoredTile{cell.x, cell.y});
    }
    return fields;
}

}  // namespace pelisto::model
