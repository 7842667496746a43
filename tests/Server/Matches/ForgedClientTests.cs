/*
 * Plays matches over a bare NetworkLink, with no game client around it, and checks that the stored
 * account data decides what a player gets. Each test starts its own server, signs accounts in,
 * prepares database rows where it needs them, seats the accounts through TestMatchRoom and then
 * enters the link. Nothing else drives that link, so Update, Receive and Flush have to be called
 * in a loop; ReceiveNextRecord does this for the tests that read an answer. The verdict comes from
 * the records in the ticks or from rows in the database.
 */
using Velmora.Sim;
using Velmora.Sim.Tests;
using Velmora.Engine;
using Velmora.Tools;

namespace Velmora.Server.Tests.Matches;

/// <summary>
/// A forged client can send anything. It must not gain an advantage, or harm other players.
/// </summary>
public sealed class ForgedClientTests
{
    static readonly Sim.Content content = GameContent.Content;

    /// <summary>
    /// The price makes this a hero that has to be unlocked or exempted, and the skins give the case
    /// with Skin = 1 something to refuse. First throws if no hero fits.
    /// </summary>
    static HeroInfo SoldHero => content.Heroes.First(hero => hero.Price != null && hero.Skins.Length > 0);

    [Fact]
    public Task Match_uses_the_account_data_whatever_a_client_claims() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (liar, user) = await server.Enter();
        var piece = content.Assets.All<InheritInfoAsset>().First();
        await server.ChangeRow(user.Id, Account.Class, new()
        {
            ["userName"] = "mimi", ["unlockHero"] = new Fields { [SoldHero.HeroName] = true }
        });
        await server.ChangeRow<HeirloomInventory>(user.Id, inventory =>
        {
            inventory.infos = [new() { id = piece.PieceId, level = 2 }];
            // Pages count from 0: page 0 is empty and page 1 holds the piece, so only a choice of
            // page 1 earns the attributes of level 2.
            inventory.inheritPageInfos = [new(), new() { ids = [piece.PieceId] }];
        });
        var seat = (await TestMatchRoom.Create([liar], MatchModeType.AIMatching))[0];
        using var link = await NetworkLink.Enter(liar, seat, new MatchRules());

        var expectedPlayer = new RuntimePlayer
        {
            UserId = user.Id, Nickname = "mimi", HeroIndex = SoldHero.Index, HeroName = SoldHero.HeroName,
            HeroPrototype = SoldHero.Prototype, Lock = true
        };
        // The expected sum comes from Heirlooms itself, so the test checks which page and level
        // count, not the arithmetic.
        Heirlooms.SumAttributes([piece.PieceId], [new() { id = piece.PieceId, level = 2 }],
            new Dictionary<int, InheritInfoAsset> { [piece.PieceId] = piece }, out var attributes);
        // A refused hero leaves no choice at all: index -1, no name, and Lock false although the
        // choice asks for true.
        var withoutHero = expectedPlayer with { HeroIndex = -1, HeroName = null, HeroPrototype = default,
            Lock = false };
        // Each case changes one field of this choice. Page 7 brings no attributes but the hero
        // stands, while index 5000 or a priced hero that the account hasn't unlocked loses the
        // hero as well.
        var choice = new PlayerChoice { HeroIndex = SoldHero.Index, Lock = true };
        (PlayerChoice Choice, RuntimePlayer ExpectedPlayer)[] records =
        [
            (choice with { Page = 1 }, Heirlooms.ApplyTo(expectedPlayer, attributes)),
            (choice with { Page = 7 }, expectedPlayer),                     // there are only two pages
            (choice with { Page = -1 }, expectedPlayer),
            (choice with { Skin = 1 }, expectedPlayer),                     // the player has never bought this skin
            (choice with { Skin = int.MinValue }, expectedPlayer),
            (choice with { HeroIndex = 5000 }, withoutHero),
            (choice with { HeroIndex = content.Heroes.Last(hero => hero.Price != null && hero != SoldHero).Index },
                withoutHero),
        ];
        // The next choice is sent only once the answer to the last has arrived, so that each
        // answer belongs to its choice. The refused heroes come after accepted ones, so keeping
        // the earlier hero would fail too.
        foreach (var (sentChoice, expectedRecord) in records)
        {
            link.SendRecord(0, sentChoice);
            var record = await ReceiveNextRecord(link);
            // The expected records don't set UnLockHero, so it is checked here and then cleared on
            // both sides. It must hold the hero even where the choice is refused.
            Assert.Contains(SoldHero.Index, record.UnLockHero!);
            Assert.Equal(expectedRecord with { UnLockHero = null, AvatrUrl = "" }, record with { UnLockHero = null });
        }
    }));

    /// <summary>Operators may change the free heroes at any moment.</summary>
    [Fact]
    public Task Hero_that_was_free_when_the_match_began_stays_available() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (player, _) = await server.Enter();
        await MakeFree(SoldHero.HeroName);
        var seat = (await TestMatchRoom.Create([player], MatchModeType.AIMatching))[0];
        using var link = await NetworkLink.Enter(player, seat, new MatchRules());
        // The exemption moves to another name once the player is in the match. The test never
        // unlocks the hero, so only the state from the beginning can let the choice through.
        await MakeFree("somebody else");
        link.SendRecord(0, new PlayerChoice { HeroIndex = SoldHero.Index, Lock = true });
        var record = await ReceiveNextRecord(link);
        Assert.Equal((SoldHero.Index, true), (record.HeroIndex, record.Lock));

        Task MakeFree(string hero)
        {
            // With two dollar signs only double braces insert a value. The space between the last
            // two braces keeps them from being read as such a pair.
            string prices = $$"""{"heroPrice":{"{{SoldHero.HeroName}}":10},"limitedHeroExemption":{"{{hero}}":1} }""";
            // This replaces the whole price data, so a second call drops the first exemption. The
            // returning clause gives the update an int to read back.
            return server.Sql<int>($"""
                update record set updated = updated + 1, data = '{prices}' where class = 'HeroPriceList' returning 1
                """);
        }
    }));

    /// <summary>The forged client only takes its seat and never enters the game.</summary>
    [Fact]
    public Task Called_off_match_ends_even_if_a_player_has_no_account_data() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: 8);
        var (honest, user) = await server.Enter();
        var (liar, _) = await server.Enter();
        // Only the honest player loads an account; the liar is signed in and seated without that,
        // which is the case under test.
        await honest.Request(new LoadPlayer());
        var seats = await TestMatchRoom.Create([honest, liar], MatchModeType.Matching);
        using var link = await NetworkLink.Enter(honest, seats[0], new MatchRules());
        var tick = new TickInput();
        await Wait.Until(async () =>
        {
            link.Update(.01);
            while (link.Receive(tick)) { }
            link.Flush();
            return (await server.GetOnlyRow<RunningMatch>()).IsDecided;
        }, description: "the match has ended");
        // Exactly one suspension is expected, that of the honest account, which hasn't sent a
        // choice either. The liar must not have one.
        Assert.Equal([user.Id],
            await server.Sql<string>($"select owner from record where class = '{Suspension.Class}'"));
    }));

    /// <summary>Returns the next record of the player that reaches the match.</summary>
    static async Task<RuntimePlayer> ReceiveNextRecord(NetworkLink link)
    {
        var tick = new TickInput();
        RuntimePlayer? record = null;
        await Wait.Until(() =>
        {
            link.Update(.004);
            // Reading stops at the first record, so later ticks stay for the next call. A slot
            // without a RuntimePlayer gives null and is passed over. Slot 0 limits this method to
            // the player in the first seat.
            while (record == null && link.Receive(tick))
                // The record in the first tick comes from the server, not from the player.
                if (link.NextTick > 2) record = tick.Slots[0].Record as RuntimePlayer;
            link.Flush();
            return record != null;
        });
        return record!;
    }
}
