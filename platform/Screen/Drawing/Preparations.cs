using System.Diagnostics;
using Velmora.Screen.Nodes;
using Velmora.Screen.Puppets;
using Velmora.Screen.Text;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Draws pictures before they are needed. Drawing one for the first time takes a moment, so the work is spread over earlier rendered
/// frames. That prevents delays in the middle of a fight.
/// </summary>
public sealed class Preparations
{
    const double Budget = .001;     // seconds per rendered frame
    const int Most = 24;            // pictures in progress at the same time

    readonly Queue<Action<Painter>> waiting = new();

    /// <summary>Whether there is a window. Without one, nothing is queued, because nobody would ever process the queue.</summary>
    public bool IsDrawn { get; set; }

    /// <summary>Prepares all parts of a look at the scale in which it will be drawn.</summary>
    public void Look(Puppet look, float scale)
    {
        for (int i = 0; i < look.Parts.Length; i++)
        {
            int part = i;
            Do(painter => painter.Parts.Prepare(look, part, scale * painter.K));
        }
    }

    /// <summary>Prepares another look that a widget will have. Prepare its panel first.</summary>
    public void Look(Widget widget, string look) => Do(painter => widget.Find(painter, Looks.Look.Of(look)));

    /// <summary>Queues an action that draws pictures.</summary>
    public void Do(Action<Painter> draw)
    {
        if (IsDrawn) waiting.Enqueue(draw);
    }

    /// <summary>Prepares the characters of a text, such as the digits of damage numbers.</summary>
    public void Text(string letters, TextStyle style)
    {
        foreach (var rune in letters.EnumerateRunes()) Do(painter => painter.Prepare(rune.Value, style));
    }

    /// <summary>Prepares a hidden panel of a scene, with everything that it may show later.</summary>
    public void Panel(Node panel)
    {
        var hidden = new List<Node>();
        Show(panel, hidden);
        panel.Scene!.App.Stage.Lay();
        foreach (var node in hidden) node.Visible = false;
        Add(panel);
    }

    static void Show(Node node, List<Node> hidden)
    {
        if (!node.Visible) hidden.Add(node);
        node.Visible = true;
        foreach (var kid in node.Kids) Show(kid, hidden);
    }

    void Add(Node node)
    {
        if (node is Figure figure) Look(figure.Player.Look, figure.Place.Height / Figure.Tall);
        else Do(painter => { if (!node.IsDestroyed) node.DrawAlone(painter); });
        // The number will change, so all digits are needed.
        if (node is Widget number && number.Text.AsSpan().ContainsAnyInRange('0', '9')) Text("0123456789", number.Style);
        foreach (var kid in node.Kids) Add(kid);
    }

    /// <summary>Empties the queue when its scene has ended.</summary>
    internal void Drop() => waiting.Clear();

    internal void Work(Painter painter)
    {
        var atlas = painter.Atlas;
        atlas.Land(Budget);
        if (waiting.Count == 0) return;
        atlas.IsAhead = true;
        for (long start = Stopwatch.GetTimestamp(); waiting.Count > 0 && atlas.Coming < Most && Stopwatch.GetElapsedTime(start).TotalSeconds < Budget;)
            waiting.Dequeue()(painter);
        atlas.IsAhead = false;
    }
}
