/*
 * Checks how player records and lists of bots become heroes, and what happens to records that
 * arrive later. The constructor registers two hero prototypes and makes them the heroes of the
 * config. Tests store records with SetPlayerData and fill the bot lists, then raise the CreateBots
 * signal, which creates the heroes of players and bots alike. The records must be in place before
 * the signal, since it works from them. DescribeHeroes turns the result into short lines that are
 * easy to compare.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Heroes;

public sealed class CreationTests : IDisposable
{
    readonly Arena arena = new();
    readonly AssetRef<EntityPrototype>[] heroPrototypes;

    public CreationTests()
    {
        var prototypes = new Prototypes(arena.Frame.Assets);
        // Both prototypes are built from this text and differ just in their names. That is enough
        // to tell whether a hero has been replaced, because the tests compare entities and not
        // stats.
        const string heroJson = """
            { "Transform2D": {}, "PlayerData": {}, "Abilities": {},
              "PhysicsCollider2D": { "Kind": "Kinematic", "Radius": 0.5, "Layer": 9, "Enabled": true },
              "CharacterData": { "Type": "Hero", "BaseStats": { "Health": { "Value": 900, "MaxValue": 900 } } } }
            """;
        heroPrototypes = [prototypes.Add("tabby", heroJson), prototypes.Add("calico", heroJson)];
        arena.Config.BotPrototypes = heroPrototypes;
    }

    public void Dispose() => arena.Dispose();

    /// <summary>Returns the slot, team and seat of every hero, and whether a bot controls it.</summary>
    string[] DescribeHeroes()
    {
        var descriptions = new List<string>();
        // The lines come in the order in which the frame yields the heroes, not sorted by slot.
        // The expected arrays depend on that order, too.
        foreach (var entity in arena.Frame.With<PlayerData>())
        {
            ref var player = ref arena.Frame.Get<PlayerData>(entity);
            string bot = player.AITakeover ? ", bot" : "";
            descriptions.Add($"{player.Player.Slot}: team {arena.Unit(entity).TeamID}, seat {player.Index}{bot}");
        }
        return [.. descriptions];
    }

    void AddBots(ref ListOf<RuntimePlayerData> team, int id, int count)
    {
        // The list lives in the frame and must be allocated before its first use. The ref
        // parameter writes the new handle back to the global field. Without it, the signal would
        // find no list.
        if (team.IsNone) team = arena.Frame.NewList<RuntimePlayerData>();
        for (int i = 0; i < count; i++)
            arena.Frame.Open(team).Add(new() { TeamID = id, HeroPrototype = heroPrototypes[1], AI = true });
    }

    [Fact]
    public void Bots_fill_up_the_teams_without_taking_the_slot_of_a_player()
    {
        arena.Frame.SetPlayerData(0, new() { HeroPrototype = heroPrototypes[0] });
        arena.Frame.SetPlayerData(3, new() { HeroPrototype = heroPrototypes[0] });
        // Both records leave the team at 0, so the player in slot 3 is in team 0 as well. The two
        // players take seats 0 and 1, and just one of these three bots still fits. The bots then
        // get the free slots in rising order: 1 for team 0, and 2, 4 and 5 for team 1.
        AddBots(ref arena.Frame.Global.AIPlayersTeamA, 0, 3);
        AddBots(ref arena.Frame.Global.AIPlayersTeamB, 1, 3);
        arena.Frame.Signals.CreateBots();
        Assert.Equal(
        [
            "0: team 0, seat 0", "3: team 0, seat 1", "1: team 0, seat 2, bot",
            "2: team 1, seat 0, bot", "4: team 1, seat 1, bot", "5: team 1, seat 2, bot",
        ], DescribeHeroes());
    }

    [Fact]
    public void Player_with_an_invalid_record_still_gets_a_hero()
    {
        // No asset is registered under 12345, and index 99 lies beyond the two heroes. The second
        // record has a usable index and team but keeps the unknown prototype, and its nickname is
        // null instead of too long.
        var invalidRecord = new RuntimePlayer
        {
            HeroPrototype = new(12345), HeroIndex = 99, TeamID = 7, Nickname = new('x', 50)
        };
        arena.Frame.SetPlayerData(0, invalidRecord);
        arena.Frame.SetPlayerData(1, invalidRecord with { HeroIndex = 1, TeamID = 0, Nickname = null });
        arena.Frame.Signals.CreateBots();
        Assert.Equal(["0: team 7, seat 0", "1: team 0, seat 0"], DescribeHeroes());
        EntityRef firstHero = HeroMovementSystem.GetHeroEntity(arena.Frame, 0);
        EntityRef secondHero = HeroMovementSystem.GetHeroEntity(arena.Frame, 1);
        // The nickname of 50 characters is cut to 31 instead of being refused.
        Assert.Equal(new string('x', 31), arena.Frame.Get<PlayerData>(firstHero).Nickname.ToString());

        arena.Hit(secondHero, firstHero, 5000);   // team 7 has no score
        arena.Hit(firstHero, secondHero, 5000);
        arena.Run();
        // Adding up both scores requires that both kills are counted, without saying which score
        // receives the kill by the hero of team 7.
        Assert.Equal(2, arena.Frame.Global.TeamScores[0].HeroKills + arena.Frame.Global.TeamScores[1].HeroKills);
    }

    [Fact]
    public void Changing_the_hero_during_play_only_works_in_practice_mode()
    {
        arena.Frame.SetPlayerData(0, new() { HeroPrototype = heroPrototypes[0] });
        arena.Frame.Signals.CreateBots();
        arena.SendRecord(1, new() { HeroPrototype = heroPrototypes[1] });   // an empty slot
        // The refused change has to come first. It leaves the old hero in place, so the second
        // pass starts from the same situation with the other setting.
        foreach (bool isPlayground in new[] { false, true })
        {
            arena.Config.Playground = isPlayground;
            var before = HeroMovementSystem.GetHeroEntity(arena.Frame, 0);
            arena.Frame.Get<Abilities>(before).AutoAttackMode = 2;
            arena.Frame.Get<Abilities>(before).IsAttackLockFixed = true;
            // The record also asks for another team, so it differs from the stored one in more
            // than the hero.
            arena.SendRecord(0, new() { HeroPrototype = heroPrototypes[1], TeamID = 1 });
            arena.Run();
            var after = HeroMovementSystem.GetHeroEntity(arena.Frame, 0);
            Assert.Equal(isPlayground, before != after);
            // The new hero keeps the player's settings.
            var abilities = arena.Frame.Get<Abilities>(after);
            Assert.Equal((2, true), (abilities.AutoAttackMode, abilities.IsAttackLockFixed));
            Assert.Single(DescribeHeroes());
        }
        // The record for slot 1 came after the heroes were created, so it isn't even stored.
        Assert.Null(arena.Frame.GetPlayerData(1));
    }
}
