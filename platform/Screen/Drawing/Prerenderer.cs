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
    /// Whether there is a window. Without a window, nothing is queued, because only drawing empties the queue.
    /// </summary>
    public bool HasWindow { get; set; }

    /// <summary>Prepares all parts of a look at the scale in which it will be drawn.</summary>
    public void PrepareLook(Puppet puppet, float scale)
    {
        for (int i = 0; i < puppet.Parts.Length; i++)
        {
            int part = i;
            Enqueue(painter => painter.Parts.Prepare(puppet, part, scale * painter.PixelsPerUnit));
        }
    }

    /// <summary>Prepares a look that a widget will get later. Prepare the widget's panel first.</summary>
    public void PrepareLook(Widget widget, string look) =>
        Enqueue(painter => widget.UpdatePicture(painter, Looks.Look.Of(look)));

    /// <summary>Queues an action that draws pictures.</summary>
    public void Enqueue(Action<Painter> draw)
    {
        if (HasWindow) queue.Enqueue(draw);
    }

    /// <summary>Prepares the characters of a text, such as the digits of damage numbers.</summary>
    public void PrepareText(string text, TextStyle style)
    {
        foreach (var rune in text.EnumerateRunes()) Enqueue(painter => painter.PrepareCharacter(rune.Value, style));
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
            PrepareLook(figure.ClipPlayer.Puppet, figure.Bounds.Height / PuppetNode.DesignHeight);
        else Enqueue(painter => { if (!node.IsDestroyed) node.DrawWithoutChildren(painter); });
        // A number in the text will probably change, so prepare all digits.
        if (node is Widget number && number.Text.AsSpan().ContainsAnyInRange('0', '9'))
            PrepareText("0123456789", number.Style);
        foreach (var child in node.Children) PrepareNode(child);
    }

    /// <summary>Empties the queue. Called when the scene that needed the pictures has ended.</summary>
    internal void ClearQueue() => queue.Clear();

    internal void DrawPending(Painter painter)
    {
        var atlas = painter.Atlas;
        atlas.PlaceFinished(Budget);
        if (queue.Count == 0) return;
        atlas.IsPreparing = true;
        long start = Stopwatch.GetTimestamp();
        while (queue.Count > 0 && atlas.PreparedCount < MaxPictures
            && Stopwatch.GetElapsedTime(start).TotalSeconds < Budget)
            queue.Dequeue()(painter);
        atlas.IsPreparing = false;
    }
}
