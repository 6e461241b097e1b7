// Parsed once for all files. Every file still includes what it uses.
#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <coroutine>
#include <cstring>
#include <deque>
#include <expected>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <set>
#include <span>
#include <string>
#include <thread>
#include <typeindex>
#include <unordered_map>
#include <unordered_set>
#include <variant>
#include <vector>

#include <fmt/format.h>
#include <gio/gio.h>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

// Keeps each file from instantiating this large template for itself. The one instantiation is in
// src/base/json.cpp, and a program that uses the type has to link it.
extern template class nlohmann::basic_json<>;
