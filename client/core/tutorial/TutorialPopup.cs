namespace Velmora.Client.Core;

/// <summary>The teacher and his line.</summary>
public sealed class TutorialPopup : Popup
{
    /// <summary>So far the teacher stands out over the upper left corner.</summary>
    static readonly Vector2 teacher = new(130, 46);

    float height, room;

    public Widget contentText { get; private set; } = null!;
    public AnimatedButton nextBtn { get; private set; } = null!;
    public Widget closeBtn { get; private set; } = null!;
    public event Action? OnClickNext;

    protected override void OnCreate()
    {
        base.OnCreate();
        contentText = Node.Find<Widget>("contentText");
        closeBtn = Node.Find<Widget>("closeBtn");
        nextBtn = Node.Find("nextBtn").Attach(new AnimatedButton { clickSound = "ui/CommonButtonClick" });
        nextBtn.onClick += () => OnClickNext?.Invoke();
        Figure.InPlaceOf(Node.Find<Widget>("teacher"), App.Looks.Get("puppets/diaosou"));
        (height, room) = (Node.Size.Y, Node.Size.Y - contentText.Size.Y);
    }

    public void SetStep(in TutorialStep step)
    {
        contentText.Text = MenuManager.Localization(step.text);
        contentText.Size.Y = Math.Max(height - room, contentText.SizeFor(contentText.Size with { Y = 1000 }).Y);
        Node.Size.Y = contentText.Size.Y + room;
    }

    /// <summary>On the line from the middle of the screen to the target, clear of the hole round it. Places are counted from the middle.</summary>
    public Vector2 CalculatePopupPosition(Vector2 target, float hole)
    {
        float away = target.Length();
        var way = away > 1e-5f ? target / away : Vector2.Zero;
        var limit = (Node.Parent!.Inner - Node.Size) / 2;
        return Vector2.Clamp(way * (away - hole / 2 - Node.Size.Length() / 2), -limit, limit);
    }

    /// <summary>The nearest place to this one where neither he nor his line hides any of these.</summary>
    public Vector2 Beside(Vector2 at, ReadOnlySpan<Box> seen)
    {
        var (from, size, limit) = (Node.Size / 2 + teacher, Node.Size + teacher, (Node.Parent!.Inner - Node.Size) / 2);
        var best = at;
        float least = float.MaxValue;
        // Just beside an edge of one of them, in each direction.
        for (int i = 0; i <= seen.Length * 2; i++)
            for (int j = 0; j <= seen.Length * 2; j++)
            {
                float x = i == 0 ? at.X : i % 2 == 1 ? seen[i / 2].X - Node.Size.X / 2 : seen[i / 2 - 1].Right + from.X;
                float y = j == 0 ? at.Y : j % 2 == 1 ? seen[j / 2].Y - Node.Size.Y / 2 : seen[j / 2 - 1].Bottom + from.Y;
                var place = Vector2.Clamp(new(x, y), teacher - limit, limit);
                float away = Vector2.DistanceSquared(place, at);
                if (away >= least || Hides(new(place - from, size), seen)) continue;
                (best, least) = (place, away);
            }
        return best;
    }

    static bool Hides(Box covered, ReadOnlySpan<Box> seen)
    {
        foreach (var box in seen)
            if (!covered.Meet(box).IsEmpty) return true;
        return false;
    }
}
