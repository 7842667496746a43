using System.Diagnostics;
using Velmora.Screen.Nodes;
using Velmora.Screen.Puppets;
using Velmora.Screen.Text;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Draws pictures before they are needed. Drawing a picture for the first time takes a moment, so the
/// work is spread over earlier rendered frames. That prevents delays in the middle of a fight.
/// </summary>
public sealed class Prerenderer
{
    const double Budget = .001;     // seconds per rendered frame
    const int MaxPictures = 24;     // pictures in progress at the same time

    readonly Queue<Action<Painter>> queue = new();

    /// <summary>
    /// The pictures of hidden panels. They come last: units and effects appear by themselves, panels only when the
    /// player opens them.
    /// </summary>
    readonly Queue<Action<Painter>> panelQueue = new();

    /// <summary>
    /// Whether there is a window. Without a window, nothing is queued, because only drawing empties the queue.
    /// </summary>
    public bool HasWindow { get; set; }

    /// <summary>Prepares all parts of a look at the scale in which it will be drawn.</summary>
    public void PrepareLook(Puppet puppet, float scale) => PrepareLook(puppet, scale, queue);

    void PrepareLook(Puppet puppet, float scale, Queue<Action<Painter>> target)
    {
        for (int i = 0; i < puppet.Parts.Length; i++)
        {
            int part = i;
            Enqueue(painter => painter.Parts.Prepare(puppet, part, scale * painter.PixelsPerUnit), target);
        }
    }

    /// <summary>Prepares a look that a widget will get later. Prepare the widget's panel first.</summary>
    public void PrepareLook(Widget widget, string look) =>
        Enqueue(painter => widget.UpdatePicture(painter, Looks.Look.Of(look)));

    /// <summary>Queues an action that draws pictures.</summary>
    public void Enqueue(Action<Painter> draw) => Enqueue(draw, queue);

    void Enqueue(Action<Painter> draw, Queue<Action<Painter>> target)
    {
        if (HasWindow) target.Enqueue(draw);
    }

    /// <summary>Prepares the characters of a text, such as the digits of damage numbers.</summary>
    public void PrepareText(string text, TextStyle style) => PrepareText(text, style, queue);

    void PrepareText(string text, TextStyle style, Queue<Action<Painter>> target)
    {
        foreach (var rune in text.EnumerateRunes())
            Enqueue(painter => painter.PrepareCharacter(rune.Value, style), target);
    }

    /// <summary>Prepares a hidden panel of a scene, with everything that it may show later.</summary>
    public void PreparePanel(Node panel)
    {
        var hidden = new List<Node>();
        ShowHiddenNodes(panel, hidden);
        panel.Scene!.App.Stage.UpdateLayout();
        foreach (var node in hidden) node.Visible = false;
        PrepareNode(panel);
    }

    static void ShowHiddenNodes(Node node, List<Node> hidden)
    {
        if (!node.Visible) hidden.Add(node);
        node.Visible = true;
        foreach (var child in node.Children) ShowHiddenNodes(child, hidden);
    }

    void PrepareNode(Node node)
    {
        if (node is PuppetNode figure)
            PrepareLook(figure.ClipPlayer.Puppet, figure.Bounds.Height / PuppetNode.DesignHeight, panelQueue);
        else Enqueue(painter => { if (!node.IsDestroyed) node.DrawWithoutChildren(painter); }, panelQueue);
        // A number in the text will probably change, so prepare all digits.
        if (node is Widget number && number.Text.AsSpan().ContainsAnyInRange('0', '9'))
            PrepareText("0123456789", number.Style, panelQueue);
        foreach (var child in node.Children) PrepareNode(child);
    }

    /// <summary>Empties the queues. Called when the scene that needed the pictures has ended.</summary>
    internal void ClearQueue()
    {
        queue.Clear();
        panelQueue.Clear();
    }

    internal void DrawPending(Painter painter)
    {
        var atlas = painter.Atlas;
        atlas.PlaceFinished(Budget);
        if (queue.Count + panelQueue.Count == 0) return;
        atlas.IsPreparing = true;
        long start = Stopwatch.GetTimestamp();
        while (atlas.PreparedCount < MaxPictures && Stopwatch.GetElapsedTime(start).TotalSeconds < Budget
            && (queue.TryDequeue(out var draw) || panelQueue.TryDequeue(out draw)))
            draw(painter);
        atlas.IsPreparing = false;
    }
}
