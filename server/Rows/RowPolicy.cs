using System.Text.Json;

namespace Velmora.Server;

/// <summary>How many rows of a class there are.</summary>
enum RowCardinality { OnePerPlayer, Many, Global }

/// <summary>The players who may read rows of a class, besides their owner.</summary>
enum Readers { Nobody, Friends, Everybody }

/// <summary>
/// The rules for a class of rows: how many there are, who may read and write them, and whether they expire.
/// </summary>
sealed record RowPolicy(RowCardinality Cardinality, Readers Readers = Readers.Nobody)
{
    /// <summary>The only fields that other players can read; null for all fields.</summary>
    public string[]? PublicFields { get; init; }

    /// <summary>A field of <see cref="PrivacySettings"/> by which the owner hides the rows from others.</summary>
    public string? HiddenBy { get; init; }

    /// <summary>
    /// Maximum length of a row that its owner writes with <see cref="SaveSettings"/>; 0 if only the server can write.
    /// </summary>
    public int MaxCharacters { get; init; }

    /// <summary>
    /// The type whose fields the owner writes with <see cref="SaveSettings"/>; null if only the server can write.
    /// </summary>
    public Type? SettingsType { get; private init; }

    /// <summary>Maximum rows of an owner.</summary>
    public int MaxRows { get; init; } = int.MaxValue;

    /// <summary>
    /// A long field that only other players' clients need. The owner's client doesn't receive it, see
    /// <see cref="ForOwner"/>.
    /// </summary>
    public string? FieldHiddenFromOwner { get; init; }

    /// <summary>
    /// The only fields that players can change, with the maximum length of each; null for all fields. With this
    /// list, players can't create the row.
    /// </summary>
    public Dictionary<string, int>? WritableFields { get; init; }

    /// <summary>Whether only the server uses these rows. Clients can't request them.</summary>
    public bool IsInternal { get; init; }

    /// <summary>
    /// Whether rows are deleted some time after their last change, see <see cref="DatabaseCleanup"/>.
    /// </summary>
    public bool Expires { get; init; }

    public bool IsGlobal => Cardinality == RowCardinality.Global;

    /// <summary>For possessions and results: players can only change them by <see cref="PlayerAction{T}"/>.</summary>
    static readonly RowPolicy changedByActions = new(RowCardinality.OnePerPlayer);
    static readonly RowPolicy globalRows = new(RowCardinality.Global, Readers.Everybody);
    static readonly RowPolicy internalRows = new(RowCardinality.Many) { IsInternal = true };
    static readonly RowPolicy expiringRows = internalRows with { Expires = true };

    /// <summary>For rows that players write themselves.</summary>
    static RowPolicy Settings<T>(int maxCharacters = 4 << 10) where T : IRow =>
        new(RowCardinality.OnePerPlayer) { SettingsType = typeof(T), MaxCharacters = maxCharacters };

    static RowPolicy LargeSettings<T>() where T : IRow => Settings<T>(maxCharacters: 64 << 10);

    static readonly Dictionary<string, RowPolicy> policies = new()
    {
        [Account.Class] = LargeSettings<Account>() with
        {
            Readers = Readers.Everybody,
            PublicFields =
            [
                "userId", nameof(Account.userName), nameof(Account.userAvatar), nameof(Account.unlockHero),
                nameof(Account.unlockSkins)
            ],
            WritableFields = new()
            {
                [nameof(Account.skinsIndex)] = 16 << 10, [nameof(Account.userAvatar)] = Limits.MaxAvatarLength
            }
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
        [PlayerRank.Class] = changedByActions with { Readers = Readers.Everybody },
        [Credit.Class] = changedByActions with { Readers = Readers.Everybody },
        [Suspension.Class] = changedByActions,
        [PlayerProfile.Class] = changedByActions,
        [Mute.Class] = changedByActions with { Readers = Readers.Everybody },

        [PlayerSettings.Class] = LargeSettings<PlayerSettings>(),
        [LastMatchSearch.Class] = Settings<LastMatchSearch>(),
        [PrivacySettings.Class] = Settings<PrivacySettings>() with { Readers = Readers.Everybody },
        [CommunityStatus.Class] = Settings<CommunityStatus>(),

        [MatchHistoryDetails.Class] = new(RowCardinality.Many, Readers.Everybody),
        [MatchHistoryEntry.Class] = new(RowCardinality.Many, Readers.Everybody)
        {
            HiddenBy = nameof(PrivacySettings.hideRecord)
        },
        [PlayerMail.Class] = new(RowCardinality.Many),
        [Purchase.Class] = new(RowCardinality.Many),
        [RewardForPlayer.Class] = new(RowCardinality.Many),

        [RewardForAllPlayers.Class] = globalRows,
        [Prices.Class] = globalRows,
        [RankLevel.Class] = globalRows,
        [SignInRewards.Class] = globalRows,
        [BattlePassRewardConfig.Class] = globalRows,
        [TaskCatalogue.Class] = globalRows,
        [Testers.Class] = globalRows,
        [ChatModerators.Class] = globalRows,

        [KnownDevice.Class] = internalRows,
        [PlatformLink.Class] = internalRows,
        [LoginSession.Class] = expiringRows,
        [ReservedName.Class] = internalRows,
        [Friendship.Class] = internalRows,
        [StoredFriendRequest.Class] = internalRows,
        [DeclinedFriendRequest.Class] = expiringRows,
        [WithdrawnFriendRequest.Class] = expiringRows,
        [Block.Class] = internalRows with { MaxRows = 1000 },
        // The owner is a room, or two players.
        [StoredConversation.Class] = internalRows with { Cardinality = RowCardinality.OnePerPlayer },
        [ConversationMember.Class] = internalRows,
        [StoredMessage.Class] = internalRows,
        [GiftCode.Class] = internalRows with { Cardinality = RowCardinality.Global },
        [GiftCodeUse.Class] = internalRows,
        [PlatformCode.Class] = internalRows,
        [Receipt.Class] = internalRows,
        [VoucherChange.Class] = internalRows,
        [RunningMatch.Class] = internalRows with { Cardinality = RowCardinality.OnePerPlayer },          // one per room
        [StoredMatchRules.Class] = internalRows,
        [StoredSeat.Class] = expiringRows,
        [MatchResult.Class] = expiringRows,
        [MatchOutcome.Class] = expiringRows,
        [ConductReport.Class] = expiringRows,
        [ServerStatus.Class] = expiringRows,
        [SiloTable.ClusterRow.Class] = internalRows,
        [CleanupTime.Class] = internalRows
    };

    /// <summary>Returns the rules for a class. Every class needs an entry here.</summary>
    public static RowPolicy Get(string className) =>
        policies.GetValueOrDefault(className)
            ?? throw new InvalidOperationException($"{className} has no entry in {nameof(RowPolicy)}");

    public static IEnumerable<string> ExpiringClasses =>
        policies.Where(static entry => entry.Value.Expires).Select(static entry => entry.Key);

    /// <summary>Classes with one row per player, which is kept up to date on all the player's devices.</summary>
    public static readonly HashSet<string> SyncedClasses =
    [
        .. policies.Where(static entry =>
            entry.Value is { Cardinality: RowCardinality.OnePerPlayer, IsInternal: false })
            .Select(static entry => entry.Key)
    ];

    /// <summary>Returns a row as its owner's client receives it. Changes the given row.</summary>
    public static RowData ForOwner(RowData row)
    {
        if (Find(row.Class)?.FieldHiddenFromOwner is { } field) row.Fields.Remove(field);
        return row;
    }

    /// <summary>Returns a row as other players' clients receive it.</summary>
    public RowData ForOthers(RowData row)
    {
        if (PublicFields == null) return row;
        return row with { Fields = row.Fields.Where(field => PublicFields.Contains(field.Key)).ToDictionary() };
    }

    /// <summary>Returns the rules for a class that clients can request, otherwise null.</summary>
    public static RowPolicy? Find(string className) =>
        policies.GetValueOrDefault(className) is { IsInternal: false } policy ? policy : null;

    public static RowPolicy Require(string className) => Find(className)
        ?? throw new CloudException(CloudError.NotFound, "there are no rows named " + className);

    /// <summary>Checks whether players can write such a row themselves.</summary>
    public void CheckWritable(bool isNew)
    {
        if (MaxCharacters == 0 || isNew && WritableFields != null) throw NotWritable;
    }

    /// <summary>Checks that new settings have the types of their fields. Other versions may have more fields.</summary>
    public void CheckTypes(Dictionary<string, JsonElement> settings)
    {
        if (SettingsType != null && Row.FindInvalidField(SettingsType, settings) is { } field)
            throw new CloudException(CloudError.BadRequest, $"{field} can't have a value of this type");
    }

    /// <summary>Checks the fields that a player wants to change in an existing row.</summary>
    /// <param name="newFields">all fields of the row, with the changes</param>
    public void Check(IEnumerable<string> fields, Dictionary<string, JsonElement> newFields)
    {
        if (WritableFields == null) return;
        foreach (string field in fields)
        {
            if (!WritableFields.TryGetValue(field, out int maxLength)) throw NotWritable;
            if (Limits.GetJsonLength(newFields[field]) > maxLength)
                throw new CloudException(CloudError.TooLarge, $"{field} holds {maxLength} characters at most");
        }
    }

    static CloudException NotWritable => new(CloudError.Forbidden, "players can't write this");
}
