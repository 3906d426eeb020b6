#include "async/sync.h"

namespace pelisto::async {

struct CancelToken::State : Link {
    bool cancelled = false;
    WaitList waiting;
    Link children;                  // a ring
    std::shared_ptr<State> parent;  // kept, so that what is cancelled above reaches what is below
};

CancelToken::CancelToken() : state_(std::make_shared<State>()) {}

CancelToken CancelToken::child() const {
    auto child = std::make_shared<State>();
    child->cancelled = state_->cancelled;
    child->parent = state_;
    child->insert_before(state_->children);
    return CancelToken(std::move(child));
}

void CancelToken::cancel() const noexcept {
    // Goes down the tree without recursion: a parent's children come before its next sibling.
    const auto next = [this](State* state) -> State* {
        if (state->children.is_linked()) return static_cast<State*>(state->children.next());
        while (state != state_.get()) {
            Link* sibling = state->next();
            state = state->parent.get();
            if (sibling != &state->children) return static_cast<State*>(sibling);
        }
        return nullptr;
    };
    for (State* state = state_.get(); state; state = next(state)) {
        state->cancelled = true;
        state->waiting.wake_all();
    }
}

bool CancelToken::is_cancelled() const {
    return state_->cancelled;
}

bool CancelToken::Cancelled::poll(Node& node) {
    if (state_->cancelled) return true;
    waiter_.wait(state_->waiting, node);
    return false;
}

}  // namespace pelisto::async
