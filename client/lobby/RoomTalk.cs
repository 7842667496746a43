/*
 * Mirrors the lobby's messages into a scrolling list and sends what the player types. Each change
 * in the lobby runs Refresh, which stores the new messages in the field from which the rows take
 * their text by index.
 */
namespace Velmora.Client.Lobby;

/// <summary>The chat of a room, in the widgets "chatItemParent" and "chatInputField".</summary>
sealed class RoomTalk : Component
{
    const float LineHeight = 44;

    readonly ScrollList lines = new() { Step = new(0, LineHeight), Grow = Vector2.One, Anchor = Vector2.Zero, Pivot = Vector2.Zero };
    TextField field = null!;

    IReadOnlyList<string> messages = [];

    static MenuManager Lobby => MenuManager.Instance!;

    protected override void OnCreate()
    {
        var place = Node.Find("chatItemParent");
        var sample = (Widget)place.Kids[0];
        // Read before the loop destroys the sample, because rows made later take its size and
        // style.
        var (size, style) = (sample.Size, sample.Style);
        foreach (var kid in place.Kids.ToArray()) kid.Destroy();
        lines.Size = lines.Drawn = place.Size;
        lines.Make = () => new Widget { Size = size, Style = style };
        lines.Bind = (row, i) => ((Widget)row).Text = messages[i];
        place.Add(lines);

        field = new(Node.Find<Widget>("chatInputField"));
        field.Sent += _ =>
        {
            field.Say(Lobby.Say);
            App.Stage.SetFocus(field);                          // for the next message
        };
        field.Node.Find<Widget>("send").Clicked += () => field.Say(Lobby.Say);
        Lobby.Changed += Refresh;
        Refresh();
    }

    protected override void OnDestroy() => Lobby.Changed -= Refresh;

    void Refresh()
    {
        var now = Lobby.RoomTalk;
        // The menu's other changes arrive here too; without this test, each would scroll a player
        // who reads older messages back to the end.
        if (now.SequenceEqual(messages)) return;
        (messages, lines.Count) = (now, now.Count);
        lines.Refresh();
        lines.ToEnd();
    }
}
