/*
 * Holds one conversation's page and unread mark; SignalView creates it with the first message to
 * or from a user, then adds lines and shows or hides the page.
 */
using Velmora.Screen.Text;

namespace Velmora.Client.Match;

/// <summary>A private conversation with another player during a match, and the page that shows it.</summary>
sealed class FriendChatItem
{
    readonly ChatLines lines;

    public FriendChatItem(string userId, string name, Node page, Action close)
    {
        UserId = userId;
        Name = name;
        Page = page;
        page.Find<Widget>("talkName").Text = RichText.Escape(name);
        page.Find<Widget>("closeTalk").Clicked += close;
        lines = new(page.Find<ScrollList>("talkLines"), isNewestFirst: false);
    }

    public string UserId { get; }
    public string Name { get; }
    public Node Page { get; }
    public bool IsUnread { get; private set; }

    public void ShowChatMessage(string text)
    {
        lines.Add(text);
        IsUnread = true;
    }

    public void Show(bool isOpen)
    {
        Page.Visible = isOpen;
        // Hiding clears the mark too, so lines added while the page was open leave no red dot.
        IsUnread = false;
    }
}
