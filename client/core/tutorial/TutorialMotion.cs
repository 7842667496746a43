using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>
/// The motion of the hole and of the teacher, driven by springs. All positions are relative to the middle of the
/// screen.
/// </summary>
public sealed partial class TutorialController
{
    const float OffScreen = 7000, ArrivalDistance = 100;

    /// <summary>Seconds for which the hole is squeezed when it begins to move to another target.</summary>
    const float size1Duration = .2f;

    Spring2 popupPlace = new(2.5f, .8f), maskPlace = new(2.5f), maskSize = new(3);
    Spring shade;

    /// <summary>When the hole began to move to the current target.</summary>
    double currentEndPositionChangeTime;

    /// <summary>Dims the screen, and starts the motion of the hole from above.</summary>
    void StartHoleMotion()
    {
        maskPlace.Value = new(0, -1000);
        maskSize.Value = new(200);
        popupPlace.Value = Vector2.Zero;
        if (!hole.Visible) shade = new(0, 3) { Target = 1 };
        hole.Visible = true;
    }

    void CloseHole() => hole.Opening = maskSize.Value = maskPlace.Value = Vector2.Zero;

    protected override void OnUpdate(float time)
    {
        if (tutorialState == State.Delaying && App.Time - delay > nextTime) ForceNext();
        if (tutorialState == State.FadingOut) FadeOut(time);
        else if (tutorialState == State.Playing) Play(time);
    }

    void FadeOut(float time)
    {
        hole.Opening = maskSize.Update(time, new(OffScreen));
        popup.Node.Position = popupPlace.Update(time, new(OffScreen, -OffScreen));
        if (Vector2.Distance(hole.Opening, new(OffScreen)) > ArrivalDistance) return;
        hole.Visible = false;
        popup.Hide();
        tutorialState = currentStep + 1 < steps.Length ? State.Inactive : State.Completed;
        if (IsTutorialComplete) TutorialEvents.Complete();
    }

    void Play(float time)
    {
        hole.Shade = shade.Update(time);
        if (currentTarget == null)
        {
            popup.Node.Position = popupPlace.Update(time,
                popup.FindFreePosition(Vector2.Zero, [.. AreasToKeepVisible().Select(MakeRelativeToMiddle)]));
            return;
        }
        var target = Measure(currentTarget);
        float holeWidth = Math.Max(target.Width, target.Height) * maskScale;
        bool isSqueezed = App.Time - currentEndPositionChangeTime < size1Duration;
        hole.RestWidth = holeWidth;
        hole.Middle = maskPlace.Update(time, target.Middle);
        hole.Opening = maskSize.Update(time, isSqueezed ? new(holeWidth * .3f, holeWidth * 2) : new(holeWidth));
        var preferredPosition = popup.CalculatePopupPosition(target.Middle, holeWidth);
        var holeArea = new Box(target.Middle - new Vector2(holeWidth / 2), new(holeWidth));
        Box[] areasToAvoid = [holeArea, .. AreasToKeepVisible().Select(MakeRelativeToMiddle)];
        popup.Node.Position = popupPlace.Update(time, popup.FindFreePosition(preferredPosition, areasToAvoid));
        (hiddenBtn.Position, hiddenBtn.Size) = (target.Middle, new(holeWidth));
    }

    Box Measure(Node target) => MakeRelativeToMiddle(target.Bounds);

    Box MakeRelativeToMiddle(Box place) => new(place.Position - Node.Bounds.Middle, place.Size);
}
