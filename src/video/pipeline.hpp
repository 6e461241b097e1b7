#pragma once
#include "base/glib.hpp"
#include "base/result.hpp"
#include "runtime/home.hpp"

#include <gst/app/app.h>
#include <gst/video/video.h>

// GStreamer's pipelines, which run on threads of their own.
namespace orvane_yorn::video {

using Sample = std::shared_ptr<GstSample>;
inline Sample keep(GstSample* sample)
{
    return {gst_sample_ref(sample), gst_sample_unref};
}

Result<GstElement*> parse_pipeline(const std::string& description);

// `take` is called on a GStreamer thread.
void on_samples(GstElement* sink, std::function<void(GstSample*)> take);
// `look` is called on a GStreamer thread, with all of these kinds that passes that pad.
void on_passing(GstElement* element, const char* pad, int kinds,
                std::function<GstPadProbeReturn(GstPadProbeInfo*)> look);
// `tell` is called on any thread, with the first error and those after it.
void on_errors(GstElement* pipeline, std::function<void(std::string)> tell);

} // namespace orvane_yorn::video
