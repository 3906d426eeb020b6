#include "communication/one_time_codes.h"

#include "model/ids_testing.h"

#include <string>

#include <gtest/gtest.h>

namespace pelisto::communication {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t kNow = 1'800'000'000'000;

TEST(OneTimeCodes, AreFoundInWhatPeopleReceive) {
    const std::string gap(46, 'x');
    const std::string twice = "Kodunuz: 4821. Doğrulama kodu 4821";
    for (const auto& [text, code] : std::initializer_list<std::pair<std::string, std::string_view>>{
             {"Kodunuz: 482913", "482913"},
             {"Your code is G7H2K9.", "G7H2K9"},
             {"482913 is your verification code", "482913"},
             {"ŞIFRE 4821", "4821"},
             {"ŞİFRE 4821", ""},  // folding knows no Turkish
             {"Bakiyeniz 4821", ""},
             {"Kod 4821, kod 4822", ""},
             {twice, "4821"},
             {"Kod abcdef", ""},
             {"Kod 123", ""},
             {"Kod 123456789", ""},
             {"Kod 4821,50", ""},
             {"Kod 2026/12/31", ""},
             {"Kod 4821 TL", ""},
             {"Kod € 4821", ""},
             {"Kod 0212 555 66 77", ""},
             {"Sipariş numaranız: 555666, doğrulama kodu 482913", "482913"},
             {"Kod yok. 4821", ""},
             {"Kod yok\n4821", ""},
             {"kod " + gap + " 4821", "4821"},  // 48 units between
             {"kod " + gap + "x 4821", ""},
             {"kod " + std::string(32'760, ' '), ""},
             {"kod 4821" + std::string(32'760, ' '), "4821"},
             {"kod 4821" + std::string(32'761, ' '), ""},
             {"kod 4821 \xff", ""},
         }) {
        EXPECT_EQ(OneTimeCodeExtractor::extract(text), code) << text.substr(0, 80);
    }
    for (const std::string_view good : {"4821", "a1b2C3d4"}) EXPECT_TRUE(valid_code(good)) << good;
    for (const std::string_view bad : {"abcd", "123", "123456789", "12 34", "123\u0664"})
        EXPECT_FALSE(valid_code(bad)) << bad;
}

v1::OneTimeCode offer(std::string_view code, std::uint64_t received = kNow,
                      std::uint64_t life = kCodeLifeMs) {
    v1::OneTimeCode offer;
    offer.set_code(std::string(code));
    offer.set_received_at_ms(received);
    offer.set_expires_at_ms(received + life);
    return offer;
}

std::string codes(const OfferedCodes& offered) {
    std::string all;
    for (const auto& [device, offers] : offered.snapshot()) {
        for (const auto& each : offers) all += each->code() + " ";
    }
    return all;
}

async::Task<> keep() {
    const model::DeviceId phone = model::device_id(1);
    OfferedCodes offered;
    const auto admit = [&](const v1::OneTimeCode& code) { return offered.admit(phone, code, kNow); };
    EXPECT_EQ(admit(offer("1111", kNow, 599'999)).error(), CodeRejection::BadWindow);
    EXPECT_EQ(admit(offer("1111", ~0ULL - 1)).error(), CodeRejection::BadWindow);
    EXPECT_EQ(admit(offer("1111", kNow + 120'001)).error(), CodeRejection::TooEarly);
    EXPECT_EQ(admit(offer("1111", kNow - 720'001)).error(), CodeRejection::TooLate);
    EXPECT_EQ(codes(offered), "");

    EXPECT_EQ(admit(offer("1111", kNow - 720'000)), true);
    EXPECT_EQ(offered.snapshot().at(phone).front()->expires_at_ms(), kNow + kCodeLifeMs);
    EXPECT_EQ(admit(offer("1111", kNow - 720'000)), false);
    EXPECT_EQ(admit(offer("2222")), true);
    EXPECT_EQ(admit(offer("1111", kNow + 120'000)), true) << "the same, sent anew";
    EXPECT_EQ(codes(offered), "2222 1111 ");
    for (int i = 0; i < 31; ++i) EXPECT_EQ(admit(offer(std::to_string(3000 + i))), true);
    EXPECT_TRUE(codes(offered).starts_with("1111 3000 ")) << "the oldest went";

    const auto keeps_all = [](const model::DeviceId&) { return true; };
    co_await async::sleep(599s);
    EXPECT_FALSE(offered.retain(keeps_all));
    co_await async::sleep(1s);
    EXPECT_TRUE(offered.retain(keeps_all));
    EXPECT_TRUE(offered.snapshot().empty());
}

TEST(OneTimeCodes, AreOfferedForTenMinutes) {
    async::Loop(async::Loop::Time::Virtual).run(keep());
}

}  // namespace
}  // namespace pelisto::communication
