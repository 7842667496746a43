using System.Globalization;
using Velmora.Client.Social;
using Velmora.Screen.Text;

namespace Velmora.Client.Match;

/// <summary>The private messages of a match: what the player receives, and their replies.</summary>
public sealed partial class SignalView
{
    readonly List<FriendChatItem> friendChatItems = [];                     // all conversations
    [Id] readonly ScrollList friendContent = null!;                         // the list of conversations
    [Id] readonly Node friends = null!;                                     // contains that list and all conversations
    [Id] readonly Node friendChatContent = null!;                           // a sample of a conversation
    [Id("friendInputField")] readonly Widget friendInput = null!;
    TextField friendInputField = null!;

    /// <summary>The open conversation; null while the list is shown.</summary>
    FriendChatItem? openConversation;

    void BuildFriends()
    {
        friendChatContent.Destroy();
        friendContent.Bind = (row, index) =>
        {
            row.Find<Widget>("friendName").Text = RichText.Escape(friendChatItems[index].Name);
            row.Find("redDot").Visible = friendChatItems[index].IsUnread;
        };
        friendContent.OnTap(index => OpenConversation(friendChatItems[index]), "chatBtn");
        friendInputField = new(friendInput, ChatMessage.MaxLength) { Fits = ChatItem.Fits };
        friendInputField.Submitted += _ => SendAndClose(friendInputField, Reply);
    }

    /// <param name="item">null returns to the list of conversations</param>
    void OpenConversation(FriendChatItem? item)
    {
        openConversation?.Show(isOpen: false);
        openConversation = item;
        openConversation?.Show(isOpen: true);
        friendContent.Visible = item == null;
        friendContent.Refresh();
        ShowPage();
    }

    void Reply(string text)
    {
        if (openConversation == null) return;
        GameManager.Instance!.OnOwnMessage(openConversation.UserId, text);
        ShowFriendMessage(openConversation.UserId, "", text, isReply: true);
    }

    /// <summary>Adds a private message to its conversation, and shows it above the battle.</summary>
    /// <param name="isReply">whether the local player has written the message</param>
    public void ShowFriendMessage(string userId, string name, string content, bool isReply)
    {
        var item = friendChatItems.Find(chat => chat.UserId == userId);
        if (!IsOpen) redDot.Visible = true;
        if (!isReply && toggles.SelectedIndex != FriendsPage) toggleRedDot.Visible = true;
        if (item == null)
        {
            var page = friends.Add(App.Screens.BuildPart("messages", "talk"));
            page.Visible = false;
            item = new(userId, name, page, () => OpenConversation(null));
            friendChatItems.Add(item);
            friendContent.Count = friendChatItems.Count;
        }
        item.ShowChatMessage(Format(isReply ? "我：{0}" : "TA：{0}", content));
        friendContent.Refresh();
        ShowPage();
        bool isFriend = TapFriendsAPI.Instance.GetFriendInfo(userId) != null;
        string textKey = (isFriend, isReply) switch
        {
            (true, false) => "<color=#FFE46B>[好友]{0}：</color>{1}",
            (true, true) => "<color=#FFE46B>[好友]回复{0}：</color>{1}",
            (false, false) => "<color=#FFE46B>[私聊]{0}：</color>{1}",
            (false, true) => "<color=#FFE46B>[私聊]回复{0}：</color>{1}",
        };
        ShowLine(Format(textKey, item.Name, content));
    }

    static string Format(string textKey, params string[] values) =>
        string.Format(CultureInfo.InvariantCulture, MenuManager.Localization(textKey),
            [.. values.Select(RichText.Escape)]);
}
