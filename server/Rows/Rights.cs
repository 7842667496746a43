using System.Text.Json;

namespace Velmora.Server;

/// <summary>How many rows of a class there are.</summary>
enum Rows { OneEach, Many, Global }

/// <summary>Who writes a class of rows: its owner, chat administrators, nobody.</summary>
enum Writers { Owner, Administrators, Nobody }

/// <summary>Who reads a class of rows beside its owner.</summary>
enum Readers { Nobody, Friends, Everybody }

/// <summary>What is said of each kind of rows: how many there are, who may do what with them, and how long they stay.</summary>
sealed record Rights(Rows Rows, Writers Writers = Writers.Owner, Readers Readers = Readers.Nobody)
{
    /// <summary>When given, the only fields that others read.</summary>
    public string[]? Shown { get; init; }

    /// <summary>Who reads them in place of <see cref="Readers"/> while their player has switched on this field of his permissions.</summary>
    public (string Permission, Readers Readers)? Wish { get; init; }

    /// <summary>
    /// How many characters a row holds when a player has written it, and how many rows he has. What the server gives him fits in any case,
    /// and what it keeps for itself is only counted where this is said.
    /// </summary>
    public int Size { get; init; } = 4 << 10;
    public int Most { get; init; } = 1000;

    /// <summary>A field that finds rows beside their own and their player's id.</summary>
    public string? FoundBy { get; init; }

    /// <summary>All rows may be listed, the highest first in these fields.</summary>
    public string[]? Ladder { get; init; }

    /// <summary>A long field that others read. Its owner's client doesn't need it, see <see cref="ForOwner"/>.</summary>
    public string? Told { get; init; }

    /// <summary>When given, the only fields that players change, and how many characters each holds. They don't make such a row either.</summary>
    public Dictionary<string, int>? Open { get; init; }

    /// <summary>The server keeps it for itself: no player names it.</summary>
    public bool IsOurs { get; init; }

    /// <summary>A row that nobody has touched for a month goes.</summary>
    public bool Fades { get; init; }

    public bool IsGlobal => Rows == Rows.Global;

    /// <summary>What has worth changes by deeds alone.</summary>
    static readonly Rights earned = new(Rows.OneEach, Writers.Nobody);
    static readonly Rights oneEach = new(Rows.OneEach), large = oneEach with { Size = 64 << 10 }, global = new(Rows.Global, Writers.Nobody, Readers.Everybody);
    static readonly Rights ours = new(Rows.Many, Writers.Nobody) { IsOurs = true, Most = int.MaxValue }, fading = ours with { Fades = true };

    static readonly Dictionary<string, Rights> all = new()
    {
        [Account.Class] = oneEach with
        {
            Size = 64 << 10, Readers = Readers.Everybody,
            Shown = ["userId", nameof(Account.userName), nameof(Account.userAvatar), nameof(Account.unlockHero), nameof(Account.unlockSkins)],
            FoundBy = nameof(Account.userName),
            Open = new() { [nameof(Account.skinsIndex)] = 16 << 10, [nameof(Account.userAvatar)] = Limits.Avatar }
        },
        [Experience.Class] = earned,
        [Gear.Class] = earned,
        [SeasonPass.Class] = earned,
        [TodaysTasks.Class] = earned,
        [MonthlyCard.Class] = earned,
        [PetInfo.Class] = earned with
        {
            Readers = Readers.Friends, Shown = ["userId", nameof(PetStories.meowFriendCircles)], Told = nameof(PetStories.meowFriendCircles)
        },
        [Battles.Class] = earned,
        [PlayerRank.Class] = earned with { Readers = Readers.Everybody, Ladder = [nameof(PlayerRank.level), nameof(PlayerRank.stars)] },
        [Credit.Class] = earned with { Readers = Readers.Everybody },
        [Suspension.Class] = earned,
        [Mute.Class] = new(Rows.OneEach, Writers.Administrators, Readers.Everybody),

        [Custom.Class] = large,
        [LastSearch.Class] = oneEach,
        [Permissions.Class] = oneEach with { Readers = Readers.Everybody },
        [Community.Class] = oneEach,

        [FinishedMatch.Class] = new(Rows.Many, Writers.Nobody, Readers.Everybody),
        [PlayedMatch.Class] = new(Rows.Many, Writers.Nobody, Readers.Everybody) { Wish = (nameof(Permissions.hideRecord), Readers.Nobody) },
        [PlayerMail.Class] = new(Rows.Many) { Open = new() { [nameof(PlayerMail.type)] = 100 }, Size = 16 << 10 },
        [Purchase.Class] = new(Rows.Many, Writers.Nobody),
        [HandoutForPlayer.Class] = new(Rows.Many, Writers.Nobody),

        [HandoutForEverybody.Class] = global,
        [Prices.Class] = global,
        [Tier.Class] = global,
        [SignInRewards.Class] = global,
        [BattlePassRewardConfig.Class] = global,
        [TaskCatalogue.Class] = global,
        [Testers.Class] = global,
        [Helpers.Class] = global,

        [Person.Class] = ours with { Rows = Rows.OneEach },
        [KnownDevice.Class] = ours,
        [PlatformLink.Class] = ours,
        [Login.Class] = fading,
        [TakenName.Class] = ours,
        [Friendship.Class] = ours,
        [FriendWish.Class] = ours,
        [DeclinedWish.Class] = fading,
        [WithdrawnWish.Class] = fading,
        [Block.Class] = ours with { Most = 1000 },
        [Talk.Class] = ours with { Rows = Rows.OneEach },          // of a room, or of two players
        [TalkMember.Class] = ours,
        [TalkLine.Class] = ours,
        [GiftCode.Class] = ours with { Rows = Rows.Global },
        [GiftUse.Class] = ours,
        [OutsideCode.Class] = ours,
        [Receipt.Class] = ours,
        [VoucherChange.Class] = ours,
        [RunningMatch.Class] = ours with { Rows = Rows.OneEach },          // of a room
        [RuleBook.Class] = ours,
        [TakenSeat.Class] = fading,
        [MatchResult.Class] = fading,
        [MatchGains.Class] = fading,
        [Report.Class] = fading,
        [Figures.Class] = fading,
        [SiloTable.Together.Class] = ours
    };

    /// <summary>Whatever is kept has its line here, or nobody can write it.</summary>
    public static Rights Line(string className) =>
        all.GetValueOrDefault(className) ?? throw new InvalidOperationException($"{className} has no line in {nameof(Rights)}");

    /// <summary>Kinds that fade.</summary>
    public static IEnumerable<string> Fading => all.Where(static rights => rights.Value.Fades).Select(static rights => rights.Key);

    /// <summary>Classes of which a player has one row, and all of that player's devices hold it.</summary>
    public static readonly HashSet<string> Held =
        [.. all.Where(static rights => rights.Value is { Rows: Rows.OneEach, IsOurs: false }).Select(static rights => rights.Key), Person.Class];

    /// <summary>What his own game holds of a row.</summary>
    public static RowData ForOwner(RowData row)
    {
        if (Find(row.Class)?.Told is { } field) row.Fields.Remove(field);
        return row;
    }

    /// <summary>What other players' games get of a row.</summary>
    public RowData ForOthers(RowData row) => Shown == null ? row : row with { Fields = row.Fields.Where(field => Shown.Contains(field.Key)).ToDictionary() };

    /// <summary>Null for what the server keeps for itself.</summary>
    public static Rights? Find(string className) => all.GetValueOrDefault(className) is { IsOurs: false } rights ? rights : null;

    public static Rights Of(string className) => Find(className)
        ?? throw new CloudException(Refused.NotFound, "there are no rows named " + className);

    /// <summary>Fields that a player gives a new row.</summary>
    public void CheckNew(Dictionary<string, JsonElement> fields)
    {
        if (Open != null && (Rows == Rows.OneEach || fields.Count > 0)) throw NotTheirs;
    }

    /// <summary>Fields that he changes in one that exists: <paramref name="after"/> is what it would hold then.</summary>
    public void Check(IEnumerable<string> fields, Dictionary<string, JsonElement> after)
    {
        if (Open == null) return;
        foreach (string field in fields)
            if (Limits.SizeOf(after[field]) > Open.GetValueOrDefault(field, -1))
                throw Open.ContainsKey(field) ? new CloudException(Refused.TooLarge, $"{field} holds {Open[field]} characters at most") : NotTheirs;
    }

    static CloudException NotTheirs => new(Refused.Forbidden, "players don't write this");
}
