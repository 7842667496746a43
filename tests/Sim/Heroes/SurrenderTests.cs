namespace Velmora.Sim.Tests.Heroes;

public sealed class SurrenderTests : IDisposable
{
    readonly Arena arena = new();

    public void Dispose() => arena.Dispose();

    bool IsOver => arena.Frame.Global.Status == GamePlayStatus.Finished;

    void Vote(int slot, bool begin = false, bool agree = false, bool refuse = false)
    {
        arena.Send(slot, new SurrenderCommand { IsSurrender = begin, IsAgree = agree, IsRefuse = refuse });
        arena.Run();
    }

    [Theory]
    [InlineData(true, true)]
    [InlineData(false, false)]
    public void All_three_have_to_agree(bool isLastInFavour, bool ends)
    {
        foreach (int slot in new[] { 0, 2, 4 }) arena.Hero(slot, slot);
        var palace = arena.Tower(0, 20, isBase: true);
        Vote(0, begin: true);      // the very first tick of play: the voters have been counted all the same
        Vote(2, agree: true);
        Assert.False(IsOver);
        Vote(4, agree: isLastInFavour, refuse: !isLastInFavour);
        Assert.Equal(ends, IsOver);
        Assert.Equal(ends, arena.Unit(palace).IsDead);
        Assert.False(arena.Frame.Global.SurrenderDataTeam0.IsSurrender);
    }

    [Fact]
    public void A_vote_lapses()
    {
        foreach (int slot in new[] { 1, 3 }) arena.Hero(slot, slot);
        Vote(1, begin: true);
        arena.RunSeconds(119);
        Assert.True(arena.Frame.Global.SurrenderDataTeam1.IsSurrender);
        arena.RunSeconds(2);
        Assert.False(arena.Frame.Global.SurrenderDataTeam1.IsSurrender);
    }

    [Fact]
    public void An_answer_is_told_once_and_who_was_refused_waits()
    {
        foreach (int slot in new[] { 0, 2, 4 }) arena.Hero(slot, slot);
        int told = 0;
        arena.Events.Subscribe<EventSurrender>(this, _ => told++);
        Vote(0, begin: true);
        Vote(2, begin: true);               // asks while he is asked: that is no answer
        Vote(2, refuse: true);
        Vote(2, agree: true);
        Vote(4, agree: true);
        Assert.Equal(3, told);
        for (int i = 0; i < 58; i++)
        {
            Vote(0, begin: true);
            Assert.False(arena.Frame.Global.SurrenderDataTeam0.IsSurrender);
            arena.RunSeconds(1);
        }
        arena.RunSeconds(2);
        Vote(0, begin: true);
        Assert.True(arena.Frame.Global.SurrenderDataTeam0.IsSurrender);
        Assert.Equal(4, told);
    }

    [Theory]
    [InlineData(7)]
    [InlineData(-1)]
    public void Whoever_belongs_to_neither_side_has_no_say(int team)
    {
        arena.Hero(1, 5);
        arena.Unit(arena.Hero(0, 8)).TeamID = team;
        Vote(0, begin: true);
        Assert.False(IsOver || arena.Frame.Global.SurrenderDataTeam1.IsSurrender);
        Vote(1, begin: true);
        Assert.True(IsOver);        // the stranger wasn't waited for
    }

    [Fact]
    public void A_seat_that_no_vote_has_room_for_is_ignored()
    {
        foreach (int slot in new[] { 0, 2 }) arena.Hero(slot, slot);
        arena.Frame.Get<PlayerData>(HeroMovementSystem.GetHeroEntity(arena.Frame, 2)).Index = 7;
        Vote(0, begin: true);
        Vote(2, agree: true);
        Assert.False(IsOver);
    }
}
