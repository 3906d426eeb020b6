#pragma once

#include "async/loop.h"

#include <optional>
#include <vector>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

// The inside of the loop, for the few files that speak with the reactor, Boost.Asio: its headers cost each of
// them seconds.
namespace pelisto::async {

class Timers {
public:
    void add(Timer& timer);
    void remove(Timer& timer);
    void wake_due(Instant now);
    Instant next() const { return heap_.empty() ? Instant::max() : heap_.front()->deadline(); }

private:
    static bool before(const Timer& one, const Timer& other);
    void put(std::size_t place, Timer* timer);
    void rise(std::size_t place, Timer* timer);
    void sink(std::size_t place, Timer* timer);

    std::vector<Timer*> heap_;
    std::uint64_t order_ = 0;
};

struct Loop::State {
    explicit State(Time its_time);

    void ready(Link& root) { root.insert_before(ready_roots); }
    void set_alarm(Instant deadline);
    void wait_for_alarm();

    const Time time;
    Instant now;
    Timestamp utc_at_zero = *Timestamp::from_unix(1'767'225'600);  // 2026 begins
    int clock_holds = 0;
    std::chrono::seconds longest_silence{5};  // in real time, until virtual time gives up

    Link ready_roots;  // a ring: those that wait for their turn stand behind it
    int roots = 0;
    int turns = 0;  // since the last look at events
    Timers timers;

    boost::asio::io_context io;
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work;
    boost::asio::posix::stream_descriptor alarm;
    Instant alarm_set_to = Instant::max();
    int bridged = 0;  // operations of the reactor's own coroutines that have not unwound yet

    std::optional<boost::asio::thread_pool> pool;
    std::optional<boost::asio::thread_pool> patient;  // one thread
};

}  // namespace pelisto::async
