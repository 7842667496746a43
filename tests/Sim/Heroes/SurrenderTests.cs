/*
 * Checks the surrender vote of a team: who counts, when it ends and when the next one may begin.
 * Vote sends one SurrenderCommand for a slot and runs the match, so the votes arrive one after
 * another. Heroes in even slots vote in SurrenderDataTeam0, those in odd slots in
 * SurrenderDataTeam1. A vote that succeeds finishes the match, which IsOver reads from the global
 * status.
 */
namespace Velmora.Sim.Tests.Heroes;

public sealed class SurrenderTests : IDisposable
{
    readonly Arena arena = new();

    public void Dispose() => arena.Dispose();

    bool IsOver => arena.Frame.Global.Status == GamePlayStatus.Finished;

    /// <summary>
    /// The three flags go into the same command: begin opens a vote, while agree and refuse answer
    /// one that is open.
    /// </summary>
    void Vote(int slot, bool begin = false, bool agree = false, bool refuse = false)
    {
        arena.Send(slot, new SurrenderCommand { IsSurrender = begin, IsAgree = agree, IsRefuse = refuse });
        arena.Run();
    }

    [Theory]
    [InlineData(true, true)]
    [InlineData(false, false)]
    public void Surrender_needs_the_votes_of_all_three_heroes(bool isLastInFavour, bool isSurrendered)
    {
        foreach (int slot in new[] { 0, 2, 4 }) arena.AddHero(slot, slot);
        var palace = arena.AddTower(0, 20, isBase: true);
        Vote(0, begin: true);   // in the first tick of play, when the voters have just been counted
        Vote(2, agree: true);
        // Whoever begins the vote is in favour, so this is two of three, which isn't enough yet.
        Assert.False(IsOver);
        Vote(4, agree: isLastInFavour, refuse: !isLastInFavour);
        Assert.Equal(isSurrendered, IsOver);
        Assert.Equal(isSurrendered, arena.Unit(palace).IsDead);
        // The last answer closes the vote whether it succeeds or not.
        Assert.False(arena.Frame.Global.SurrenderDataTeam0.IsSurrender);
    }

    [Fact]
    public void Surrender_vote_expires_after_two_minutes()
    {
        // The second hero never answers. With a single hero in the team, the vote would succeed at
        // once and couldn't expire.
        foreach (int slot in new[] { 1, 3 }) arena.AddHero(slot, slot);
        Vote(1, begin: true);
        arena.RunSeconds(119);
        Assert.True(arena.Frame.Global.SurrenderDataTeam1.IsSurrender);
        arena.RunSeconds(2);
        Assert.False(arena.Frame.Global.SurrenderDataTeam1.IsSurrender);
    }

    [Fact]
    public void Surrender_vote_reports_each_answer_once_and_can_restart_after_a_minute()
    {
        foreach (int slot in new[] { 0, 2, 4 }) arena.AddHero(slot, slot);
        int eventCount = 0;
        arena.Events.Subscribe<EventSurrender>(this, _ => eventCount++);
        Vote(0, begin: true);
        Vote(2, begin: true);   // asking to surrender during a vote isn't an answer
        Vote(2, refuse: true);
        Vote(2, agree: true);
        Vote(4, agree: true);
        // The three events are the beginning, the refusal of slot 2 and the agreement of slot 4.
        // The agreement of slot 2 comes after its refusal and no longer counts. Slot 4 gives the
        // last answer, so the vote is now over.
        Assert.Equal(3, eventCount);
        // A pass takes a second and the run of Vote, so 58 passes stay just under a minute. The
        // two seconds after the loop go past it. The attempts in between mustn't prolong the wait
        // or raise events, which is why the count ends at 4.
        for (int i = 0; i < 58; i++)
        {
            Vote(0, begin: true);
            Assert.False(arena.Frame.Global.SurrenderDataTeam0.IsSurrender);
            arena.RunSeconds(1);
        }
        arena.RunSeconds(2);
        Vote(0, begin: true);
        Assert.True(arena.Frame.Global.SurrenderDataTeam0.IsSurrender);
        Assert.Equal(4, eventCount);
    }

    [Theory]
    [InlineData(7)]
    [InlineData(-1)]
    public void Surrender_vote_excludes_heroes_without_a_team(int team)
    {
        // This is the only hero left in team 1 once the other one has been moved out of the teams,
        // so its own vote is enough to end the match.
        arena.AddHero(1, 5);
        arena.Unit(arena.AddHero(0, 8)).TeamID = team;
        Vote(0, begin: true);
        Assert.False(IsOver || arena.Frame.Global.SurrenderDataTeam1.IsSurrender);
        Vote(1, begin: true);
        Assert.True(IsOver);   // nobody waits for the hero without a team
    }

    [Fact]
    public void Surrender_vote_ignores_seats_that_dont_exist()
    {
        foreach (int slot in new[] { 0, 2 }) arena.AddHero(slot, slot);
        // Seat 7 has no place in the vote. The agreement from this hero counts for nothing, and
        // the match goes on although both heroes are in favour.
        arena.Frame.Get<PlayerData>(HeroMovementSystem.GetHeroEntity(arena.Frame, 2)).Index = 7;
        Vote(0, begin: true);
        Vote(2, agree: true);
        Assert.False(IsOver);
    }
}
