#pragma once
#include <unistd.h>
#include <utility>

namespace orvane_yorn {

// What the system has opened under a number, such as a file. It is closed with the value; -1 stands for nothing.
class Descriptor {
public:
    explicit Descriptor(int number = -1)
        : number(number)
    {
    }
    Descriptor(Descriptor&& other) noexcept
        : number(std::exchange(other.number, -1))
    {
    }
    Descriptor& operator=(Descriptor other) noexcept
    {
        std::swap(number, other.number);
        return *this;
    }
    ~Descriptor()
    {
        if (number >= 0)
            close(number);
    }
    operator int() const { return number; }

private:
    int number;
};

} // namespace orvane_yorn
