/*
 * Decides whether an IP address is a public one, by ruling out listed IPv4 ranges and the local
 * kinds of IPv6 address. Text that is neither IPv4 nor IPv6 isn't public.
 */
#include "platform/public_address.hpp"

#include "base/url.hpp"

#include <arpa/inet.h>

namespace orvane_yorn::platform {
namespace {

struct Range {
    std::uint32_t start;
    int bits;
};

constexpr std::uint32_t four(int a, int b, int c, int d)
{
    return std::uint32_t(a) << 24 | std::uint32_t(b) << 16 | std::uint32_t(c) << 8 | std::uint32_t(d);
}

constexpr Range not_public[] = {
    {four(10, 0, 0, 0), 8},     {four(127, 0, 0, 0), 8},   {four(172, 16, 0, 0), 12},      {four(192, 168, 0, 0), 16},
    {four(169, 254, 0, 0), 16}, {four(100, 64, 0, 0), 10}, {four(192, 0, 2, 0), 24},       {four(198, 51, 100, 0), 24},
    {four(203, 0, 113, 0), 24}, {four(0, 0, 0, 0), 32},    {four(255, 255, 255, 255), 32},
};

bool is_public(in_addr address)
{
    return std::ranges::none_of(not_public, [number = ntohl(address.s_addr)](const Range& range) {
        return (number ^ range.start) >> (32 - range.bits) == 0;
    });
}

bool is_public(const in6_addr& address)
{
    if (IN6_IS_ADDR_V4MAPPED(&address))
        return is_public(in_addr{address.s6_addr32[3]});
    const bool unique_local = (address.s6_addr[0] & 0xfe) == 0xfc;
    return !IN6_IS_ADDR_LOOPBACK(&address) && !IN6_IS_ADDR_UNSPECIFIED(&address) && !IN6_IS_ADDR_LINKLOCAL(&address)
        && !unique_local;
}

} // namespace

bool is_public(const Services& replaced, const std::string& ip)
{
    if (auto preview = replaced.find("preview"); preview != replaced.end())
        if (const auto host = Url::parse(preview->second).value_or(Url{}).host; host == ip || host == "[" + ip + "]")
            return true;
    if (in_addr address; inet_pton(AF_INET, ip.c_str(), &address) == 1)
        return is_public(address);
    in6_addr address;
    return inet_pton(AF_INET6, ip.c_str(), &address) == 1 && is_public(address);
}

std::function<bool(const std::string& ip)> public_only(Services replaced)
{
    return [replaced = std::move(replaced)](const std::string& ip) { return is_public(replaced, ip); };
}

} // namespace orvane_yorn::platform
