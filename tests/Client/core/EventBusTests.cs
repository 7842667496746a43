namespace Velmora.Client.Tests.Core;

public class EventBusTests
{
    readonly UEventDispatcher bus = new();
    readonly List<string> calls = [];

    void First(UEvent evt) => calls.Add("first");
    void Second(UEvent evt) => calls.Add("second");
    void Leaving(UEvent evt)
    {
        calls.Add("leaving");
        bus.RemoveEventListener("a", Leaving);
        bus.RemoveEventListener("a", Second);
        bus.AddEventListener("a", First);
    }
    void Nested(UEvent evt)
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
        Assert.Null(evt.target);

        bus.AddEventListener("a", First);
        bus.AddEventListener("a", Second);
        bus.AddEventListener("a", First);
        bus.RemoveEventListener("a", First);
        bus.RemoveEventListener("a", Nested);
        bus.DispatchEvent(evt, this);
        Assert.Equal(["first", "second"], calls);
        Assert.Same(this, evt.target);

        bus.RemoveEventListener("a", First);
        bus.RemoveEventListener("a", Second);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(2, calls.Count);
        Assert.Equal((true, false), (bus.HasListener("a"), bus.HasListener("A")));
    }

    [Fact]
    public void Event_handlers_that_change_during_a_dispatch_count_from_the_next_event()
    {
        bus.AddEventListener("a", Leaving);
        bus.AddEventListener("a", Second);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["leaving", "second"], calls);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["leaving", "second", "first"], calls);
    }

    [Fact]
    public void Event_raised_by_a_handler_is_delivered_before_the_outer_dispatch_continues()
    {
        bus.AddEventListener("a", Nested);
        bus.AddEventListener("a", Second);
        bus.AddEventListener("b", First);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["outer", "first", "outer ends", "second"], calls);
    }
}
