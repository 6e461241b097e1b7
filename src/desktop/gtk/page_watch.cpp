#include "desktop/gtk/page_watch.hpp"

#include "base/log.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr Loop::Time between_questions = 5s;
// Longer than the slowest machine needs to draw the largest server.
constexpr Loop::Time patience = 20s;

Later<bool> answer_of(WebKitWebView* view)
{
    Later<bool> answer;
    using Give = decltype(answer.giver());
    auto finish = [](GObject*, GAsyncResult*, gpointer give) {
        (*std::unique_ptr<Give>(static_cast<Give*>(give)))(true);
    };
    webkit_web_view_evaluate_javascript(view, "0", -1, nullptr, nullptr, nullptr, finish, new Give(answer.giver()));
    return answer;
}

} // namespace

Task<> watch_page(std::function<WebKitWebView*()> main_view)
{
    for (;;) {
        co_await sleep(between_questions);
        if (!main_view() || co_await within(patience, answer_of(main_view())))
            continue;
        log::error("[windows] the page has not answered for {} seconds; it is loaded anew", patience / 1s);
        if (WebKitWebView* view = main_view())
            webkit_web_view_terminate_web_process(view);
    }
}

} // namespace orvane_yorn::desktop
