#include "pelisto/setup.h"

#include "base/file.h"
#include "base/testing.h"
#include "model/identity.h"
#include "pelisto/configuration.h"
#include "pelisto/installation.h"

#include <algorithm>
#include <cstdlib>
#include <thread>

#include <gmock/gmock.h>

namespace pelisto::program {
namespace {

using pelisto::testing::TestFolder;
using ::testing::IsEmpty;

const Timestamp kNow = Timestamp::from_unix(1'767'225'600, 123'456'789).value();
constexpr std::size_t kPlenty = 10000;

bool ones(std::span<std::uint8_t> bytes) {
    std::ranges::fill(bytes, 1);
    return true;
}

class SetUp : public ::testing::Test {
protected:
    SetUp() { EXPECT_TRUE(create_file(installation_ / kCloudFile, "{}")); }

    TestFolder installation_;
    TestFolder home_;
    std::filesystem::path data_ = home_ / "a/b";
};

TEST_F(SetUp, WritesWhatTheDaemonReads) {
    ::setenv("COMPUTERNAME", " Masa ", 1);
    EXPECT_EQ(init(data_, installation_.path(), kNow), Outcome::Written);
    const std::string text = read_file(data_ / "desktop.json", kPlenty).value();
    EXPECT_TRUE(text.starts_with("{\n  \"device\": {\n    \"appVersion\": \"")) << text;
    EXPECT_TRUE(text.ends_with(",\n  \"profile\": \"default\",\n  \"protocol_version\": 1\n}")) << text;

    const auto configuration = load_configuration(data_, std::nullopt);
    ASSERT_TRUE(configuration);
    EXPECT_EQ(configuration->device.fields.name, "Masa");
    EXPECT_EQ(configuration->device.fields.created_at, kNow);
    EXPECT_EQ(configuration->firebase_config, installation_ / kCloudFile);
    EXPECT_EQ(configuration->google_oauth_config, std::nullopt);
    EXPECT_EQ(configuration->edition, "battery");

    EXPECT_TRUE(create_file(installation_ / kSignInFile, "{}"));
    const auto other = home_ / "other";
    EXPECT_EQ(init(other, installation_.path(), kNow), Outcome::Written);
    const auto other_configuration = load_configuration(other, std::nullopt);
    EXPECT_EQ(other_configuration->google_oauth_config, installation_ / kSignInFile);
    EXPECT_NE(other_configuration->device.id, configuration->device.id);
}

TEST_F(SetUp, SaysWhatIsMissingAndLeavesNothing) {
    EXPECT_EQ(init("data", installation_.path(), kNow).error(), "Veri ve kurulum dizini mutlak yol olmalı.");
    EXPECT_EQ(init(data_, "here", kNow).error(), "Veri ve kurulum dizini mutlak yol olmalı.");
    EXPECT_EQ(init(data_, home_.path(), kNow).error(),
              (home_ / "firebase-web-config.json").string() + " bulunamadı.");
    const auto no_random = [](std::span<std::uint8_t>) { return false; };
    EXPECT_EQ(init(data_, installation_.path(), kNow, no_random).error(), "the system gave no random bytes");
    EXPECT_THAT(home_.names(), IsEmpty());

    const pelisto::testing::UnwritableFolder unwritable(home_.path());
    EXPECT_FALSE(init(home_.path(), installation_.path(), kNow));
    EXPECT_THAT(home_.names(), IsEmpty());
}

TEST_F(SetUp, NeverReplacesADevice) {
    std::filesystem::create_directories(data_ / "desktop.json");
    EXPECT_EQ(init(data_, home_.path(), kNow), Outcome::Kept);

    for (int round = 0; round < 20; ++round) {
        const auto folder = home_ / std::to_string(round);
        std::vector<Result<Outcome, std::string>> outcomes(4, std::unexpected("none"));
        {
            std::vector<std::jthread> threads;
            for (auto& outcome : outcomes) {
                threads.emplace_back([&] { outcome = init(folder, installation_.path(), kNow); });
            }
        }
        EXPECT_EQ(std::ranges::count(outcomes, Outcome::Written), 1);
        EXPECT_EQ(std::ranges::count(outcomes, Outcome::Kept), 3);
        EXPECT_TRUE(load_configuration(folder, std::nullopt));
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
    }
}

TEST_F(SetUp, GivesANewDeviceAKeyOfItsOwn) {
    const auto key = data_ / "link.key";
    EXPECT_TRUE(make_folder(data_) && create_file(key, "old"));
    EXPECT_EQ(init(data_, installation_.path(), kNow), Outcome::Written);
    EXPECT_FALSE(std::filesystem::exists(key));
    EXPECT_EQ(read_file(data_ / "link.key.old", kPlenty), "old");

    EXPECT_TRUE(create_file(key, "new"));
    EXPECT_EQ(init(data_, installation_.path(), kNow), Outcome::Kept);
    EXPECT_EQ(read_file(key, kPlenty), "new");
}

TEST(InstallationDeviceId, IsNewAtEachCall) {
    const std::string random = "01010101010101010101010101010101";
    EXPECT_EQ(installation_device_id(std::nullopt, ones)->text(), random);
    EXPECT_EQ(installation_device_id("uuid", ones),
              model::identity::device("desktop:uuid:" + random).value());
    EXPECT_NE(installation_device_id("uuid"), installation_device_id("uuid"));
}

}  // namespace
}  // namespace pelisto::program
