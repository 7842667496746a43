namespace Velmora.Client.Tests.Core;

public class EventBusTests
{
    readonly UEventDispatcher bus = new();
    readonly List<string> heard = [];

    void First(UEvent evt) => heard.Add("first");
    void Second(UEvent evt) => heard.Add("second");
    void Leaving(UEvent evt)
    {
        heard.Add("leaving");
        bus.RemoveEventListener("a", Leaving);
        bus.RemoveEventListener("a", Second);
        bus.AddEventListener("a", First);
    }
    void Nested(UEvent evt) { heard.Add("outer"); bus.DispatchEvent(new("b"), this); heard.Add("outer ends"); }

    [Fact]
    public void Handlers_run_in_order_and_equal_ones_leave_one_by_one()
    {
        var unheard = new UEvent("a");
        bus.DispatchEvent(unheard, this);
        Assert.Null(unheard.target);

        foreach (var handler in (UEventListener.EventListenerDelegate[])[First, Second, First]) bus.AddEventListener("a", handler);
        bus.RemoveEventListener("a", First);
        bus.RemoveEventListener("a", Nested);
        bus.DispatchEvent(unheard, this);
        Assert.Equal(["first", "second"], heard);
        Assert.Same(this, unheard.target);

        bus.RemoveEventListener("a", First);
        bus.RemoveEventListener("a", Second);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(2, heard.Count);
        Assert.Equal((true, false), (bus.HasListener("a"), bus.HasListener("A")));
    }

    [Fact]
    public void Changes_made_by_a_handler_count_from_the_next_event_on()
    {
        bus.AddEventListener("a", Leaving);
        bus.AddEventListener("a", Second);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["leaving", "second"], heard);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["leaving", "second", "first"], heard);
    }

    [Fact]
    public void An_event_raised_by_a_handler_runs_to_its_end_first()
    {
        bus.AddEventListener("a", Nested);
        bus.AddEventListener("a", Second);
        bus.AddEventListener("b", First);
        bus.DispatchEvent(new("a"), this);
        Assert.Equal(["outer", "first", "outer ends", "second"], heard);
    }
}
