#pragma once
#include "base/glib.hpp"
#include "base/result.hpp"
#include "runtime/loop.hpp"

#include <gst/app/app.h>
#include <gst/video/video.h>

// GStreamer's pipelines, which run on threads of their own, and the loop of the thread that owns them.
namespace orvane_yorn::video {

// Brings calls home from GStreamer's threads. Nothing arrives once it is gone.
class Home {
public:
    // May outlive it.
    class Road {
    public:
        void post(Job job) const
        {
            address.post([alive = alive, job = std::move(job)]() mutable {
                if (alive.lock())
                    job();
            });
        }

    private:
        friend Home;
        Loop::Address address;
        std::weak_ptr<bool> alive;
    };

    Road road() const
    {
        Road road;
        road.address = address;
        road.alive = alive;
        return road;
    }
    void post(Job job) const { road().post(std::move(job)); }

private:
    const Loop::Address address = Loop::here().address();
    const std::shared_ptr<bool> alive = std::make_shared<bool>(true);
};

using Sample = std::shared_ptr<GstSample>;
inline Sample keep(GstSample* sample)
{
    return {gst_sample_ref(sample), gst_sample_unref};
}

Result<GstElement*> parse_pipeline(const std::string& description);

// `take` is called on a GStreamer thread.
void on_samples(GstElement* sink, std::function<void(GstSample*)> take);
// `tell` is called on any thread, with the first error and those after it.
void on_errors(GstElement* pipeline, std::function<void(std::string)> tell);

} // namespace orvane_yorn::video
