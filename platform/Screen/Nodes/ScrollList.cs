using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A list that scrolls by dragging and with the mouse wheel. It only has nodes for the visible rows. Set
/// <see cref="Count"/> and <see cref="Bind"/>, which fills a row. <see cref="Refresh"/> fills the
/// visible rows again. If <see cref="Step"/> only leads to the right, the list scrolls sideways.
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

    // How cards are arranged in a window that is taller than the design.
    int? inLine;
    float larger = 1, top;

    public ScrollList() => Attach(new Gliding(this));

    public Func<Node> CreateRow = static () => new Node();
    public Action<Node, int> Bind = static (_, _) => { };

    /// <summary>The distance from one entry to the next, to the right and down.</summary>
    public Vector2 Step;
    public int Columns = 1, Count;

    /// <summary>How far the list has scrolled up, or to the left, in canvas units.</summary>
    public float Offset
    {
        get => offset;
        set => offset = Math.Clamp(value, 0, MaxOffset);
    }

    bool IsSideways => Step.Y == 0 && Step.X > 0;
    bool AreCards => Columns > 1 && Step.Y * 2 > Step.X;
    int InLine => IsSideways ? 1 : inLine ?? Columns;
    float Pitch
    {
        get
        {
            if (IsSideways) return Step.X;
            return Step.Y > 0 ? Step.Y * larger : Size.Y;
        }
    }

    // There is no gap after the last entry.
    float Length => IsSideways && Children.Count > 0
        ? (Count - 1) * Pitch + Children[0].Size.X
        : (Count + InLine - 1) / InLine * Pitch;
    float MaxOffset => Math.Max(0, Length - Along(Bounds.Size) / TotalScale);

    /// <summary>
    /// Arranges cards in a tall window: fewer in a line, larger, and with the
    /// remaining room around them. This is only done if all cards stay visible.
    /// </summary>
    void Spread(float height)
    {
        int max = Columns;
        while (max > 1 && Columns * Size.Y <= height * (max - 1) && HeightOf(max - 1) <= height) max--;
        inLine = max;
        larger = (float)Columns / max;
        top = Math.Max(0, Math.Min(height - Size.Y, height - HeightOf(max)) / 2);

        float HeightOf(int across) => (Count + across - 1) / across * Step.Y * Columns / across;
    }

    float Along(Vector2 vector) => IsSideways ? vector.X : vector.Y;

    /// <summary>Fills all visible rows again.</summary>
    public void Refresh() => isStale = true;

    /// <summary>Handles taps on a row, or on one of its widgets. The action gets the index of the entry.</summary>
    public void OnTap(Action<int> tap, string? widget = null) => taps.Add((widget, tap));

    /// <summary>
    /// Disables an entry, or one of its widgets, while its tap is being handled,
    /// wherever the list has scrolled to. Other entries stay enabled.
    /// </summary>
    /// <param name="widget">as in <see cref="OnTap"/></param>
    public void SetBusy(int entry, string? widget, bool isHeld)
    {
        if (isHeld) held.Add((entry, widget));
        else held.Remove((entry, widget));
        if (shown.IndexOf(entry) is >= 0 and var i) Tapped(Children[i], widget).Busy = isHeld;
    }

    /// <summary>
    /// If entries have been added or removed, enables all entries, because an index may belong to a different entry
    /// now.
    /// </summary>
    void LetGo()
    {
        if (counted != Count)
            foreach (var (entry, widget) in held.ToArray()) SetBusy(entry, widget, isHeld: false);
        counted = Count;
    }

    static Widget Tapped(Node row, string? widget) => widget == null ? (Widget)row : row.Find<Widget>(widget);

    Node MakeRow()
    {
        var row = CreateRow();
        foreach (var (widget, tap) in taps)
            Tapped(row, widget).Clicked += () =>
            {
                if (EntryOf(row) is >= 0 and var entry && entry < Count) Tap(tap, entry);
            };
        return row;
    }

    /// <summary>
    /// If a tap removes its entry, the next entry moves to this position. The second half of a double click must not
    /// hit that entry.
    /// </summary>
    void Tap(Action<int> tap, int entry)
    {
        int count = Count;
        tap(entry);
        if (Count != count) Scene?.App.Stage.IgnoreDoubleClick();
    }

    /// <summary>Returns the middle of a visible entry in the window, so that something can open beside it.</summary>
    public Vector2 GetEntryCentre(int entry) =>
        (shown.IndexOf(entry) is >= 0 and var i ? Children[i] : this).Bounds.Middle;

    int EntryOf(Node row)
    {
        for (int i = 0; i < shown.Count; i++) if (Children[i] == row) return shown[i];
        return -1;
    }

    /// <summary>Whether a finger is on the list, or the list is scrolling.</summary>
    public bool IsMoving => finger >= 0 || speed != 0 || ahead != 0;

    public bool IsAtEnd => offset >= MaxOffset - 1;
    public void ScrollToEnd() => offset = float.MaxValue;

    protected override void LayOutChildren(Vector2 size)
    {
        if (AreCards) Spread(size.Y);
        else
        {
            inLine = null;
            larger = 1;
            top = 0;
        }
        offset = Math.Clamp(offset, 0, MaxOffset);
        TakesTouches = MaxOffset > 0;             // if the list can't scroll, nodes behind it get the touches
        LetGo();
        int first = (int)(offset / Pitch) * InLine;
        int want = Math.Min(Count, ((int)(Along(size) / Pitch) + 2) * InLine);
        while (Children.Count < want)
        {
            Add(MakeRow());
            shown.Add(-1);
        }
        for (int i = 0, n = Children.Count; i < n; i++)
        {
            int row = first + (i - first % n + n) % n;
            var child = Children[i];
            bool hasEntry = row < Count;
            child.Visible = hasEntry;
            if (!hasEntry)
            {
                shown[i] = -1;
                continue;
            }
            if (shown[i] != row || isStale)
            {
                if (held.Count > 0)
                    foreach (var (widget, _) in taps)
                        Tapped(child, widget).Busy = held.Contains((row, widget));
                shown[i] = row;
                try { Bind(child, row); }
                catch (Exception exception) when (ErrorReporter.TryReport($"row {row} of {Description}", exception)) { }
            }
            child.Position = IsSideways
                ? new(row * Pitch - offset, 0)
                : new(row % InLine * Step.X * larger,
                    top + row / InLine * Pitch - offset);
            if (AreCards) child.Zoom = larger;
            child.Anchor = child.Pivot = Vector2.Zero;
            LayOutChild(child, size, size);
        }
        isStale = false;
    }

    // The list scrolls on for a moment after the finger has lifted.
    void Glide(float time)
    {
        if (ahead != 0)
        {
            float distance = Math.Abs(ahead) < 1
                ? ahead
                : ahead * (1 - MathF.Exp(-Rolling * time));
            Offset += distance;
            ahead -= distance;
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

    /// <summary>
    /// Scrolls by steps of the mouse wheel, or by fractions of a step from a
    /// touchpad. The length of a step doesn't depend on the height of the rows.
    /// </summary>
    public void ScrollByWheel(float steps) =>
        ahead = Math.Clamp(offset + ahead - steps * Notch / TotalScale, 0, MaxOffset) - offset;

    protected internal override bool TakesOver(in Touch touch) =>
        MaxOffset > 0 && Math.Abs(Along(touch.Position - touch.Start)) > DragStart * TotalScale;

    protected internal override void OnTouch(in Touch touch)
    {
        float at = Along(touch.Position) / TotalScale;
        if (touch.Phase == TouchPhase.Down)
        {
            finger = touch.Id;
            last = at;
            speed = moved = ahead = 0;
        }
        else if (touch.Id != finger) return;
        else if (touch.Phase == TouchPhase.Move)
        {
            moved += last - at;
            offset = Math.Clamp(offset + last - at, 0, MaxOffset);
            last = at;
        }
        else finger = -1;
    }
}
