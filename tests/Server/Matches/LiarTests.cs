/*
 * Lets a bare NetworkLink speak for a player and compares what the match makes of it with what the
 * account holds. The tests change the stored rows first, then seat the accounts through Meeting.Of
 * and enter, because the match has to work from that data. After SendRecord, Next keeps the link
 * going until the player's record comes back in a tick. The last test sends no choice: it keeps
 * the link going itself and watches the database until the match is decided.
 */
using Velmora.Sim;
using Velmora.Sim.Tests;
using Velmora.Engine;
using Velmora.Tools;

namespace Velmora.Server.Tests.Matches;

/// <summary>A program of a few lines that says what it likes. What others trained and paid for doesn't hang on it, nor what it has itself.</summary>
public sealed class LiarTests
{
    static readonly Sim.Content content = Shipped.Content;

    /// <summary>
    /// Looked up anew at each use, which gives the same hero as long as the content stays the same.
    /// It needs a price for the tests of ownership and exemption, and a skin that can be claimed
    /// without having been bought.
    /// </summary>
    static HeroInfo Sold => content.Heroes.First(hero => hero.Price != null && hero.Skins.Length > 0);

    [Fact]
    public Task What_he_says_of_himself_comes_into_the_match_as_his_account_has_it() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (liar, user) = await server.Enter();
        var piece = content.Assets.All<InheritInfoAsset>().First();
        await server.Give(user.Id, Account.Class, new() { ["userName"] = "mimi", ["unlockHero"] = new Fields { [Sold.HeroName] = true } });
        // The account gets two pages, numbered 0 and 1, and only the second holds the piece.
        // Choices that don't name a page expect no attributes.
        await server.Give<Gear>(user.Id,
            gear => (gear.infos, gear.inheritPageInfos) = ([new() { id = piece.PieceId, level = 2 }], [new(), new() { ids = [piece.PieceId] }]));
        var seat = (await Meeting.Of([liar], MatchModeType.AIMatching))[0];
        using var link = await NetworkLink.Enter(liar, seat, new MatchRules());

        var honest = new RuntimePlayer
            { UserId = user.Id, Nickname = "mimi", HeroIndex = Sold.Index, HeroName = Sold.HeroName, HeroPrototype = Sold.Prototype, Lock = true };
        // Computes what the piece gives at level 2, the level in the account. Only the case with
        // page 1 expects it to be worn.
        Heirlooms.Sum([piece.PieceId], [new() { id = piece.PieceId, level = 2 }],
            new Dictionary<int, InheritInfoAsset> { [piece.PieceId] = piece }, out var worn);
        // What is left when the hero is refused: the account's name and id stay, but the hero is
        // gone and the lock isn't granted.
        var nobody = honest with { HeroIndex = -1, HeroName = null, HeroPrototype = default, Lock = false };
        // The cases vary this choice one field at a time. A wrong page or skin, such as -1 or
        // int.MinValue, costs only the extra and leaves hero and lock as chosen; a wrong hero
        // gives the record without one.
        var choice = new PlayerChoice { HeroIndex = Sold.Index, Lock = true };
        (PlayerChoice Said, RuntimePlayer Right)[] records =
        [
            (choice with { Page = 1 }, Heirlooms.Wear(honest, worn)),
            (choice with { Page = 7 }, honest),                     // he has two
            (choice with { Page = -1 }, honest),
            (choice with { Skin = 1 }, honest),                     // never bought
            (choice with { Skin = int.MinValue }, honest),
            (choice with { HeroIndex = 5000 }, nobody),
            (choice with { HeroIndex = content.Heroes.Last(hero => hero.Price != null && hero != Sold).Index }, nobody),
        ];
        // One link serves all cases, so each answer has to be awaited before the next choice goes
        // out; otherwise Next could return the record of an earlier one.
        foreach (var (said, right) in records)
        {
            link.SendRecord(0, said);
            var heard = await Next(link);
            // The list of unlocked heroes isn't part of the expected records, so it gets its own
            // check and is blanked on both sides of the comparison.
            Assert.Contains(Sold.Index, heard.UnLockHero!);
            Assert.Equal(right with { UnLockHero = null, AvatrUrl = "" }, heard with { UnLockHero = null });
        }
    }));

    /// <summary>Operators may change at any moment who is free.</summary>
    [Fact]
    public Task Who_was_free_as_the_match_began_can_be_chosen_in_it() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (player, _) = await server.Enter();
        await Free(Sold.HeroName);
        using var link = await NetworkLink.Enter(player, (await Meeting.Of([player], MatchModeType.AIMatching))[0], new MatchRules());
        // Taking the exemption away has to come after entering. Before the match it would leave
        // the hero neither free nor unlocked, and the choice would have no ground to stand on.
        await Free("somebody else");
        link.SendRecord(0, new PlayerChoice { HeroIndex = Sold.Index, Lock = true });
        // The var pattern matches any value, so it only names the record within the expression,
        // and the default branch isn't reached.
        Assert.Equal((Sold.Index, true), await Next(link) is var heard ? (heard.HeroIndex, heard.Lock) : default);

        Task Free(string hero)
        {
            // Both calls keep the price of 10 and differ only in who is exempt. The gap between
            // the closing braces is needed, as two together would count as the end of an inserted
            // value.
            string prices = $$"""{"heroPrice":{"{{Sold.HeroName}}":10},"limitedHeroExemption":{"{{hero}}":1} }""";
            return server.Sql<int>($"update record set updated = updated + 1, data = '{prices}' where class = 'HeroPriceList' returning 1");
        }
    }));

    /// <summary>His program never comes in, and takes his seat only.</summary>
    [Fact]
    public Task A_match_that_is_called_off_ends_for_the_others_though_one_has_no_account() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(haste: 8);
        // The tuple is evaluated from left to right, so the honest player signs in first. Only he
        // sends ComeIn afterwards.
        var ((honest, user), (liar, _)) = (await server.Enter(), await server.Enter());
        await honest.Ask(new ComeIn());
        using var link = await NetworkLink.Enter(honest, (await Meeting.Of([honest, liar], MatchModeType.Matching))[0], new MatchRules());
        var tick = new TickInput();
        await Wait.Until(async () =>
        {
            link.Update(.01);
            // The ticks are thrown away; reading them just empties the link while the database is
            // asked on each pass whether the match is decided.
            while (link.Receive(tick)) { }
            link.Flush();
            return (await server.Only<RunningMatch>()).IsDecided;
        }, what: "it has ended");
        // The comparison covers all owners of suspensions, so a row for the liar would fail it
        // just as a missing one for the honest player would.
        Assert.Equal([user.Id], await server.Sql<string>($"select owner from record where class = '{Suspension.Class}'"));
    }));

    /// <summary>What the match hears of him next.</summary>
    static async Task<RuntimePlayer> Next(NetworkLink link)
    {
        var (tick, heard) = (new TickInput(), default(RuntimePlayer));
        await Wait.Until(() =>
        {
            link.Update(.004);
            // The check for null comes before Receive, so no further tick is taken once a record
            // is found, and the next call goes on from there. Ticks without a record in slot 0 are
            // skipped.
            while (heard == null && link.Receive(tick))
                if (link.Next > 2) heard = tick.Slots[0].Record as RuntimePlayer;               // in the first tick stands who he is
            link.Flush();
            return heard != null;
        });
        return heard!;
    }
}
