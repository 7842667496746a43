using System.Diagnostics;
using Velmora.Screen.Nodes;
using Velmora.Screen.Puppets;
using Velmora.Screen.Text;

namespace Velmora.Screen.Drawing;

/// <summary>
/// What will be seen soon. A picture that is drawn for the first time costs a moment; what is named here is drawn a little
/// with every picture of the screen before, so that nothing stumbles in the middle of a fight.
/// </summary>
public sealed class Preparations
{
    const double Budget = .001;
    const int Most = 24;

    readonly Queue<Action<Painter>> waiting = new();

    /// <summary>There is a window. Without one nothing would ever be taken off the list.</summary>
    public bool IsDrawn { get; set; }

    /// <summary>All parts of a look that its clips may show, at the scale in which it will be drawn.</summary>
    public void Look(Puppet look, float scale)
    {
        for (int i = 0; i < look.Parts.Length; i++)
        {
            int part = i;
            Do(painter => painter.Parts.Prepare(look, part, scale * painter.K));
        }
    }

    /// <summary>Another look that a widget will have. Its panel is prepared before.</summary>
    public void Look(Widget widget, string look) => Do(painter => widget.Find(painter, Looks.Look.Of(look)));

    /// <summary>Whatever asks for pictures.</summary>
    public void Do(Action<Painter> draw)
    {
        if (IsDrawn) waiting.Enqueue(draw);
    }

    /// <summary>The letters of a text, as the numbers that fly up in a fight.</summary>
    public void Text(string letters, TextStyle style)
    {
        foreach (var rune in letters.EnumerateRunes()) Do(painter => painter.Prepare(rune.Value, style));
    }

    /// <summary>A panel that is in its scene but hidden, with all that it may show later.</summary>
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
        if (node is Widget number && number.Text.AsSpan().ContainsAnyInRange('0', '9')) Text("0123456789", number.Style);     // it will show others, too
        foreach (var kid in node.Kids) Add(kid);
    }

    /// <summary>Its scene has ended, and with it whatever nobody has come to yet.</summary>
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
