using Velmora.Screen.Drawing;

namespace Velmora.Client.Core;

public enum MessageLevel { None, Bad, Good, Local }

public readonly record struct MessageData(string Header, string Message, float Time, MessageLevel Level);

/// <summary>Short messages at the top of the screen, the newest lowest; each stays for three seconds.</summary>
public sealed class MessagesUI : Component
{
    const int First = 10, Step = 40;

    /// <summary>No row is wider than what it says: beside a short one the purse is seen.</summary>
    const float Narrowest = 240;

    readonly List<MessageData> _messages = [];
    readonly List<Node> _messageBoxes = [];
    Vector2? home;

    /// <summary>How many messages have a row.</summary>
    public int LastMessageCount { get; private set; }
    public IReadOnlyList<Node> Toasts => _messageBoxes;

    /// <summary>Makes the row of a level; a level without one takes that of None.</summary>
    public required Func<Widget> MessageTemplate { get; init; }
    public Func<Widget>? BadMessageTemplate { get; init; }
    public Func<Widget>? GoodMessageTemplate { get; init; }
    public Func<Widget>? LocalMessageTemplate { get; init; }
    public float MessageTimeout { get; init; } = 3;

    /// <summary>Rows glide to their places.</summary>
    public bool LerpMessages { get; init; }
    public float LerpSpeed { get; init; } = 2;

    /// <summary>Puts the messages over everything else in a scene, once. The column is drawn at twice its size, the rows in it at theirs.</summary>
    /// <param name="top">windows begin below the first message: it covers neither their titles nor what one has just tapped</param>
    public static MessagesUI AddTo(Scene scene, float top = 26)
    {
        if (scene.Root.ComponentBelow<MessagesUI>() is { } known) return known;
        Func<Widget> Row(string? colour) => () =>
        {
            var row = (Widget)scene.App.Screens.Part("dialogs", "toast");
            (row.Zoom, row.Anchor, row.Pivot) = (.5f, new(.5f, 0), new(.5f));
            row.Pad = new(24, 19, 24, 19);
            row.Attach(new ContentFitter { Wide = false, High = true });
            if (colour != null) row.Style = row.Style with { Colour = Colours.Parse(colour) };
            return row;
        };
        var column = scene.Root.Add(new Node { Ids = ["messages"], Anchor = new(.5f, 0), Pivot = new(.5f, 0), At = new(0, top), Zoom = 2 });
        return column.Attach(new MessagesUI
            { MessageTemplate = Row(null), BadMessageTemplate = Row("#B01E3A"), GoodMessageTemplate = Row("#1E7A3C"), LerpMessages = true, LerpSpeed = 14 });
    }

    /// <summary>What has nothing to do with the screen that is shown: he reads it there.</summary>
    public static void Tell(App app, string term)
    {
        if (term != "" && app.Scenes.All is [.., var scene]) AddTo(scene).AddMessage(term, "", MessageLevel.None);
    }

    /// <summary>Another place for as long as the top belongs to something else, from the middle of the lower edge; null: back to the top.</summary>
    public void Move((Vector2 At, float Zoom)? place)
    {
        home ??= Node.At;
        Node.Anchor = new(.5f, place == null ? 0 : 1);
        (Node.At, Node.Zoom) = (place?.At ?? home.Value, 2 * (place?.Zoom ?? 1));
    }

    public void AddMessage(Sentence header, string message, MessageLevel level) =>
        AddMessageRaw($"{header}", MenuManager.Localization(message), level);

    /// <summary>Whoever comes after the screen has closed says nothing.</summary>
    public void AddMessageRaw(string header, string message, MessageLevel level)
    {
        if (Node.Scene == null) return;
        _messages.Add(new(header, message, (float)App.Time, level));
        Node.Visible = true;                                    // the end of a match hides all that was there
    }

    protected override void OnUpdate(float time)
    {
        for (int i = LastMessageCount; i < _messages.Count; i++) Show(_messages[i]);
        int _toRemove = 0;
        while (_toRemove < _messages.Count && (float)App.Time - _messages[_toRemove].Time >= MessageTimeout) _toRemove++;
        for (int i = 0; i < _toRemove; i++) _messageBoxes[i].Destroy();
        _messages.RemoveRange(0, _toRemove);
        _messageBoxes.RemoveRange(0, _toRemove);
        float part = LerpMessages ? Math.Clamp(time * LerpSpeed, 0, 1) : 1;
        float at = First;
        foreach (var row in _messageBoxes)
        {
            float more = (row.Size.Y - row.Drawn.Y) * row.Zoom;             // it has grown with its text
            row.At = Vector2.Lerp(row.At, new(0, at + more / 2), part);
            at += Step + more;
        }
        LastMessageCount = _messages.Count;
    }

    void Show(in MessageData data)
    {
        var template = data.Level switch { MessageLevel.Bad => BadMessageTemplate, MessageLevel.Good =>
            GoodMessageTemplate, MessageLevel.Local => LocalMessageTemplate, _ => null } ?? MessageTemplate;
        var row = template();
        row.Text = data.Message == "" ? data.Header : data.Header + "\n" + data.Message;
        (row.Visible, row.At, row.Drawn) = (true, new(0, 260), row.Size);
        row.Size.X = Math.Min(row.Size.X, Math.Max(Narrowest, MathF.Ceiling(row.SizeFor(row.Size).X) + 1));
        row.Component<ContentFitter>()?.Fit();
        _messageBoxes.Add(Node.Add(row));
        Node.ToFront();
    }
}
