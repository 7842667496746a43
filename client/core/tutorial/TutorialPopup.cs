namespace Velmora.Client.Core;

/// <summary>The teacher and his line.</summary>
public sealed class TutorialPopup : Popup
{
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
}
