#include "pelisto/self_install.h"

#include "async/loop.h"
#include "base/file.h"
#include "base/program.h"
#include "pelisto/desktop_entries.h"
#include "pelisto/installation.h"
#include "pelisto/setup.h"
#include "platform/child.h"
#include "platform/end_programs.h"
#include "platform/library.h"
#include "platform/own_process.h"

#include <cerrno>
#include <csignal>
#include <cstdint>
#include <system_error>
#include <utility>
#include <vector>

namespace pelisto::program {
namespace {

namespace fs = std::filesystem;
using Done = Result<void, std::string>;

enum class Kind : std::uint8_t { Program, Required, Optional };

constexpr std::pair<std::string_view, Kind> kPackage[]{
    {"pelisto", Kind::Program},
    {"pelisto-desktop", Kind::Program},
    {"pelisto-accessory-helper", Kind::Program},
    {"pelisto-accessory-helper-LICENSE", Kind::Required},
    {"pelisto-accessory-helper-NOTICE.md", Kind::Required},
    {"pelisto-accessory-helper-source.tar.gz", Kind::Required},
    {kCloudFile, Kind::Required},
    {kSignInFile, Kind::Optional},
    {"README.txt", Kind::Optional},
};
constexpr std::size_t kLargestFile = 1 << 30;
constexpr std::uintmax_t kMegabyte = 1'000'000;
constexpr std::string_view kArrivals = ".new";  // a folder in the installation, while it is updated

// What the programs need beyond this one and a fresh desktop lacks, with Debian's packages of it.
constexpr std::pair<const char*, std::string_view> kLibraries[]{
    {"libQt6Widgets.so.6", "libqt6widgets6"},
    {"libhidapi-hidraw.so.0", "libhidapi-hidraw0"},
};

Done look_for_libraries() {
    std::string missing;
    for (const auto& [library, package] : kLibraries) {
        if (!platform::has_library(library)) missing.append(" ").append(package);
    }
    if (missing.empty()) return {};
    return std::unexpected("Eksik paketler var. Önce şunu çalıştırın: sudo apt install" + missing);
}

async::Task<> stop_running() {
    // We may have been started from another device, in a shell that ends with the copy whose link it uses.
    std::signal(SIGHUP, SIG_IGN);
    std::vector<std::string> programs;
    for (const auto& [name, kind] : kPackage) {
        if (kind == Kind::Program) programs.emplace_back(name);
    }
    return platform::end_programs(programs);
}

void remove_arrivals(const fs::path& installation) {
    std::error_code error;
    fs::remove_all(installation / kArrivals, error);
    remove_leftovers(installation, async::utc_now());
}

Done look_for_files(const fs::path& package) {
    for (const auto& [name, kind] : kPackage) {
        if (kind != Kind::Optional && !file_in(package, name))
            return std::unexpected("Pakette " + std::string(name) + " eksik.");
    }
    return {};
}

// In megabytes, with one for what is written besides.
std::uintmax_t room_for(const fs::path& package) {
    std::uintmax_t bytes = kMegabyte;
    for (const auto& [name, kind] : kPackage) {
        std::error_code missing;
        const std::uintmax_t size = fs::file_size(package / name, missing);
        if (!missing) bytes += size;
    }
    return (bytes + kMegabyte - 1) / kMegabyte;
}

Done copy_files(const fs::path& package, const fs::path& target) {
    const std::uintmax_t room = room_for(package);
    const auto failed = [&](std::error_code error) {
        const bool is_full = error == std::errc::no_space_on_device || error.value() == EDQUOT;
        if (!is_full) return file_failure(target.parent_path(), error);
        return std::unexpected("Kurulum için yeterli yer yok. En az " + std::to_string(room) +
                               " MB boş yer gerekiyor.");
    };
    if (const auto made = make_folder(target); !made) return failed(made.error());
    std::error_code unknown;
    const fs::space_info disk = fs::space(target, unknown);
    if (!unknown && disk.available < room * kMegabyte)
        return failed(make_error_code(std::errc::no_space_on_device));
    for (const auto& [name, kind] : kPackage) {
        const auto source = file_in(package, name);
        if (!source) continue;
        const auto contents = read_file(*source, kLargestFile);
        if (!contents) return file_failure(*source, contents.error());
        const auto copied = kind == Kind::Program ? replace_program(target / name, *contents)
                                                  : replace_file(target / name, *contents);
        if (!copied) return failed(copied.error());
    }
    return {};
}

Done move_files(const fs::path& from, const fs::path& installation) {
    for (const auto& [name, kind] : kPackage) {
        std::error_code error;
        if (file_in(from, name)) fs::rename(from / name, installation / name, error);
        if (error) return file_failure(installation / name, error);
    }
    return {};
}

// All files are written before the first one takes its place: an update that fails leaves the old version
// whole.
Done copy_package(const fs::path& package, const fs::path& installation) {
    remove_arrivals(installation);
    const fs::path arrivals = installation / kArrivals;
    auto done = copy_files(package, arrivals);
    if (done) done = move_files(arrivals, installation);
    remove_arrivals(installation);
    return done;
}

bool is_same(const fs::path& one, const fs::path& other) {
    std::error_code error;
    return fs::equivalent(one, other, error);
}

// Those that are left.
std::vector<fs::path> remove_files(const fs::path& installation) {
    remove_arrivals(installation);
    const auto own = platform::program_file();
    std::vector<std::string_view> names;
    for (const auto& [name, kind] : kPackage) names.push_back(name);
    names.push_back(kIconFile);

    std::vector<fs::path> left;
    for (const auto name : names) {
        const fs::path file = installation / name;
        std::error_code error;
        const bool runs_here = own && is_same(file, *own);
        if (!runs_here) fs::remove(file, error);
        if (runs_here || error) left.push_back(file);
    }
    return left;
}

}  // namespace

async::Task<Done> self_install() {
    const auto own = platform::program_file();
    if (!own) co_return std::unexpected(own.error().message());
    const auto package = own->parent_path();
    auto installation = programs_dir();
    if (!installation) co_return failure(installation);
    auto data = data_dir();
    if (!data) co_return failure(data);
    if (auto ready = look_for_libraries(); !ready) co_return ready;

    if (!is_same(package, *installation)) {
        if (auto complete = look_for_files(package); !complete) co_return complete;
        if (auto copied = copy_package(package, *installation); !copied) co_return copied;
    }
    auto set_up = init(*data, *installation, async::utc_now());
    if (!set_up) co_return failure(set_up);
    const std::string outcome = *set_up == Outcome::Written ? "Cihaz yapılandırması yazıldı: "
                                                            : "Mevcut cihaz yapılandırması korundu: ";
    auto told = print(outcome + data->string() + '\n');     // perhaps to nobody any more
    const auto added = add_desktop_entries(*installation);  // for want of one, nobody goes without Pelisto

    co_await stop_running();
    const auto started = platform::start_detached(*installation / "pelisto", {"start", *data});
    if (!started) co_return std::unexpected(started.error().message());
    if (told) told = print("Pelisto kuruldu: " + installation->string() + '\n');
    if (!told) co_return told;
    if (!added) co_return added;
    co_return print("Oturum açılışında otomatik başlar. Kaldırmak için: pelisto self-uninstall\n");
}

async::Task<Done> self_uninstall() {
    auto installation = programs_dir();  // without one, the start at sign-in ends all the same
    auto entries = remove_desktop_entries(installation.value_or(""));
    if (!entries) co_return failure(entries);
    co_await stop_running();
    if (!installation) co_return failure(installation);
    const auto files = remove_files(*installation);
    std::error_code not_empty;  // what is not ours stays
    if (files.empty()) fs::remove(*installation, not_empty);

    std::string outcome;
    if (entries->empty()) outcome = "Otomatik başlatma kaldırıldı.\n";
    for (const auto& left : {*entries, files}) {
        for (const auto& file : left) outcome += "Elle silinmesi gereken dosya: " + file.string() + '\n';
    }
    if (auto told = print(outcome); !told) co_return told;
    auto data = data_dir();
    if (!data) co_return failure(data);
    co_return print("Cihaz verisi korunuyor; tamamen silmek için bu klasörü silin: " + data->string() + '\n');
}

}  // namespace pelisto::program
