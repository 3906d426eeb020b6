#include "pelisto/setup.h"

#include "base/file.h"
#include "base/json.h"
#include "base/text.h"
#include "model/identity.h"
#include "pelisto/configuration.h"
#include "pelisto/installation.h"
#include "pelisto/version.h"
#include "platform/link_key.h"
#include "platform/machine.h"
#include "platform/power.h"

namespace pelisto::program {
namespace {

template <class T, class E>
Result<T, std::string> with_text(Result<T, E> result) {
    if (!result) return std::unexpected(std::string(result.error().text()));
    return std::move(*result);
}

Result<model::DeviceRecord, std::string> local_record(const model::DeviceId& id, Timestamp now) {
    model::DeviceFields fields;
    fields.name = platform::host_name().value_or("Windows");
    fields.app_version = kVersion;
    fields.platform = model::kOwnPlatform;
    fields.form_factor = platform::has_battery() ? model::FormFactor::Laptop : model::FormFactor::Desktop;
    fields.created_at = now;
    fields.last_seen_at = now;
    return with_text(model::DeviceRecord::make(id, std::move(fields)));
}

Result<std::string, std::string> configuration(const model::DeviceRecord& device,
                                               const std::filesystem::path& cloud,
                                               const std::optional<std::filesystem::path>& sign_in) {
    if (!is_utf8(cloud.string())) return std::unexpected("Kurulum dizininin yolu UTF-8 olmalı.");
    auto record = json::write_tree(device);
    if (!record) return std::unexpected(record.error().text());
    json::Value file;
    file["device"] = std::move(*record);
    file["edition"] = "battery";
    file["firebase_config"] = cloud.string();
    if (sign_in) file["google_oauth_config"] = sign_in->string();
    file["profile"] = "default";
    file["protocol_version"] = 1;
    return json::write_lines(file);
}

}  // namespace

Result<model::DeviceId, std::string> installation_device_id(const std::optional<std::string>& hardware_uuid,
                                                            const RandomSource& random) {
    const auto identifier = with_text(request_id(random));
    if (!identifier) return std::unexpected(identifier.error());
    if (!hardware_uuid) return with_text(model::DeviceId::parse(*identifier));
    return with_text(model::identity::device("desktop:" + *hardware_uuid + ':' + *identifier));
}

Result<Outcome, std::string> init(const std::filesystem::path& data_folder,
                                  const std::filesystem::path& installation, Timestamp now,
                                  const RandomSource& random) {
    if (!data_folder.is_absolute() || !installation.is_absolute()) {
        return std::unexpected("Veri ve kurulum dizini mutlak yol olmalı.");
    }
    const std::filesystem::path path = data_folder / kConfigurationFile;
    std::error_code error;
    if (std::filesystem::exists(path, error)) return Outcome::Kept;
    const auto cloud = file_in(installation, kCloudFile);
    if (!cloud) return std::unexpected((installation / kCloudFile).string() + " bulunamadı.");

    const auto id = installation_device_id(platform::hardware_uuid(), random);
    if (!id) return std::unexpected(id.error());
    const auto device = local_record(*id, now);
    if (!device) return std::unexpected(device.error());
    const auto text = configuration(*device, *cloud, file_in(installation, kSignInFile));
    if (!text) return std::unexpected(text.error());

    if (const auto made = make_folder(data_folder); !made) return file_failure(data_folder, made.error());
    // A set-up that was quicker may have made its device a key by now.
    if (std::filesystem::exists(path, error)) return Outcome::Kept;
    if (const auto retired = platform::retire_link_key(data_folder); !retired) {
        return file_failure(data_folder, retired.error());
    }
    const auto written = create_file(path, *text);
    if (written) return Outcome::Written;
    if (written.error() == std::errc::file_exists) return Outcome::Kept;
    return file_failure(path, written.error());
}

}  // namespace pelisto::program
