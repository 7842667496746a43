/*
 * Replaces the sample rows of the chat area with a scrolling list and fills it from Menu.RoomTalk
 * whenever the menu reports a change. Text from the input field goes to Menu.SendChat; the view
 * adds no line itself, so a sent message appears once RoomTalk contains it.
 */
using Velmora.Client.Match;

namespace Velmora.Client.Lobby;

/// <summary>The chat of a room, in the widgets "chatItemParent" and "chatInputField".</summary>
sealed class RoomChatView : Component
{
    const float LineMargin = 5;

    readonly ScrollList list = new() { Grow = Vector2.One, Anchor = Vector2.Zero, Pivot = Vector2.Zero };
    ChatLines lines = null!;
    TextField field = null!;

    IReadOnlyList<string> messages = [];

    static MenuManager Menu => MenuManager.Instance!;

    protected override void OnCreate()
    {
        var place = Node.Find("chatItemParent");
        // The first child is the template for new rows, so its size and style must be read before
        // the loop destroys it.
        var sample = (Widget)place.Children[0];
        var (size, style) = (sample.Size, sample.Style);
        foreach (var child in place.Children.ToArray()) child.Destroy();
        list.Size = list.DesignSize = place.Size;
        list.CreateRow = () => new Widget { Size = size, Style = style, Padding = new(0, LineMargin, 0, LineMargin) };
        lines = new(list, isNewestFirst: false);
        place.Add(list);

        field = new(Node.Find<Widget>("chatInputField"));
        field.Submitted += _ =>
        {
            field.SendText(Menu.SendChat);
            App.Stage.SetFocus(field);                          // the player may write another message
        };
        field.Node.Find<Widget>("send").Clicked += () => field.SendText(Menu.SendChat);
        Menu.Changed += Refresh;
        Refresh();
    }

    /// <summary>
    /// Otherwise the menu's event would keep calling Refresh on a destroyed view.
    /// </summary>
    protected override void OnDestroy() => Menu.Changed -= Refresh;

    void Refresh()
    {
        var newMessages = Menu.RoomTalk;
        // Changes that leave the chat as it was must not scroll a player who is reading older
        // lines back to the end.
        if (newMessages.SequenceEqual(messages)) return;
        messages = newMessages;
        lines.Show(messages);
        list.ScrollToEnd();
    }
}
