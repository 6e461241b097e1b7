/*
 * Asks the main page for a trivial script result every few seconds and ends its web process when
 * no answer comes in time.
 */
#include "desktop/gtk/page_watch.hpp"

#include "base/log.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr Loop::Time between_questions = 5s;
// Longer than the slowest machine needs to draw the largest server.
constexpr Loop::Time patience = 20s;

} // namespace

void when_it_answers(WebKitWebView* page, Job job)
{
    // The job is freed after it has run. The result is not looked at, so a script that fails
    // counts as an answer too.
    auto finish = [](GObject*, GAsyncResult*, gpointer job) { (*std::unique_ptr<Job>(static_cast<Job*>(job)))(); };
    webkit_web_view_evaluate_javascript(page, "0", -1, nullptr, nullptr, nullptr, finish, new Job(std::move(job)));
}

Task<> watch_page(std::function<WebKitWebView*()> main_view)
{
    for (;;) {
        co_await sleep(between_questions);
        if (!main_view())
            continue;
        Later<bool> answer;
        when_it_answers(main_view(), [give = answer.giver()] { give(true); });
        if (co_await within(patience, std::move(answer)))
            continue;
        log::error("[windows] the page has not answered for {} seconds; it is loaded anew", patience / 1s);
        // Asked anew, since the main window may have closed during the wait.
        if (WebKitWebView* view = main_view())
            webkit_web_view_terminate_web_process(view);
    }
}

} // namespace orvane_yorn::desktop
