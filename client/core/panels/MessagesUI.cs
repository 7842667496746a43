using Velmora.Screen.Drawing;

namespace Velmora.Client.Core;

/// <summary>The kind of a message, which determines how it looks.</summary>
public enum MessageLevel { None, Bad, Good, Local }

/// <param name="Time">when the message was added, in seconds since the client has started</param>
public readonly record struct MessageData(string Header, string Message, float Time, MessageLevel Level);

/// <summary>Short messages at the top of the screen, the newest at the bottom. Each stays for three seconds.</summary>
public sealed class MessagesUI : Component
{
    const int FirstTop = 10;
    const int RowDistance = 40;                 // in units of the column, which is drawn at double size

    /// <summary>
    /// Minimum width of a row. Rows are only as wide as their text, so that the player's balances stay visible next to
    /// them.
    /// </summary>
    const float MinRowWidth = 240;

    readonly List<MessageData> _messages = [];
    readonly List<Node> _messageBoxes = [];
    Vector2? defaultPosition;

    /// <summary>Number of messages that have a row.</summary>
    public int LastMessageCount { get; private set; }
    public IReadOnlyList<Node> Toasts => _messageBoxes;

    /// <summary>Creates the row of a message. Levels without their own template use this one.</summary>
    public required Func<Widget> MessageTemplate { get; init; }
    public Func<Widget>? BadMessageTemplate { get; init; }
    public Func<Widget>? GoodMessageTemplate { get; init; }
    public Func<Widget>? LocalMessageTemplate { get; init; }
    public float MessageTimeout { get; init; } = 3;

    /// <summary>Whether rows glide to their positions.</summary>
    public bool LerpMessages { get; init; }

    /// <summary>How fast rows glide to their positions; higher values are faster.</summary>
    public float LerpSpeed { get; init; } = 2;

    /// <summary>
    /// Returns the messages of a scene, which appear in front of everything else. The first call creates them. The
    /// column is drawn at double size, its rows at normal size.
    /// </summary>
    /// <param name="top">
    /// distance from the top, chosen so that the first message covers neither the title of a window nor the button that
    /// was tapped
    /// </param>
    public static MessagesUI AddTo(Scene scene, float top = 26)
    {
        if (scene.Root.GetComponentInChildren<MessagesUI>() is { } messages) return messages;
        Func<Widget> CreateRowFactory(string? colour) => () =>
        {
            var row = (Widget)scene.App.Screens.BuildPart("dialogs", "toast");
            row.Zoom = .5f;
            row.Anchor = new(.5f, 0);
            row.Pivot = new(.5f);
            row.Padding = new(24, 19, 24, 19);
            row.Attach(new ContentFitter { FitsWidth = false, FitsHeight = true });
            if (colour != null) row.Style = row.Style with { Colour = Colours.Parse(colour) };
            return row;
        };
        var column = scene.Root.Add(new Node
        {
            Ids = ["messages"],
            Anchor = new(.5f, 0),
            Pivot = new(.5f, 0),
            Position = new(0, top),
            Zoom = 2
        });
        return column.Attach(new MessagesUI
        {
            MessageTemplate = CreateRowFactory(null),
            BadMessageTemplate = CreateRowFactory("#B01E3A"),
            GoodMessageTemplate = CreateRowFactory("#1E7A3C"),
            LerpMessages = true,
            LerpSpeed = 14
        });
    }

    /// <summary>Shows a message on the scene in front.</summary>
    public static void ShowToast(App app, string term)
    {
        if (term != "" && app.Scenes.All is [.., var scene]) AddTo(scene).AddMessage(term, "", MessageLevel.None);
    }

    /// <summary>
    /// Moves the messages to a position relative to the middle of the screen's lower edge, for screens that need the
    /// upper edge. Null moves them back.
    /// </summary>
    public void Move((Vector2 At, float Zoom)? place)
    {
        defaultPosition ??= Node.Position;
        Node.Anchor = new(.5f, place == null ? 0 : 1);
        Node.Position = place?.At ?? defaultPosition.Value;
        Node.Zoom = 2 * (place?.Zoom ?? 1);
    }

    public void AddMessage(LocalizedText header, string message, MessageLevel level) =>
        AddMessageRaw($"{header}", MenuManager.Localization(message), level);

    /// <summary>Adds a message without translating it. Does nothing if the scene has closed.</summary>
    public void AddMessageRaw(string header, string message, MessageLevel level)
    {
        if (Node.Scene == null) return;
        _messages.Add(new(header, message, (float)App.Time, level));
        Node.Visible = true;                                    // the end of a match hides all widgets
    }

    protected override void OnUpdate(float time)
    {
        for (int i = LastMessageCount; i < _messages.Count; i++) Show(_messages[i]);
        int expiredCount = 0;
        while (expiredCount < _messages.Count && (float)App.Time - _messages[expiredCount].Time >= MessageTimeout)
            expiredCount++;
        for (int i = 0; i < expiredCount; i++) _messageBoxes[i].Destroy();
        _messages.RemoveRange(0, expiredCount);
        _messageBoxes.RemoveRange(0, expiredCount);
        float lerpAmount = LerpMessages ? Math.Clamp(time * LerpSpeed, 0, 1) : 1;
        float top = FirstTop;
        foreach (var row in _messageBoxes)
        {
            // The text has made the row higher.
            float extraHeight = (row.Size.Y - row.DesignSize.Y) * row.Zoom;
            row.Position = Vector2.Lerp(row.Position, new(0, top + extraHeight / 2), lerpAmount);
            top += RowDistance + extraHeight;
        }
        LastMessageCount = _messages.Count;
    }

    void Show(in MessageData data)
    {
        var template = data.Level switch
        {
            MessageLevel.Bad => BadMessageTemplate,
            MessageLevel.Good => GoodMessageTemplate,
            MessageLevel.Local => LocalMessageTemplate,
            _ => null
        } ?? MessageTemplate;
        var row = template();
        row.Text = data.Message == "" ? data.Header : data.Header + "\n" + data.Message;
        row.DesignSize = row.Size;
        row.Position = new(0, 260);             // glides up from here
        row.Visible = true;
        float textWidth = MathF.Ceiling(row.GetSizeForText(row.Size).X) + 1;
        row.Size.X = Math.Min(row.Size.X, Math.Max(MinRowWidth, textWidth));
        row.GetComponent<ContentFitter>()?.Fit();
        _messageBoxes.Add(Node.Add(row));
        Node.MoveToFront();
    }
}
