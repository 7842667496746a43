namespace Velmora.Client.Core;

/// <summary>The window with the teacher and the text of a tutorial step.</summary>
public sealed class TutorialPopup : Popup
{
    /// <summary>How far the teacher sticks out over the upper left corner.</summary>
    static readonly Vector2 teacherOverhang = new(130, 46);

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
        PuppetNode.Replace(Node.Find<Widget>("teacher"), App.PuppetFiles.Get("puppets/diaosou"));
        (height, room) = (Node.Size.Y, Node.Size.Y - contentText.Size.Y);
    }

    public void SetStep(in TutorialStep step)
    {
        contentText.Text = MenuManager.Localization(step.text);
        contentText.Size.Y = Math.Max(height - room, contentText.SizeFor(contentText.Size with { Y = 1000 }).Y);
        Node.Size.Y = contentText.Size.Y + room;
    }

    /// <summary>
    /// Returns a position between the middle of the screen and the target, next to the hole. All positions are relative
    /// to the middle of the screen.
    /// </summary>
    public Vector2 CalculatePopupPosition(Vector2 target, float hole)
    {
        float away = target.Length();
        var direction = away > 1e-5f ? target / away : Vector2.Zero;
        var limit = (Node.Parent!.LocalSize - Node.Size) / 2;
        return Vector2.Clamp(direction * (away - hole / 2 - Node.Size.Length() / 2), -limit, limit);
    }

    /// <summary>
    /// Returns the position nearest to <paramref name="at"/> where neither the teacher nor the text covers any of these
    /// areas.
    /// </summary>
    public Vector2 Beside(Vector2 at, ReadOnlySpan<Box> areas)
    {
        var from = Node.Size / 2 + teacherOverhang;
        var size = Node.Size + teacherOverhang;
        var limit = (Node.Parent!.LocalSize - Node.Size) / 2;
        var best = at;
        float min = float.MaxValue;
        // Try the positions next to each edge of the areas, horizontally and vertically.
        for (int i = 0; i <= areas.Length * 2; i++)
            for (int j = 0; j <= areas.Length * 2; j++)
            {
                float x = i switch
                {
                    0 => at.X,
                    _ when i % 2 == 1 => areas[i / 2].X - Node.Size.X / 2,
                    _ => areas[i / 2 - 1].Right + from.X
                };
                float y = j switch
                {
                    0 => at.Y,
                    _ when j % 2 == 1 => areas[j / 2].Y - Node.Size.Y / 2,
                    _ => areas[j / 2 - 1].Bottom + from.Y
                };
                var place = Vector2.Clamp(new(x, y), teacherOverhang - limit, limit);
                float away = Vector2.DistanceSquared(place, at);
                if (away >= min || Hides(new(place - from, size), areas)) continue;
                (best, min) = (place, away);
            }
        return best;
    }

    static bool Hides(Box covered, ReadOnlySpan<Box> areas)
    {
        foreach (var box in areas)
            if (!covered.Intersect(box).IsEmpty) return true;
        return false;
    }
}
