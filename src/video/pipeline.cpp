/*
 * Connects C++ functions to GStreamer's callbacks. Each on_ function moves its callable to the
 * heap and hands GStreamer the pointer together with a deleter, so it lives as long as the
 * registration. The calls come on whichever thread GStreamer is working in, so a callable must
 * guard what it shares.
 */
#include "video/pipeline.hpp"

namespace orvane_yorn::video {

Result<GstElement*> parse_pipeline(const std::string& description)
{
    Failure failure;
    GstElement* pipeline =
        gst_parse_launch_full(description.c_str(), nullptr, GST_PARSE_FLAG_FATAL_ERRORS, failure.slot());
    if (!pipeline)
        return fail(verbatim(failure.text()));
    // The new pipeline has a floating reference; sinking it makes the caller the owner, who must
    // release it.
    return static_cast<GstElement*>(gst_object_ref_sink(pipeline));
}

void on_samples(GstElement* sink, std::function<void(GstSample*)> take)
{
    using Take = decltype(take);
    GstAppSinkCallbacks callbacks{.new_sample = [](GstAppSink* sink, gpointer take) {
        // The sample is released after the call; whoever wants to keep it needs a reference of its
        // own.
        if (g_autoptr(GstSample) sample = gst_app_sink_pull_sample(sink))
            (*static_cast<Take*>(take))(sample);
        return GST_FLOW_OK;
    }};
    gst_app_sink_set_callbacks(GST_APP_SINK(sink), &callbacks, new Take(std::move(take)),
                               [](gpointer take) { delete static_cast<Take*>(take); });
}

void on_passing(GstElement* element, const char* pad, int kinds,
                std::function<GstPadProbeReturn(GstPadProbeInfo*)> look)
{
    using Look = decltype(look);
    g_autoptr(GstPad) place = gst_element_get_static_pad(element, pad);
    // What `look` returns decides whether the data passes on.
    auto call = [](GstPad*, GstPadProbeInfo* info, gpointer look) { return (*static_cast<Look*>(look))(info); };
    gst_pad_add_probe(place, GstPadProbeType(kinds), call, new Look(std::move(look)),
                      [](gpointer look) { delete static_cast<Look*>(look); });
}

void on_errors(GstElement* pipeline, std::function<void(std::string)> tell)
{
    using Tell = decltype(tell);
    g_autoptr(GstBus) bus = gst_element_get_bus(pipeline);
    auto look = [](GstBus*, GstMessage* message, gpointer tell) {
        if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
            Failure failure;
            gst_message_parse_error(message, failure.slot(), nullptr);
            (*static_cast<Tell*>(tell))(failure.text());
        }
        gst_message_unref(message);
        // Dropped messages never reach the bus's queue, so no loop has to empty it, but the
        // handler must release them itself.
        return GST_BUS_DROP;
    };
    gst_bus_set_sync_handler(bus, look, new Tell(std::move(tell)),
                             [](gpointer tell) { delete static_cast<Tell*>(tell); });
}

} // namespace orvane_yorn::video
