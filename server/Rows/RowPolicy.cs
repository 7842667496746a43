using System.Text.Json;

namespace Velmora.Server;

/// <summary>How many rows of a class there are.</summary>
enum RowCardinality { OnePerPlayer, Many, Global }

/// <summary>Who writes a class of rows: its owner, chat administrators, nobody.</summary>
enum Writers { Owner, Administrators, Nobody }

/// <summary>Who reads a class of rows beside its owner.</summary>
enum Readers { Nobody, Friends, Everybody }

/// <summary>What is said of each kind of rows: how many there are, who may do what with them, and how long they stay.</summary>
sealed record RowPolicy(RowCardinality Cardinality, Writers Writers = Writers.Owner, Readers Readers = Readers.Nobody)
{
    /// <summary>When given, the only fields that others read.</summary>
    public string[]? PublicFields { get; init; }

    /// <summary>Who reads them in place of <see cref="Readers"/> while their player has switched on this field of his permissions.</summary>
    public (string Permission, Readers Readers)? VisibilityOverride { get; init; }

    /// <summary>
    /// How many characters a row holds when a player has written it, and how many rows he has. What the server gives him fits in any case,
    /// and what it keeps for itself is only counted where this is said.
    /// </summary>
    public int MaxCharacters { get; init; } = 4 << 10;
    public int MaxRows { get; init; } = 1000;

    /// <summary>A field that finds rows beside their own and their player's id.</summary>
    public string? SearchField { get; init; }

    /// <summary>All rows may be listed, the highest first in these fields.</summary>
    public string[]? SortFields { get; init; }

    /// <summary>A long field that others read. Its owner's client doesn't need it, see <see cref="ForOwner"/>.</summary>
    public string? FieldHiddenFromOwner { get; init; }

    /// <summary>When given, the only fields that players change, and how many characters each holds. They don't make such a row either.</summary>
    public Dictionary<string, int>? WritableFields { get; init; }

    /// <summary>The server keeps it for itself: no player names it.</summary>
    public bool IsInternal { get; init; }

    /// <summary>A row that nobody has touched for a month goes.</summary>
    public bool Expires { get; init; }

    public bool IsGlobal => Cardinality == RowCardinality.Global;

    /// <summary>What has worth changes by deeds alone.</summary>
    static readonly RowPolicy changedByActions = new(RowCardinality.OnePerPlayer, Writers.Nobody);
    static readonly RowPolicy oneEach = new(RowCardinality.OnePerPlayer), large = oneEach with { MaxCharacters = 64 << 10 },
        global = new(RowCardinality.Global, Writers.Nobody, Readers.Everybody);
    static readonly RowPolicy internalRows = new(RowCardinality.Many, Writers.Nobody) { IsInternal = true, MaxRows = int.MaxValue },
        fading = internalRows with { Expires = true };

    static readonly Dictionary<string, RowPolicy> all = new()
    {
        [Account.Class] = oneEach with
        {
            MaxCharacters = 64 << 10, Readers = Readers.Everybody,
            PublicFields = ["userId", nameof(Account.userName), nameof(Account.userAvatar), nameof(Account.unlockHero), nameof(Account.unlockSkins)],
            SearchField = nameof(Account.userName),
            WritableFields = new() { [nameof(Account.skinsIndex)] = 16 << 10, [nameof(Account.userAvatar)] = Limits.MaxAvatarLength }
        },
        [Experience.Class] = changedByActions,
        [HeirloomInventory.Class] = changedByActions,
        [SeasonPass.Class] = changedByActions,
        [DailyTaskProgress.Class] = changedByActions,
        [MonthlyCard.Class] = changedByActions,
        [PetInfo.Class] = changedByActions with
        {
            Readers = Readers.Friends, PublicFields = ["userId", nameof(PetStories.meowFriendCircles)],
            FieldHiddenFromOwner = nameof(PetStories.meowFriendCircles)
        },
        [MatchStatistics.Class] = changedByActions,
        [PlayerRank.Class] = changedByActions with { Readers = Readers.Everybody, SortFields = [nameof(PlayerRank.level), nameof(PlayerRank.stars)] },
        [Credit.Class] = changedByActions with { Readers = Readers.Everybody },
        [Suspension.Class] = changedByActions,
        [Mute.Class] = new(RowCardinality.OnePerPlayer, Writers.Administrators, Readers.Everybody),

        [PlayerSettings.Class] = large,
        [LastMatchSearch.Class] = oneEach,
        [PrivacySettings.Class] = oneEach with { Readers = Readers.Everybody },
        [CommunityStatus.Class] = oneEach,

        [MatchHistoryDetails.Class] = new(RowCardinality.Many, Writers.Nobody, Readers.Everybody),
        [MatchHistoryEntry.Class] = new(RowCardinality.Many, Writers.Nobody,
            Readers.Everybody) { VisibilityOverride = (nameof(PrivacySettings.hideRecord), Readers.Nobody) },
        [PlayerMail.Class] = new(RowCardinality.Many) { WritableFields = new() { [nameof(PlayerMail.type)] = 100 }, MaxCharacters = 16 << 10 },
        [Purchase.Class] = new(RowCardinality.Many, Writers.Nobody),
        [RewardForPlayer.Class] = new(RowCardinality.Many, Writers.Nobody),

        [RewardForAllPlayers.Class] = global,
        [Prices.Class] = global,
        [RankLevel.Class] = global,
        [SignInRewards.Class] = global,
        [BattlePassRewardConfig.Class] = global,
        [TaskCatalogue.Class] = global,
        [Testers.Class] = global,
        [ChatModerators.Class] = global,

        [PlayerProfile.Class] = internalRows with { Cardinality = RowCardinality.OnePerPlayer },
        [KnownDevice.Class] = internalRows,
        [PlatformLink.Class] = internalRows,
        [LoginSession.Class] = fading,
        [ReservedName.Class] = internalRows,
        [Friendship.Class] = internalRows,
        [StoredFriendRequest.Class] = internalRows,
        [DeclinedFriendRequest.Class] = fading,
        [WithdrawnWish.Class] = fading,
        [Block.Class] = internalRows with { MaxRows = 1000 },
        [StoredConversation.Class] = internalRows with { Cardinality = RowCardinality.OnePerPlayer },          // of a room, or of two players
        [ConversationMember.Class] = internalRows,
        [StoredMessage.Class] = internalRows,
        [GiftCode.Class] = internalRows with { Cardinality = RowCardinality.Global },
        [GiftCodeUse.Class] = internalRows,
        [PlatformCode.Class] = internalRows,
        [Receipt.Class] = internalRows,
        [VoucherChange.Class] = internalRows,
        [RunningMatch.Class] = internalRows with { Cardinality = RowCardinality.OnePerPlayer },          // of a room
        [StoredMatchRules.Class] = internalRows,
        [StoredSeat.Class] = fading,
        [MatchResult.Class] = fading,
        [MatchOutcome.Class] = fading,
        [ConductReport.Class] = fading,
        [ServerStatus.Class] = fading,
        [SiloTable.ClusterRow.Class] = internalRows
    };

    /// <summary>Whatever is kept has its line here, or nobody can write it.</summary>
    public static RowPolicy Get(string className) =>
        all.GetValueOrDefault(className) ?? throw new InvalidOperationException($"{className} has no line in {nameof(RowPolicy)}");

    /// <summary>Kinds that fade.</summary>
    public static IEnumerable<string> ExpiringClasses => all.Where(static rights => rights.Value.Expires).Select(static rights => rights.Key);

    /// <summary>Classes of which a player has one row, and all of that player's devices hold it.</summary>
    public static readonly HashSet<string> Held =
        [.. all.Where(static rights => rights.Value is { Cardinality: RowCardinality.OnePerPlayer, IsInternal: false }).Select(static rights => rights.Key),
            PlayerProfile.Class];

    /// <summary>What his own game holds of a row.</summary>
    public static RowData ForOwner(RowData row)
    {
        if (Find(row.Class)?.FieldHiddenFromOwner is { } field) row.Fields.Remove(field);
        return row;
    }

    /// <summary>What other players' games get of a row.</summary>
    public RowData ForOthers(RowData row) =>
        PublicFields == null ? row : row with { Fields = row.Fields.Where(field => PublicFields.Contains(field.Key)).ToDictionary() };

    /// <summary>Null for what the server keeps for itself.</summary>
    public static RowPolicy? Find(string className) => all.GetValueOrDefault(className) is { IsInternal: false } policy ? policy : null;

    public static RowPolicy Require(string className) => Find(className)
        ?? throw new CloudException(CloudError.NotFound, "there are no rows named " + className);

    /// <summary>Fields that a player gives a new row.</summary>
    public void CheckNew(Dictionary<string, JsonElement> fields)
    {
        if (WritableFields != null && (Cardinality == RowCardinality.OnePerPlayer || fields.Count > 0)) throw NotWritable;
    }

    /// <summary>Fields that he changes in one that exists: <paramref name="after"/> is what it would hold then.</summary>
    public void Check(IEnumerable<string> fields, Dictionary<string, JsonElement> after)
    {
        if (WritableFields == null) return;
        foreach (string field in fields)
            if (Limits.GetJsonLength(after[field]) > WritableFields.GetValueOrDefault(field, -1))
                throw WritableFields.ContainsKey(field) ? new CloudException(CloudError.TooLarge, $"{field} holds {WritableFields[field]} characters at most")
                    : NotWritable;
    }

    static CloudException NotWritable => new(CloudError.Forbidden, "players don't write this");
}
