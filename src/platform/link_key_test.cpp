/*
 * Checks that a link key stays the same over reloads, is not replaced when it can't be read,
 * leaves nothing behind when it can't be made, and is shared by threads that begin together.
 * Memory plays the secret keeper with a map that tests can inspect, empty or lock. The fixture's
 * load makes a new store at each call, so a key can only come back by way of the file and the
 * keeper.
 */
#include "platform/link_key.h"

#include "async/async.h"
#include "base/file.h"
#include "base/testing.h"

#include <atomic>
#include <latch>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

using pelisto::testing::TestFolder;
using Names = std::vector<std::string>;

class Memory final : public SecretKeeper {
public:
    Result<std::optional<std::string>, ProtectionError> read(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        if (locked) return std::unexpected(ProtectionError("locked"));
        const auto found = secrets.find(name);
        return found == secrets.end() ? std::nullopt : std::optional(found->second);
    }
    Result<void, ProtectionError> keep(const std::string& name, const std::string& secret) override {
        const std::lock_guard lock(mutex_);
        if (locked) return std::unexpected(ProtectionError("locked"));
        secrets[name] = secret;
        return {};
    }
    Result<void, ProtectionError> remove(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        secrets.erase(name);
        return {};
    }

    // Open to the tests, which use it without the mutex. That works only while no other thread is
    // calling the keeper.
    std::map<std::string, std::string> secrets;
    std::atomic<bool> locked = false;

private:
    std::mutex mutex_;
};

class LinkKeyTest : public ::testing::Test {
protected:
    // Gives the key in hex or the text of the error, so that one comparison covers both outcomes.
    std::string load(RandomSource random = system_random) {
        auto key = loop_.run(LinkKeyStore(folder_ / "data", memory_, std::move(random)).load_or_create());
        return key ? to_hex(*key) : key.error().text();
    }
    std::filesystem::path file() const { return folder_ / "data/link.key"; }

    TestFolder folder_;
    std::shared_ptr<Memory> memory_ = std::make_shared<Memory>();
    async::Loop loop_{async::Loop::Time::Virtual};
};

TEST_F(LinkKeyTest, IsMadeOnceAndKeptProtected) {
    const std::string key = load();
    EXPECT_EQ(key.size(), 64);
    EXPECT_EQ(load(), key);
    const std::string bytes = *read_file(file(), 4096);
    EXPECT_FALSE(bytes.contains(text_of(*from_hex(key))));
    for (const auto& [name, secret] : memory_->secrets) EXPECT_FALSE(secret.contains(key));

    // Copied to another person, damaged, or asked for while the secrets are locked: never replaced.
    memory_->locked = true;
    EXPECT_EQ(load(), "locked");
    memory_->locked = false;
    // Takes the secrets away but remembers them: the file is intact, yet what it needs from the
    // keeper is missing.
    const auto kept = std::exchange(memory_->secrets, {});
    EXPECT_EQ(load(), "protected by another user or machine, or damaged");
    memory_->secrets = kept;
    // One byte short in front, one too many behind, only the first 20, and none at all. The file
    // must still hold the damaged bytes after the load, which shows that no new key was written
    // over them.
    for (const std::string& damaged : {bytes.substr(1), bytes + "x", bytes.substr(0, 20), std::string()}) {
        ASSERT_TRUE(replace_file(file(), damaged));
        EXPECT_EQ(load(), "protected by another user or machine, or damaged");
        EXPECT_EQ(read_file(file(), 4096), damaged);
    }
    ASSERT_TRUE(replace_file(file(), bytes));
    EXPECT_EQ(load(), key);
}

TEST_F(LinkKeyTest, HasOneSizeAndItsFileALimit) {
    ASSERT_TRUE(make_folder(folder_ / "data"));
    // 31 and 33 lie on either side of the 32 bytes of a seed. 4096 - 32 = 4064 bytes still fit the
    // file limit once protected, so the answer comes from the size check and not from the limit.
    for (const std::size_t size : {31, 33, 4096 - 32}) {
        ASSERT_TRUE(replace_file(file(), text_of(*protect(Bytes(size), *memory_, system_random))));
        EXPECT_EQ(load(), "invalid DPAPI link key");
    }
    ASSERT_TRUE(replace_file(file(), std::string(4097, 'x')));
    EXPECT_EQ(load(), "DPAPI link key exceeds limit");
}

TEST_F(LinkKeyTest, ThatCannotBeMadeLeavesNothing) {
    EXPECT_EQ(load([](auto) { return false; }), "the system gave no random bytes");
    memory_->locked = true;
    EXPECT_EQ(load(), "locked");
    memory_->locked = false;
    {
        // By the time the file can't be written, protect has already run, so the empty map below
        // shows that give_up cleared the keeper.
        const pelisto::testing::FullDisk full;
        EXPECT_EQ(load(), "File too large");
    }
    EXPECT_EQ(folder_.names(), Names{"data"});
    EXPECT_TRUE(std::filesystem::is_empty(folder_ / "data"));
    EXPECT_TRUE(memory_->secrets.empty());
}

TEST_F(LinkKeyTest, IsTheSameForAllWhoBeginAtOnce) {
    constexpr int kAll = 8;
    // A thread asks for random bytes only after it has found no file. Waiting there for all eight
    // makes each of them try to create it; otherwise a quick one could finish first and the rest
    // would merely read.
    std::latch none_found(kAll);
    std::vector<Result<Ed25519Seed, ProtectionError>> keys(kAll, std::unexpected(ProtectionError("none")));
    {
        std::vector<std::jthread> threads;
        for (auto& key : keys) {
            threads.emplace_back([&] {
                bool has_begun = false;
                const RandomSource random = [&](std::span<std::uint8_t> bytes) {
                    // Only a thread's first request counts, since the latch must not be counted
                    // down more than eight times.
                    if (!std::exchange(has_begun, true)) none_found.arrive_and_wait();
                    return system_random(bytes);
                };
                key = LinkKeyStore(folder_ / "data", memory_, random).load_or_create_now();
            });
        }
    }
    for (const auto& key : keys) EXPECT_EQ(key.value(), keys.front().value());
    // The seven that came too late have taken their own secrets back.
    EXPECT_EQ(memory_->secrets.size(), 1);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_ / "data"), {}), 1);
}

}  // namespace
}  // namespace pelisto::platform
