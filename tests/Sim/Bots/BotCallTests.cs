using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

public sealed class BotCallTests
{
    /// <summary>
    /// Edges of the bots' own half of the map. The player only calls them to places in this half, because without
    /// minions bots don't walk under enemy towers.
    /// </summary>
    const int Left = -75, Middle = -10, Bottom = -3, Top = 13;

    /// <summary>
    /// Distance within which a bot has arrived. It leaves room for the last bot, which stands behind the others.
    /// </summary>
    const int ArrivalDistance = 4;

    /// <summary>
    /// The player calls the bots to lawns, hedges, flower beds, towers, hidden paths and points outside the garden.
    /// </summary>
    [Fact]
    public void Bots_come_from_anywhere_to_any_place_that_a_player_calls_them_to()
    {
        var content = GameContent.Content;
        var plan = MatchPlan.OfBots(content, seed: 1, bots: 6, MatchModeType.CreateRoom, level: 0,
            heroes: [0, 3, 6, 9, 12, 15]);
        using var match = plan.CreateSetup(content).FirstFrame();
        var absentInput = new TickInput();
        for (int slot = 0; slot < plan.Players; slot++)
            absentInput.Slots[slot] = new() { Record = plan.Records[slot], Flags = SlotTick.NotPresent };
        // The test begins when all gates are open.
        while (match.Global.Status != GamePlayStatus.Game || match.Global.GameTime <= match.LanePaths.OpenGankTime + 3)
            match.Step(absentInput, verified: true);

        var places = from x in Enumerable.Range(Left, Middle - Left)
                     from y in Enumerable.Range(Bottom, Top - Bottom + 1)
                     where (x + 4 * y) % 17 == 0
                     select new FpVec2(x, y);
        Assert.Empty(places.AsParallel().SelectMany(place => FindMissingBots(plan.CreateSetup(content), match, place)));
    }

    /// <returns>a message for each bot that hasn't arrived</returns>
    static List<string> FindMissingBots(MatchSetup setup, Frame match, FpVec2 place)
    {
        using var frame = setup.NewFrame();
        frame.CopyFrom(match);
        var random = new Random(place.GetHashCode());
        var bots = new Dictionary<EntityRef, FpVec2>();
        foreach (var hero in frame.With<PlayerData, CharacterData>())
        {
            ref var unit = ref frame.Get<CharacterData>(hero);
            bool isAlive = unit.TeamID == 0;
            unit.BaseStats.Health.Value = isAlive ? unit.BaseStats.Health.MaxValue : 0;
            unit.Cooldown = isAlive ? 0 : 100;
            if (frame.Get<PlayerData>(hero).Player.Slot == 0)
                frame.Get<Transform2D>(hero).Position = frame.Navigation.Nearest(place);
            else if (unit.TeamID == 0)
            {
                var start = frame.Navigation.Nearest(new(random.Next(Left, Middle), random.Next(Bottom, Top)));
                frame.Get<Transform2D>(hero).Position = start;
                bots[hero] = start;
            }
        }
        var input = new TickInput();
        for (int slot = 1; slot < Arena.PlayerCount; slot++) input.Slots[slot].Flags = SlotTick.NotPresent;
        input.Slots[0].Command = random.Next(2) == 0
            ? new PinnedMessage { Position = place, Type = PinedMessageType.Attack }
            : new InputMessageCommand { IsEnabled = true, Type = InputMessageType.Gather };
        for (int tick = 0; tick < 30 * MatchPlan.TickRate && bots.Count > 0; tick++)
        {
            frame.Step(input, verified: true);
            input.Slots[0].Command = null;
            foreach (var bot in bots.Keys)
                if (AIUtils.GetWalkingDistance(frame, frame.Get<Transform2D>(bot).Position,
                    frame.Navigation.Nearest(place)) < ArrivalDistance) bots.Remove(bot);
        }
        return [.. bots.Select(bot =>
            $"called from {bot.Value} to {place}, a bot only came to {frame.Get<Transform2D>(bot.Key).Position}")];
    }
}
