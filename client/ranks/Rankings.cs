namespace Velmora.Client.Ranks;

/// <summary>One line of a board.</summary>
/// <param name="Rank">from 1 on</param>
/// <param name="Avatar">the address of his picture; "" when it has to be looked up</param>
/// <param name="Score">on the ladder; the ranked boards go by level and stars</param>
public sealed record Standing(string UserId, int Rank, string Name, string Avatar, int Level = 0, int Stars = 0, int Score = 0)
{
    public bool IsOwn => UserId == UserManager.Instance.ObjectId;
    public FriendRecord? Friend => TapFriendsAPI.Instance.GetFriendInfo(UserId);
}

/// <summary>
/// Who stands where, by rank and on the ladder, among all and among friends. It is read once when home opens, so that the boards
/// open at once.
/// </summary>
public sealed class Rankings : Component
{
    /// <summary>So many are listed. Whoever comes later stands on no board.</summary>
    public const int Top = ReadBoard.Top;

    const int Unlisted = 1000;

    internal List<PlayerRank>? friendsRankingInfos, wholeRegionRankingInfos;
    internal RankingRow[]? friendsLadderInfos, wholeRegionLadderInfos, ownerLadderInfo;
    internal PlayerRank? ownerRankingInfo;

    Task reading = Task.CompletedTask;
    string[] friends = [];

    static UserManager Player => UserManager.Instance;
    static IEnumerable<string> Friends => Player.friendInfos.Select(static friend => friend.User.Id);
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>The scene's; whoever asks first has it read.</summary>
    public static Rankings Of(Scene scene) => scene.Root.Component<Rankings>() ?? scene.Root.Attach(new Rankings());

    /// <summary>More is known now.</summary>
    public event Action? Changed;

    protected override void OnCreate() => _ = Cloud.Alone(async () =>
    {
        if (await LoginManager.KnownTo(this)) await Init();
    });

    /// <summary>The player has a rank now: boards that were read before his first one don't know it.</summary>
    public void HasRank()
    {
        if (friendsRankingInfos?.Exists(static row => row.userId == Player.ObjectId) != true) _ = Cloud.Alone(Init);
    }

    /// <summary>Read already, or now. Null: there is no answer.</summary>
    public async Task<Rankings?> Known()
    {
        await reading;
        if (!AreCurrent) await Init();
        return AreKnown ? this : null;
    }

    public bool AreKnown => (friendsRankingInfos ?? wholeRegionRankingInfos) != null && (friendsLadderInfos ?? wholeRegionLadderInfos) != null;

    /// <summary>As far as he has still the same friends.</summary>
    public bool AreCurrent => AreKnown && friends.Order().SequenceEqual(Friends.Order());

    /// <summary>Reads everything anew, after whoever reads it already: the newest answers stay.</summary>
    public Task Init() => reading = Read(reading);

    async Task Read(Task before)
    {
        await before.ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        await Qualifying.KnowTiers();
        List<string> ids = [Player.ObjectId, .. friends = [.. Friends]];
        friendsRankingInfos = await Store.GetFriendsRankingListData(ids);
        wholeRegionRankingInfos = await Store.GetQualifyingRankingListData(Top);
        ownerRankingInfo = await Store.GetQualifyingData();
        Changed?.Invoke();
        friendsLadderInfos = await TapLeaderboard.Instance.GetGroupLeaderboard(ids);
        wholeRegionLadderInfos = await TapLeaderboard.Instance.GetLeaderboard();
        ownerLadderInfo = await TapLeaderboard.Instance.GetOwnerLeaderboard(Player.ObjectId);
        Changed?.Invoke();
    }

    public List<Standing> Board(bool isLadder, bool isFriends)
    {
        List<Standing> board = isLadder ? [.. (isFriends ? friendsLadderInfos : wholeRegionLadderInfos)?.Select(Of) ?? []]
            : [.. (isFriends ? friendsRankingInfos : wholeRegionRankingInfos)?.Select(static (row, i) => Of(row, i + 1)) ?? []];
        // Friends who have no rank yet follow at the first one. A ladder that nobody has climbed stays empty.
        if (isFriends && (isLadder ? board.Count > 0 : friendsRankingInfos != null))
        {
            var missing = Player.friendInfos.Select(static friend => new Standing(friend.User.Id, 0, friend.User.Nickname, friend.User.Avatar))
                .Prepend(Nobody).ExceptBy(board.Select(static who => who.UserId), static who => who.UserId).ToArray();
            foreach (var who in missing)
                board.Add(who with { Rank = board.Count + 1, Level = isLadder ? 0 : Rank.First.Level, Stars = isLadder ? 0 : Rank.First.Stars });
        }
        return board;
    }

    /// <summary>The player's own line. It is there also when he stands on no board: with his first star, before he has played for more.</summary>
    public Standing OwnLine(bool isLadder, bool isFriends) =>
        Board(isLadder, isFriends).Find(static who => who.IsOwn) is { } listed ? listed
        : !isLadder ? Nobody with { Rank = Unlisted, Level = ownerRankingInfo?.level ?? Player.qualifyingLevel,
            Stars = ownerRankingInfo?.stars ?? Rank.First.Stars }
        : ownerLadderInfo is [var own, ..] ? Of(own) : Nobody with { Rank = Unlisted };

    static Standing Nobody => new(Player.ObjectId, 0, Player.UserName, Player.Avatar);

    static Standing Of(PlayerRank row, int rank) => Named(new(row.userId, rank, row.userName, row.userAvatar, row.level, row.stars));
    static Standing Of(RankingRow row) =>
        Named(new(row.User.Id, row.Rank + 1, row.User.Nickname, row.User.Avatar, Score: (int)row.Value + TapLeaderboard.FirstScore));

    /// <summary>He may have taken another name since.</summary>
    static Standing Named(Standing who) => who.IsOwn ? who with { Name = Player.UserName, Avatar = Player.Avatar } : who;
}
