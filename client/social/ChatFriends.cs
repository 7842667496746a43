namespace Velmora.Client.Social;

/// <summary>
/// The friends in the order of the chat's list: first the friend of <see cref="TopFriendId"/>, then those with the
/// latest messages, then all others.
/// </summary>
sealed class ChatFriends
{
    readonly List<FriendRecord> shown = [];

    /// <summary>ID of the friend on top; "" for none.</summary>
    public string TopFriendId = "";

    public int Count => shown.Count;
    public FriendRecord this[int index] => shown[index];

    public void Sort()
    {
        shown.Clear();
        Add(TopFriendId);
        var talks = TapChatAPI.Instance.friendChatOrder;
        for (int i = talks.Count - 1; i >= 0; i--) Add(talks[i]);
        foreach (var friend in UserManager.Instance.friendInfos) Add(friend);
    }

    void Add(string id)
    {
        if (TapFriendsAPI.Instance.GetFriendInfo(id) is { } friend) Add(friend);
    }

    void Add(FriendRecord friend)
    {
        foreach (var known in shown) if (known == friend) return;
        shown.Add(friend);
    }
}
