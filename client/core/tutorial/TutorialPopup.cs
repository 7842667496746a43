namespace Velmora.Client.Core;

/// <summary>The window with the teacher and the text of a tutorial step.</summary>
public sealed class TutorialPopup : Popup
{
    /// <summary>How far the teacher sticks out over the upper left corner.</summary>
    static readonly Vector2 teacherOverhang = new(130, 46);

    float minHeight, margins;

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
        minHeight = Node.Size.Y;
        margins = Node.Size.Y - contentText.Size.Y;
    }

    public void SetStep(in TutorialStep step)
    {
        contentText.Text = MenuManager.Localization(step.text);
        contentText.Size.Y = Math.Max(minHeight - margins,
            contentText.GetSizeForText(contentText.Size with { Y = 1000 }).Y);
        Node.Size.Y = contentText.Size.Y + margins;
    }

    /// <summary>
    /// Returns a position between the middle of the screen and the target, next to the hole. All positions are relative
    /// to the middle of the screen.
    /// </summary>
    public Vector2 CalculatePopupPosition(Vector2 target, float holeWidth)
    {
        float distance = target.Length();
        var direction = distance > 1e-5f ? target / distance : Vector2.Zero;
        var limit = (Node.Parent!.LocalSize - Node.Size) / 2;
        float popupDistance = distance - holeWidth / 2 - Node.Size.Length() / 2;
        return Vector2.Clamp(direction * popupDistance, -limit, limit);
    }

    /// <summary>
    /// Returns the position nearest to <paramref name="preferredPosition"/> where neither the teacher nor the text
    /// covers one of the areas.
    /// </summary>
    public Vector2 FindFreePosition(Vector2 preferredPosition, ReadOnlySpan<Box> areas)
    {
        // The teacher sticks out at the upper left, so the covered area begins there.
        var size = Node.Size + teacherOverhang;
        var cornerOffset = Node.Size / 2 + teacherOverhang;
        var limit = (Node.Parent!.LocalSize - Node.Size) / 2;
        var bestPosition = preferredPosition;
        float minDistance = float.MaxValue;
        // Try the positions next to each edge of the areas.
        List<float> xs = [preferredPosition.X], ys = [preferredPosition.Y];
        foreach (var area in areas)
        {
            xs.AddRange([area.X - Node.Size.X / 2, area.Right + cornerOffset.X]);
            ys.AddRange([area.Y - Node.Size.Y / 2, area.Bottom + cornerOffset.Y]);
        }
        foreach (float x in xs)
            foreach (float y in ys)
            {
                var place = Vector2.Clamp(new(x, y), teacherOverhang - limit, limit);
                float distance = Vector2.DistanceSquared(place, preferredPosition);
                if (distance >= minDistance || CoversAny(new(place - cornerOffset, size), areas)) continue;
                (bestPosition, minDistance) = (place, distance);
            }
        return bestPosition;
    }

    static bool CoversAny(Box popupArea, ReadOnlySpan<Box> areas)
    {
        foreach (var box in areas)
            if (!popupArea.Intersect(box).IsEmpty) return true;
        return false;
    }
}
