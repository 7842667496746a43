namespace Velmora.Client.Match;

/// <summary>How the walking stick reacts to a touch.</summary>
public enum AnalogMode
{
    /// <summary>The base moves to the finger.</summary>
    Free,

    /// <summary>The base stays in place. The direction starts from the point that the finger has touched.</summary>
    SemiFixed,

    /// <summary>The base stays in place. The direction starts from the middle of the base.</summary>
    Fixed,
}

/// <summary>A stick for walking or moving the camera. The base of the walking stick can move to the finger.</summary>
public sealed class AnalogStick : UniversalButton
{
    const float MinArrowDeflection = .01f;

    /// <summary>
    /// Minimum distance for a full deflection of a stick without a base, in canvas units. If it were smaller, a short
    /// swipe would move the camera across the whole map.
    /// </summary>
    const float MinReach = 480;

    public Node? dpadInner;                             // the base of the walking stick
    public Node? dpadCosmetic;                          // the stick as it is drawn while no finger holds it
    public Widget? directionalPointer;                  // the arrow at the edge of the base
    public AnalogMode analogMode;

    /// <summary>The position of the base while no finger holds the stick.</summary>
    public Vector2 initialPos;

    /// <summary>The point from which the direction starts, in canvas units of the window.</summary>
    Vector2 origin;

    protected override void OnCreate()
    {
        isAimable = true;
        base.OnCreate();
        if (aimer != null) initialPos = aimer.Position;
        // The base also takes touches, because the player may have moved it out of the area of the stick's node.
        if (dpadInner is Widget stickBase) stickBase.Touched += Touch;
        Reset();
    }

    void Reset()
    {
        direction = Vector2.Zero;
        if (dpadCosmetic != null) dpadCosmetic.Visible = true;
        if (directionalPointer != null) directionalPointer.Visible = false;
    }

    public override void OnPointerDown(int id, Vector2 touchPosition)
    {
        if (state != ButtonState.Active) return;
        if (aimer != null)
        {
            float scale = aimer.Parent!.TotalScale;
            float radius = aimer.Size.X / 2 * AimerScale;
            var restCentre = aimer.Parent.Bounds.Position + aimer.Parent.LocalSize * aimer.Anchor * scale
                + (initialPos + aimer.Size * (new Vector2(.5f) - aimer.Pivot)) * scale;
            var newCentre = restCentre;
            if (analogMode == AnalogMode.Free)
            {
                // The base moves below a finger that is near. If the finger is farther away, only the edge reaches it.
                float distance = Vector2.Distance(touchPosition, restCentre);
                newCentre = distance < radius ? touchPosition
                    : touchPosition + (restCentre - touchPosition) / distance * radius;
                newCentre.Y = Math.Min(newCentre.Y, App.Stage.Root.Size.Y - radius);        // stays inside the window
            }
            aimer.Position = initialPos + (newCentre - restCentre) / scale;
            origin = analogMode switch
            {
                AnalogMode.Free => newCentre,
                AnalogMode.SemiFixed => touchPosition,
                _ => restCentre,
            };
            if (dpadCosmetic != null) dpadCosmetic.Visible = false;
        }
        else origin = touchPosition;
        base.OnPointerDown(id, touchPosition);
        // A fixed stick only moves when the finger does, wherever it has touched the stick.
        UpdateAiming(analogMode == AnalogMode.Fixed ? origin : touchPosition);
    }

    protected override void UpdateAiming(Vector2 touchPosition)
    {
        fingerPosition = touchPosition;
        if (aimer == null)
        {
            var offset = touchPosition - origin;
            float reach = Math.Max(Node.Bounds.Width, MinReach);
            direction = new Vector2(offset.X, -offset.Y) / Math.Max(reach, offset.Length());
            return;
        }
        float radius = aimer.Size.X / 2 * AimerScale;
        float knobRadius = (pointer?.Size.X ?? 0) / 2 * AimerScale;
        Aim(touchPosition - origin, radius - knobRadius, radius);
        if (directionalPointer == null) return;
        directionalPointer.Visible = direction.Length() > MinArrowDeflection;
        if (!directionalPointer.Visible) return;
        float angle = MathF.Atan2(-direction.Y, direction.X);
        directionalPointer.Rotation = angle * 180 / MathF.PI;
        var edge = new Vector2(MathF.Cos(angle), MathF.Sin(angle)) * aimer.Size.X * .46f;
        PlaceInAimer(directionalPointer, aimer.Size / 2 + edge);
    }

    public override void OnPointerUp(int id)
    {
        if (id != fingerId) return;
        base.OnPointerUp(id);
        if (aimer != null) aimer.Position = initialPos;
        Reset();
    }

    /// <summary>Releases the stick, whichever finger holds it.</summary>
    public void Release() => OnPointerUp(fingerId);
}
