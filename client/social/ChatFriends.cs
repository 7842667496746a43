namespace Velmora.Client.Social;

/// <summary>
/// The friends in the order of the chat's list: first the one with the ID <see cref="TopFriendId"/>, then those with
/// the latest messages, then all others.
/// </summary>
sealed class ChatFriends
{
    readonly List<FriendRecord> friends = [];

    /// <summary>ID of the friend on top; "" for none.</summary>
    public string TopFriendId = "";

    public int Count => friends.Count;
    public FriendRecord this[int index] => friends[index];

    public void Sort()
    {
        friends.Clear();
        AddIfMissing(TopFriendId);
        var conversations = TapChatAPI.Instance.friendChatOrder;
        for (int i = conversations.Count - 1; i >= 0; i--) AddIfMissing(conversations[i]);
        foreach (var friend in UserManager.Instance.friendInfos) AddIfMissing(friend);
    }

    void AddIfMissing(string friendId)
    {
        if (TapFriendsAPI.Instance.GetFriendInfo(friendId) is { } friend) AddIfMissing(friend);
    }

    void AddIfMissing(FriendRecord friend)
    {
        if (!friends.Contains(friend)) friends.Add(friend);
    }
}
