/*
 * Handlers write their names to `calls`, so each test can compare the exact order in which the bus
 * ran them.
 */
namespace Velmora.Client.Tests.Core;

/// <summary>Tests <see cref="UEventDispatcher"/>, the event bus of the client.</summary>
public class EventBusTests
{
    readonly UEventDispatcher bus = new();
    readonly List<string> calls = [];

    void HandleFirst(UEvent evt) => calls.Add("first");
    void HandleSecond(UEvent evt) => calls.Add("second");
    /// <summary>
    /// Changes the listeners of the event that is being dispatched, including its own entry.
    /// </summary>
    void ReplaceHandlers(UEvent evt)
    {
        calls.Add("leaving");
        bus.RemoveEventListener("a", ReplaceHandlers);
        bus.RemoveEventListener("a", HandleSecond);
        bus.AddEventListener("a", HandleFirst);
    }
    void RaiseNestedEvent(UEvent evt)
    {
        calls.Add("outer");
        bus.DispatchEvent(new("b"), this);
        calls.Add("outer ends");
    }

    [Fact]
    public void Event_handlers_run_in_order_and_duplicates_are_removed_one_by_one()
    {
        var evt = new UEvent("a");
        bus.DispatchEvent(evt, this);
        // Without listeners, the dispatch doesn't even set the target.
        Assert.Null(evt.target);

        bus.AddEventListener("a", HandleFirst);
        bus.AddEventListener("a", HandleSecond);
        bus.AddEventListener("a", HandleFirst);
        // Removes the last of the two entries: first, second, first becomes first, second.
        // Removing the earlier one would give second, first.
        bus.RemoveEventListener("a", HandleFirst);
        // Removing a handler that was never added does nothing.
        bus.RemoveEventListener("a", RaiseNestedEvent);
        bus.DispatchEvent(evt, this);
        Assert.Equal(["first", "second"], calls);
        Assert.Same(this, evt.target);

        bus.RemoveEventListener("a", HandleFirst);
        bus.RemoveEventListener("a", HandleSecond);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(2, calls.Count);
        // The name stays known after its last handler is gone, and names are case-sensitive.
        Assert.Equal((true, false), (bus.HasListener("a"), bus.HasListener("A")));
    }

    [Fact]
    public void Event_handlers_added_or_removed_by_a_handler_take_effect_at_the_next_event()
    {
        bus.AddEventListener("a", ReplaceHandlers);
        bus.AddEventListener("a", HandleSecond);
        bus.DispatchEvent(new("a"), this);
        // "second" still runs although it was just removed, and the added "first" has to wait for
        // the next event.
        Assert.Equal(["leaving", "second"], calls);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["leaving", "second", "first"], calls);
    }

    [Fact]
    public void Event_raised_by_a_handler_is_delivered_before_the_outer_dispatch_continues()
    {
        bus.AddEventListener("a", RaiseNestedEvent);
        bus.AddEventListener("a", HandleSecond);
        bus.AddEventListener("b", HandleFirst);
        bus.DispatchEvent(new("a"), this);
        // The nested dispatch is synchronous, so "first" comes between the two entries of the
        // outer handler.
        Assert.Equal(["outer", "first", "outer ends", "second"], calls);
    }
}
