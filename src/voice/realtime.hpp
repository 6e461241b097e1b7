#pragma once
#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <new>
#include <span>
#include <sys/mman.h>

// What a real-time thread shares with another one. Neither side ever waits.
namespace orvane_yorn::voice {

// A queue from one writer to one reader.
template <typename T, std::size_t capacity> class Ring {
public:
    std::size_t size() const
    {
        const std::size_t start = head.load(); // first, so that a third thread never sees it ahead of the tail
        return tail.load() - start;
    }

    // What doesn't fit is lost.
    void write(std::span<const T> values)
    {
        const std::size_t end = tail.load(), count = std::min(values.size(), capacity - size());
        const std::size_t first_run = std::min(count, capacity - end % capacity);
        std::copy_n(values.data(), first_run, cells.get() + end % capacity);
        std::copy_n(values.data() + first_run, count - first_run, cells.get());
        tail.store(end + count);
    }

    // Answers the part of `room` that was filled.
    std::span<T> read(std::span<T> room)
    {
        const std::size_t start = head.load(), count = std::min(room.size(), size());
        const std::size_t first_run = std::min(count, capacity - start % capacity);
        std::copy_n(cells.get() + start % capacity, first_run, room.data());
        std::copy_n(cells.get(), count - first_run, room.data() + first_run);
        head.store(start + count);
        return room.first(count);
    }

    // For the reader.
    void keep_newest(std::size_t count)
    {
        if (const std::size_t held = size(); held > count)
            head += held - count;
    }

private:
    static constexpr std::size_t bytes = capacity * sizeof(T);

    // Straight from the system, which gets them back. Each talker has a large one, and freed, those would stay with the
    // allocator, for each connection anew.
    static T* new_pages()
    {
        void* pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        return pages == MAP_FAILED ? throw std::bad_alloc() : static_cast<T*>(pages);
    }

    const std::unique_ptr<T[], decltype([](T* pages) { munmap(pages, bytes); })> cells{new_pages()};
    std::atomic<std::size_t> head = 0, tail = 0;
};

// The newest value of one writer, for one reader. Values are made and freed by the writer alone.
template <typename T> class Latest {
public:
    void publish(T value)
    {
        slots[back] = std::move(value);
        back = middle.exchange(back | fresh) & ~fresh;
        slots[back] = {};
    }

    // Stays valid until the next call.
    const T& get()
    {
        if (middle.load() & fresh)
            front = middle.exchange(front) & ~fresh;
        return slots[front];
    }

private:
    static constexpr unsigned fresh = 4;

    std::array<T, 3> slots;
    unsigned back = 0;
    std::atomic<unsigned> middle = 1;
    unsigned front = 2;
};

} // namespace orvane_yorn::voice
