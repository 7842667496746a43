using System.Runtime.CompilerServices;

namespace Velmora.Client.Core;

/// <summary>
/// Shows the avatar and the rank badge of a player in a list row. Filling a row again with the same player doesn't make
/// it flicker.
/// </summary>
public static class PlayerAvatars
{
    const string DefaultFace = "avatar/cat";

    // What each widget shows: the URL of an avatar, the player whose avatar it is, or the player whose rank it is.
    static readonly PerGame<ConditionalWeakTable<Widget, string>> shownAvatars = new(static () => []);
    static readonly PerGame<ConditionalWeakTable<Widget, string>> avatarOwners = new(static () => []);
    static readonly PerGame<ConditionalWeakTable<Widget, string>> rankOwners = new(static () => []);

    /// <summary>Seconds after which a row requests the rank again, because it may have changed.</summary>
    const double RequestInterval = 30;
    const int MaxRankRequests = 1000;

    /// <summary>
    /// The latest rank requests by player ID. A player who chats a lot appears in many rows, which share one request.
    /// </summary>
    static readonly PerPlayer<Dictionary<string, (double Time, Task<int> Level)>> rankRequests = new(static () => []);

    /// <param name="avatar">URL of the avatar; "" for the default one</param>
    public static void ShowAvatar(this Widget image, string avatar)
    {
        if (shownAvatars.Value.TryGetValue(image, out var shownAvatar) && shownAvatar == avatar) return;
        shownAvatars.Value.AddOrUpdate(image, avatar);
        image.Look = DefaultFace;
        AsyncImageDownload.Instance.SetAsyncImage(avatar, image);
    }

    /// <summary>Shows the avatar of a player. If its URL isn't known, looks it up first.</summary>
    /// <param name="avatar">URL of the avatar; "" if it isn't known</param>
    public static void ShowAvatarOf(this Widget image, string player, string avatar)
    {
        bool isSamePlayer = avatarOwners.Value.TryGetValue(image, out var shownPlayer) && shownPlayer == player;
        avatarOwners.Value.AddOrUpdate(image, player);
        if (avatar != "" || !isSamePlayer) image.ShowAvatar(avatar);
        if (avatar == "" && !isSamePlayer) _ = Cloud.RunAndLogErrors(() => LookUp(image, player));
    }

    static async Task LookUp(Widget image, string player)
    {
        string avatar = (await TapDataStorage.Instance.GetUserData(userId: player))?.As<Account>().userAvatar ?? "";
        if (!image.IsDestroyed && avatarOwners.Value.TryGetValue(image, out var shownPlayer) && shownPlayer == player)
            image.ShowAvatar(avatar);
    }

    /// <param name="level">0 if the player has no rank</param>
    /// <param name="neighbour">a text beside the badge; it takes the badge's place if the player has no rank</param>
    public static void ShowRank(this Widget badge, int level, Widget? neighbour = null)
    {
        var badges = UserManager.Instance.rankingSmallIcons;
        badge.Visible = level > 0 && badges.Count > 0;
        if (badge.Visible) badge.Look = badges[Math.Min(level, badges.Count) - 1];
        if (neighbour == null) return;
        float left = Left(badge) - Left(neighbour), right = left + badge.Size.X - neighbour.Size.X;
        // A negative padding extends the text over the badge's place, on its side.
        if (badge.Visible) neighbour.Padding = default;
        else neighbour.Padding = left < 0 ? new(left, 0, 0, 0) : new(0, 0, -right, 0);
    }

    /// <summary>Shows the rank of a player, and requests it from the server if necessary.</summary>
    public static async void ShowRankOf(this Widget badge, string player, Widget? neighbour = null)
    {
        int knownLevel = UserManager.Instance.RankOf(player);
        double now = badge.Scene?.App.Time ?? 0;
        bool isSamePlayer = rankOwners.Value.TryGetValue(badge, out string? shownPlayer) && shownPlayer == player;
        rankOwners.Value.AddOrUpdate(badge, player);
        if (knownLevel > 0 || !isSamePlayer) badge.ShowRank(knownLevel, neighbour);
        bool isRecentlyRequested = rankRequests.Value.TryGetValue(player, out var request)
            && now < request.Time + RequestInterval;
        if (knownLevel > 0 || isSamePlayer && isRecentlyRequested) return;
        if (rankRequests.Value.Count > MaxRankRequests) rankRequests.Value.Clear();
        if (!isRecentlyRequested)
        {
            request = (now, GetRank(player));
            rankRequests.Value[player] = request;
        }
        int level = await request.Level;
        if (!badge.IsDestroyed && rankOwners.Value.TryGetValue(badge, out shownPlayer) && shownPlayer == player)
            badge.ShowRank(level, neighbour);
    }

    /// <summary>Fills a row of a friend list with avatar, name, status and rank.</summary>
    /// <param name="status">ID of the widget for the status</param>
    public static void ShowFriend(this Node row, FriendRecord friend, string status = "stateTxt")
    {
        var avatar = row.Find<Widget>("avatarImg");
        var statusLabel = row.Find<Widget>(status);
        avatar.ShowAvatar(friend.User.Avatar);
        avatar.Alpha = friend.Online ? 1 : .5f;
        row.Find<Widget>("nameTxt").Text = FriendStatus.FormatName(friend);
        statusLabel.Text = FriendStatus.Format(friend);
        row.Find<Widget>("rankIcon").ShowRankOf(friend.User.Id, statusLabel);
    }

    /// <summary>
    /// Returns the current rank of a player; 0 if they have none. If the server doesn't respond, returns the last rank
    /// that this device knows.
    /// </summary>
    public static async Task<int> GetRank(string player)
    {
        int knownLevel = UserManager.Instance.RankOf(player);
        if (player == UserManager.Instance.ObjectId) return knownLevel;
        var rank = await Cloud.TryRequest(() => TapDataStorage.Instance.GetQualifyingData(player));
        return rank?.level ?? knownLevel;
    }

    static float Left(Node node) => node.Position.X - node.Size.X * node.Pivot.X;
}
