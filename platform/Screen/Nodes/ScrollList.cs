using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A list that scrolls by dragging and with the mouse wheel. It only has nodes for the visible rows. Set
/// <see cref="Count"/>, and set <see cref="Bind"/> to a function that fills a row with an entry. Call
/// <see cref="Refresh"/> when entries have changed. If <see cref="Step"/> is horizontal, the list scrolls sideways.
/// </summary>
public sealed class ScrollList : Node
{
    sealed class ScrollUpdater(ScrollList rows) : Component
    {
        protected override void OnUpdate(float time) => rows.ContinueScrolling(time);
    }

    const float DragStart = 14;         // canvas units
    const float Friction = 4;           // share of the speed lost per second
    const float WheelStep = 150;        // canvas units
    const float WheelSpeed = 25;        // share of the remaining distance per second

    readonly List<int> rowEntries = [];     // for each row node: the index of its entry, -1 = none
    readonly List<(string? Widget, Action<int> Tap)> taps = [];
    readonly HashSet<(int Entry, string? Widget)> busyEntries = [];
    int lastCount;
    bool isStale;
    float offset, speed, lastPosition, draggedDistance, wheelDistance;
    int finger = -1;

    // How cards are arranged in a window that is taller than the design.
    int? cardsPerLine;
    float cardScale = 1, topMargin;

    public ScrollList() => Attach(new ScrollUpdater(this));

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
    int EntriesPerLine => IsSideways ? 1 : cardsPerLine ?? Columns;
    float LineDistance
    {
        get
        {
            if (IsSideways) return Step.X;
            return Step.Y > 0 ? Step.Y * cardScale : Size.Y;
        }
    }

    // In a list that scrolls sideways, there is no gap after the last entry.
    float Length => IsSideways && Children.Count > 0
        ? (Count - 1) * LineDistance + Children[0].Size.X
        : (Count + EntriesPerLine - 1) / EntriesPerLine * LineDistance;
    float MaxOffset => Math.Max(0, Length - GetScrollAxis(Bounds.Size) / TotalScale);

    /// <summary>
    /// Arranges cards in a tall window: larger cards, fewer in a line, centred in the remaining room. If some cards
    /// would then be invisible, they keep their size.
    /// </summary>
    void ArrangeCards(float height)
    {
        int cardsInLine = Columns;
        while (cardsInLine > 1 && Columns * Size.Y <= height * (cardsInLine - 1) && HeightOf(cardsInLine - 1) <= height)
            cardsInLine--;
        cardsPerLine = cardsInLine;
        cardScale = (float)Columns / cardsInLine;
        topMargin = Math.Max(0, Math.Min(height - Size.Y, height - HeightOf(cardsInLine)) / 2);

        float HeightOf(int columns) => (Count + columns - 1) / columns * Step.Y * Columns / columns;
    }

    float GetScrollAxis(Vector2 vector) => IsSideways ? vector.X : vector.Y;

    /// <summary>Fills all visible rows again.</summary>
    public void Refresh() => isStale = true;

    /// <summary>Handles taps on a row, or on a widget in the row. The action gets the index of the entry.</summary>
    /// <param name="widget">the widget's ID; null means the whole row</param>
    public void OnTap(Action<int> tap, string? widget = null) => taps.Add((widget, tap));

    /// <summary>
    /// Disables an entry, or a widget in its row, while a tap on it is being handled. The entry stays disabled when the
    /// list scrolls. Other entries stay enabled.
    /// </summary>
    /// <param name="widget">the widget's ID; null means the whole row</param>
    public void SetBusy(int entry, string? widget, bool isBusy)
    {
        if (isBusy) busyEntries.Add((entry, widget));
        else busyEntries.Remove((entry, widget));
        int row = rowEntries.IndexOf(entry);
        if (row >= 0) GetTapTarget(Children[row], widget).Busy = isBusy;
    }

    /// <summary>
    /// If entries have been added or removed, enables all entries, because the indexes of disabled entries may have
    /// changed.
    /// </summary>
    void ReleaseEntries()
    {
        if (lastCount != Count)
            foreach (var (entry, widget) in busyEntries.ToArray()) SetBusy(entry, widget, isBusy: false);
        lastCount = Count;
    }

    static Widget GetTapTarget(Node row, string? widget) => widget == null ? (Widget)row : row.Find<Widget>(widget);

    Node BuildRow()
    {
        var row = CreateRow();
        foreach (var (widget, tap) in taps)
            GetTapTarget(row, widget).Clicked += () =>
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
        (rowEntries.IndexOf(entry) is >= 0 and var i ? Children[i] : this).Bounds.Middle;

    int EntryOf(Node row)
    {
        for (int i = 0; i < rowEntries.Count; i++) if (Children[i] == row) return rowEntries[i];
        return -1;
    }

    /// <summary>Whether a finger is on the list, or the list is scrolling.</summary>
    public bool IsMoving => finger >= 0 || speed != 0 || wheelDistance != 0;

    public bool IsAtEnd => offset >= MaxOffset - 1;
    public void ScrollToEnd() => offset = float.MaxValue;       // the next layout limits it: it knows all entries

    protected override void LayOutChildren(Vector2 size)
    {
        if (AreCards) ArrangeCards(size.Y);
        else
        {
            cardsPerLine = null;
            cardScale = 1;
            topMargin = 0;
        }
        offset = Math.Clamp(offset, 0, MaxOffset);
        TakesTouches = MaxOffset > 0;             // if the list can't scroll, nodes behind it get the touches
        ReleaseEntries();
        int firstEntry = (int)(offset / LineDistance) * EntriesPerLine;
        int rowCount = Math.Min(Count, ((int)(GetScrollAxis(size) / LineDistance) + 2) * EntriesPerLine);
        while (Children.Count < rowCount)
        {
            Add(BuildRow());
            rowEntries.Add(-1);
        }
        for (int i = 0, n = Children.Count; i < n; i++)
        {
            // The rows are used in a circle, so that an entry keeps its row while the list scrolls.
            int entry = firstEntry + (i - firstEntry % n + n) % n;
            var child = Children[i];
            bool hasEntry = entry < Count;
            child.Visible = hasEntry;
            if (!hasEntry)
            {
                rowEntries[i] = -1;
                continue;
            }
            if (rowEntries[i] != entry || isStale)
            {
                if (busyEntries.Count > 0)
                    foreach (var (widget, _) in taps)
                        GetTapTarget(child, widget).Busy = busyEntries.Contains((entry, widget));
                rowEntries[i] = entry;
                try { Bind(child, entry); }
                catch (Exception exception) when (ErrorReporter.TryReport($"row {entry} of {Description}",
                    exception)) { }
            }
            child.Position = IsSideways
                ? new(entry * LineDistance - offset, 0)
                : new(entry % EntriesPerLine * Step.X * cardScale,
                    topMargin + entry / EntriesPerLine * LineDistance - offset);
            if (AreCards) child.Zoom = cardScale;
            child.Anchor = child.Pivot = Vector2.Zero;
            LayOutChild(child, size, size);
        }
        isStale = false;
    }

    // The list scrolls on for a moment after the finger has lifted.
    void ContinueScrolling(float time)
    {
        if (wheelDistance != 0)
        {
            float distance = Math.Abs(wheelDistance) < 1
                ? wheelDistance
                : wheelDistance * (1 - MathF.Exp(-WheelSpeed * time));
            Offset += distance;
            wheelDistance -= distance;
        }
        if (finger >= 0)
        {
            speed = float.Lerp(speed, draggedDistance / Math.Max(time, .001f), .5f);
            draggedDistance = 0;
            return;
        }
        if (speed == 0) return;
        offset += speed * time;
        speed *= MathF.Exp(-Friction * time);
        if (Math.Abs(speed) < 20) speed = 0;
    }

    /// <summary>
    /// Scrolls by steps of the mouse wheel, or by fractions of a step from a
    /// touchpad. The length of a step doesn't depend on the height of the rows.
    /// </summary>
    public void ScrollByWheel(float steps)
    {
        float target = offset + wheelDistance - steps * WheelStep / TotalScale;
        wheelDistance = Math.Clamp(target, 0, MaxOffset) - offset;
    }

    protected internal override bool TakesOver(in Touch touch) =>
        MaxOffset > 0 && Math.Abs(GetScrollAxis(touch.Position - touch.Start)) > DragStart * TotalScale;

    protected internal override void OnTouch(in Touch touch)
    {
        float position = GetScrollAxis(touch.Position) / TotalScale;
        if (touch.Phase == TouchPhase.Down)
        {
            finger = touch.Id;
            lastPosition = position;
            speed = draggedDistance = wheelDistance = 0;
        }
        else if (touch.Id != finger) return;
        else if (touch.Phase == TouchPhase.Move)
        {
            draggedDistance += lastPosition - position;
            offset = Math.Clamp(offset + lastPosition - position, 0, MaxOffset);
            lastPosition = position;
        }
        else finger = -1;
    }
}
