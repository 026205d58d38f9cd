#pragma once

// Bounds the data that the card holds for the printer's connections. Two pools of credits, one for each direction, are shared
// among them; a credit stands for one segment. What an endpoint holds sets its socket's buffer, and with it the window that the
// other side sees. Busy ones share what is left over, and give it back when they are idle.
//
//     BufferManager::Share share(pool);
//     share.request(BufferManager::Kind::ordinary);
//     ... if (share.enough()) the endpoint may go on ...

#include <vector>

namespace vireo {

class BufferManager {
public:
    static constexpr int credits = 500, segment = 1460;
    static constexpr int of_local_connection = 18; // outside the pool

    struct Rules {
        int ordinary; // what each endpoint has at least
        int most;     // what a busy one has at most
        int unit;     // in which the rest is shared
        int extra;    // what a busy one has besides
    };
    static constexpr Rules inbound{.ordinary = 3, .most = 48, .unit = 3, .extra = 0};
    static constexpr Rules outbound{.ordinary = 9, .most = 88, .unit = 4, .extra = 1};

    enum class Kind {
        none,
        ordinary,
        listener, // and its callers, who wait
        fixed,    // as many as it asked for
        local     // within the card: outside the pool
    };

    class Share {
    public:
        explicit Share(BufferManager& manager) : manager_(manager) {}
        ~Share() { release(); }
        Share(const Share&) = delete;

        void request(Kind kind, int count = 0); // of a listener: its callers; of a fixed share: the credits
        void release();
        void setBusy(bool busy);

        // What is above the endpoint's due comes back when no more than `in_use` segments of it are under way.
        void drained(int in_use);

        int granted() const { return granted_; }
        bool enough() const { return kind_ != Kind::none && granted_ >= due_; }
        Kind kind() const { return kind_; }

    private:
        friend class BufferManager;
        BufferManager& manager_;
        Kind kind_ = Kind::none;
        int count_ = 0;
        bool busy_ = false;
        int due_ = 0, granted_ = 0;
    };

    explicit BufferManager(const Rules& rules) : rules_(rules) {}
    int lent() const;

private:
    void workOut();
    void grant();

    const Rules rules_;
    std::vector<Share*> shares_; // those who came first are served first
};

} // namespace vireo
