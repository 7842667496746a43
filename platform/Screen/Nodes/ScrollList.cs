using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A list that scrolls by dragging and by the wheel. It holds only the rows in sight; a row keeps its widgets while it is
/// visible, and <see cref="Refresh"/> fills those again. Set <see cref="Count"/> and <see cref="Bind"/>. A list whose entries
/// stand in one line (no step down) scrolls to the side.
/// </summary>
public sealed class ScrollList : Node
{
    sealed class Gliding(ScrollList rows) : Component
    {
        protected override void OnUpdate(float time) => rows.Glide(time);
    }

    const float DragStart = 14, Slowing = 4, Notch = 150, Rolling = 25;

    readonly List<int> shown = [];
    readonly List<(string? Widget, Action<int> Tap)> taps = [];
    readonly HashSet<(int Entry, string? Widget)> held = [];
    int counted;
    bool isStale;
    float offset, speed, last, moved, ahead;
    int finger = -1;

    // How cards stand in a window that is taller than their table.
    int? inLine;
    float larger = 1, top;

    public ScrollList() => Attach(new Gliding(this));

    public Func<Node> Make = static () => new Node();
    public Action<Node, int> Bind = static (_, _) => { };

    /// <summary>From one entry to the next: to the right, and down.</summary>
    public Vector2 Step;
    public int Across = 1, Count;

    /// <summary>How far the list has moved up, or to the left, in canvas units.</summary>
    public float Offset
    {
        get => offset;
        set => offset = Math.Clamp(value, 0, Longest);
    }

    bool IsSideways => Step.Y == 0 && Step.X > 0;
    bool AreCards => Across > 1 && Step.Y * 2 > Step.X;
    int InLine => IsSideways ? 1 : inLine ?? Across;
    float Pitch => IsSideways ? Step.X : Step.Y > 0 ? Step.Y * larger : Size.Y;

    // Between the last card and the edge there is no gap.
    float Length => IsSideways && Kids.Count > 0 ? (Count - 1) * Pitch + Kids[0].Size.X : (Count + InLine - 1) / InLine * Pitch;
    float Longest => Math.Max(0, Length - Along(Place.Size) / TotalScale);

    /// <summary>
    /// Fewer cards in a line, and larger ones, fill a tall window; what room is left lies around them. Only those do so that all
    /// stay in sight.
    /// </summary>
    void Spread(float height)
    {
        int most = Across;
        while (most > 1 && Across * Size.Y <= height * (most - 1) && HeightOf(most - 1) <= height) most--;
        (inLine, larger, top) = (most, (float)Across / most, Math.Max(0, Math.Min(height - Size.Y, height - HeightOf(most)) / 2));

        float HeightOf(int across) => (Count + across - 1) / across * Step.Y * Across / across;
    }

    float Along(Vector2 way) => IsSideways ? way.X : way.Y;

    /// <summary>Fills all rows in sight again.</summary>
    public void Refresh() => isStale = true;

    /// <summary>What a tap on a row does, or on one of its widgets; it is told which entry the row shows.</summary>
    public void OnTap(Action<int> tap, string? widget = null) => taps.Add((widget, tap));

    /// <summary>What was tapped of this entry takes no touch until it is let go, wherever the list has scrolled to. Everything else does.</summary>
    /// <param name="widget">as in <see cref="OnTap"/></param>
    public void Hold(int entry, string? widget, bool isHeld)
    {
        if (isHeld) held.Add((entry, widget));
        else held.Remove((entry, widget));
        if (shown.IndexOf(entry) is >= 0 and var i) Tapped(Kids[i], widget).Busy = isHeld;
    }

    /// <summary>Where entries have come or gone nobody knows any more which one was meant.</summary>
    void LetGo()
    {
        if (counted != Count) foreach (var (entry, widget) in held.ToArray()) Hold(entry, widget, isHeld: false);
        counted = Count;
    }

    static Widget Tapped(Node row, string? widget) => widget == null ? (Widget)row : row.Find<Widget>(widget);

    Node MakeRow()
    {
        var row = Make();
        foreach (var (widget, tap) in taps)
            Tapped(row, widget).Clicked += () =>
            {
                if (EntryOf(row) is >= 0 and var entry && entry < Count) Tap(tap, entry);
            };
        return row;
    }

    /// <summary>Where an entry goes, the next one takes its place: it isn't meant by a double click.</summary>
    void Tap(Action<int> tap, int entry)
    {
        int count = Count;
        tap(entry);
        if (Count != count) Scene?.App.Stage.Exchange();
    }

    /// <summary>Where in the window the row of an entry is that is in sight: something can open beside it.</summary>
    public Vector2 MiddleOf(int entry) => (shown.IndexOf(entry) is >= 0 and var i ? Kids[i] : this).Place.Middle;

    int EntryOf(Node row)
    {
        for (int i = 0; i < shown.Count; i++) if (Kids[i] == row) return shown[i];
        return -1;
    }

    /// <summary>A finger moves it, or it still runs on.</summary>
    public bool IsMoving => finger >= 0 || speed != 0 || ahead != 0;

    public bool IsAtEnd => offset >= Longest - 1;
    public void ToEnd() => offset = float.MaxValue;

    protected override void LayKids(Vector2 size)
    {
        if (AreCards) Spread(size.Y);
        else (inLine, larger, top) = (null, 1, 0);
        offset = Math.Clamp(offset, 0, Longest);
        Solid = Longest > 0;                                // what shows all it has leaves the touches to others
        LetGo();
        int first = (int)(offset / Pitch) * InLine, want = Math.Min(Count, ((int)(Along(size) / Pitch) + 2) * InLine);
        while (Kids.Count < want)
        {
            Add(MakeRow());
            shown.Add(-1);
        }
        for (int i = 0, n = Kids.Count; i < n; i++)
        {
            int row = first + (i - first % n + n) % n;
            var kid = Kids[i];
            if (!(kid.Visible = row < Count))
            {
                shown[i] = -1;
                continue;
            }
            if (shown[i] != row || isStale)
            {
                if (held.Count > 0) foreach (var (widget, _) in taps) Tapped(kid, widget).Busy = held.Contains((row, widget));
                shown[i] = row;
                try { Bind(kid, row); }
                catch (Exception fault) when (Faults.Bear($"row {row} of {Where}", fault)) { }
            }
            kid.At = IsSideways ? new(row * Pitch - offset, 0) : new(row % InLine * Step.X * larger, top + row / InLine * Pitch - offset);
            if (AreCards) kid.Zoom = larger;
            kid.Anchor = kid.Pivot = Vector2.Zero;
            LayKid(kid, size, size);
        }
        isStale = false;
    }

    // After the finger has lifted the list runs on for a moment.
    void Glide(float time)
    {
        if (ahead != 0)
        {
            float way = Math.Abs(ahead) < 1 ? ahead : ahead * (1 - MathF.Exp(-Rolling * time));
            Offset += way;
            ahead -= way;
        }
        if (finger >= 0)
        {
            speed = float.Lerp(speed, moved / Math.Max(time, .001f), .5f);
            moved = 0;
            return;
        }
        if (speed == 0) return;
        offset += speed * time;
        speed *= MathF.Exp(-Slowing * time);
        if (Math.Abs(speed) < 20) speed = 0;
    }

    /// <summary>By steps of the mouse wheel, or parts of them from a touchpad: each the same way, however high the rows are.</summary>
    public void Wheel(float steps) => ahead = Math.Clamp(offset + ahead - steps * Notch / TotalScale, 0, Longest) - offset;

    protected internal override bool Steals(in Touch touch) => Longest > 0 && Math.Abs(Along(touch.At - touch.Start)) > DragStart * TotalScale;

    protected internal override void OnTouch(in Touch touch)
    {
        float at = Along(touch.At) / TotalScale;
        if (touch.Phase == Phase.Down)
        {
            finger = touch.Id;
            last = at;
            speed = moved = ahead = 0;
        }
        else if (touch.Id != finger) return;
        else if (touch.Phase == Phase.Move)
        {
            moved += last - at;
            offset = Math.Clamp(offset + last - at, 0, Longest);
            last = at;
        }
        else finger = -1;
    }
}
