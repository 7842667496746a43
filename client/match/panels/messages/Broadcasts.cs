using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows messages to the player: a banner, lines above the battle, and emoticons.</summary>
public sealed partial class SignalView
{
    /// <summary>
    /// Canvas units between two lines, and canvas units by which all lines are lower for spectators.
    /// </summary>
    const float Gap = 4, SpectatorOffset = 90;

    readonly GameObjectPoolData messageItemPool = new();                    // creates and reuses the lines

    /// <summary>The lines above the battle, the newest first.</summary>
    readonly List<Node> lines = [];
    QuickMessageBroadcast quickMessageBroadcast = null!;                    // the banner
    ChatLines chatContent = null!;                                          // the history in the message panel
    Node scrollMsg = null!;                                                 // the area for the lines

    public void Init()
    {
        quickMessageBroadcast = Node.Find("quickMessageBroadcast").Attach(new QuickMessageBroadcast());
        scrollMsg = Node.Find("scrollMsg");
        scrollMsg.Find("messageContent").Destroy();
        scrollMsg.Visible = true;
        if (MatchSimulation.Mode == RunMode.Spectating) scrollMsg.Position.Y += SpectatorOffset;
        chatContent = new(historyList, isNewestFirst: true);
        messageItemPool.Init(() =>
        {
            var line = App.Screens.BuildPart("hud", "noteLine");
            line.Anchor = Vector2.Zero;
            line.Pivot = Vector2.Zero;
            line.Position = Vector2.Zero;
            line.Attach(new ContentFitter { FitsWidth = false, FitsHeight = true });
            line.Attach(new MessageItem());
            return line;
        }, scrollMsg, 2);
    }

    /// <summary>Shows a message in the banner.</summary>
    /// <param name="portrait">the sender's portrait; null if no player has sent the message</param>
    public void ShowQuickMessage(string? portrait, string text) => quickMessageBroadcast.Show(portrait, text);

    /// <summary>Shows a line of rich text above the battle for a while, and adds it to the history.</summary>
    public void ShowMessage(string text)
    {
        ShowLine(text);
        chatContent.Add(text);
        ShowPage();
    }

    void ShowLine(string text)
    {
        var line = messageItemPool.Get();
        line.GetComponent<MessageItem>()!.Show(text);
        lines.Remove(line);
        lines.Insert(0, line);
    }

    /// <summary>Places the lines from top to bottom, the newest first. Lines that don't fit disappear.</summary>
    void PlaceLines()
    {
        float y = 0;
        foreach (var line in lines)
        {
            if (!line.Visible) continue;
            line.Position.Y = y;
            y += line.Size.Y + Gap;
            if (y - Gap > scrollMsg.Size.Y && line != lines[0]) line.Visible = false;
        }
    }

    public void ShowEmoticon(EntityRef hero, int emoticon) => EmoticonCat.Show(hero, emoticon);
}
