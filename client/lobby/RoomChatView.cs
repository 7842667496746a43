namespace Velmora.Client.Lobby;

/// <summary>The chat of a room, in the widgets "chatItemParent" and "chatInputField".</summary>
sealed class RoomChatView : Component
{
    const float LineHeight = 44;

    readonly ScrollList lines =
        new() { Step = new(0, LineHeight), Grow = Vector2.One, Anchor = Vector2.Zero, Pivot = Vector2.Zero };
    TextField field = null!;

    IReadOnlyList<string> messages = [];

    static MenuManager Lobby => MenuManager.Instance!;

    protected override void OnCreate()
    {
        var place = Node.Find("chatItemParent");
        var sample = (Widget)place.Children[0];
        var (size, style) = (sample.Size, sample.Style);
        foreach (var child in place.Children.ToArray()) child.Destroy();
        lines.Size = lines.DesignSize = place.Size;
        lines.CreateRow = () => new Widget { Size = size, Style = style };
        lines.Bind = (row, i) => ((Widget)row).Text = messages[i];
        place.Add(lines);

        field = new(Node.Find<Widget>("chatInputField"));
        field.Submitted += _ =>
        {
            field.SendText(Lobby.SendChat);
            App.Stage.SetFocus(field);                          // the player may write another message
        };
        field.Node.Find<Widget>("send").Clicked += () => field.SendText(Lobby.SendChat);
        Lobby.Changed += Refresh;
        Refresh();
    }

    protected override void OnDestroy() => Lobby.Changed -= Refresh;

    void Refresh()
    {
        var newMessages = Lobby.RoomTalk;
        if (newMessages.SequenceEqual(messages)) return;
        (messages, lines.Count) = (newMessages, newMessages.Count);
        lines.Refresh();
        lines.ScrollToEnd();
    }
}
