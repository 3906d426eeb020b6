/*
 * Checks that standard_input leaves an open file shared with others as they need it: a pipe still
 * makes its readers wait, and a file is read on from the shared position. Each test puts a
 * descriptor of its own in the place of standard input and reads from it once.
 */
#include "platform/standard_stream.h"

#include "async/loop.h"
#include "base/file.h"
#include "base/testing.h"
#include "platform/descriptor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

// While it lives, something else is this process's standard input.
class Input {
public:
    // The duplicate has to be made first, as dup2 closes the old standard input. The destructor
    // puts it back from there.
    explicit Input(int descriptor) : before_(::dup(STDIN_FILENO)) { ::dup2(descriptor, STDIN_FILENO); }
    Input(const Input&) = delete;
    Input& operator=(const Input&) = delete;
    ~Input() { ::dup2(before_.number(), STDIN_FILENO); }

private:
    Descriptor before_;
};

async::Task<std::string> read_input() {
    auto input = standard_input();
    Bytes buffer(100);
    const auto size = co_await input.value().read_some(buffer);
    co_return std::string(text_of(ByteView(buffer).first(static_cast<std::size_t>(size))));
}

TEST(StandardStream, LeavesTheOthersTheirPipe) {
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    const Descriptor reading(ends[0]);
    const Descriptor writing(ends[1]);
    const Input input(reading.number());
    EXPECT_EQ(::write(writing.number(), "typed", 5), 5);
    EXPECT_EQ(async::Loop().run(read_input()), "typed");
    // The flag belongs to the open file, not to the descriptor, so a change made through standard
    // input would show here.
    EXPECT_EQ(::fcntl(reading.number(), F_GETFL) & O_NONBLOCK, 0) << "a shell would read nothing any more";
}

TEST(StandardStream, GoesOnInAFileWhereOthersHaveStopped) {
    const pelisto::testing::TestFolder folder;
    ASSERT_TRUE(create_file(folder / "file", "read, left"));
    const Descriptor file(::open((folder / "file").c_str(), O_RDONLY | O_CLOEXEC));
    const Input input(file.number());
    ::lseek(file.number(), 6, SEEK_SET);
    // Duplicates share one position: the seek to 6 skips "read, " for standard input too.
    EXPECT_EQ(async::Loop().run(read_input()), "left");
}

}  // namespace
}  // namespace pelisto::platform
