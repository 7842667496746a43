using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Plays several clips one after another. Each has its own duration in seconds.</summary>
[PartnerApi]
public sealed class ItemSwitchAnimation : LookComponent
{
    public string[] animNames = [];
    public float[] animTimes = [];

    int index;                                          // index of the next clip
    float time;                                         // seconds until the next clip

    protected override void Begin()
    {
        index = 0;
        time = 0;
        PlayNextClip();
    }

    protected override void End() => time = 0;

    void PlayNextClip()
    {
        if (index >= Math.Min(animNames.Length, animTimes.Length)) return;
        View.ClipPlayer!.Play(animNames[index]);
        time = animTimes[index];
        index++;
    }

    protected override void OnUpdate(float seconds)
    {
        if (time <= 0) return;
        time -= seconds;
        if (time <= 0) PlayNextClip();
    }
}

/// <summary>Plays another clip when the object has caught a unit.</summary>
public sealed class ItemSwitchImage : LookComponent
{
    /// <summary>Name of the other clip.</summary>
    public string animName = "";

    internal static void Subscribe(UnitEvents events) =>
        events.Route<ItemSwitchImage, EventSwitchImage>(e => e.Owner,
            (component, _) => component.View.ClipPlayer!.Play(component.animName));
}

/// <summary>
/// Mirrors a drawing that points right, if its skill is aimed to the left. If a unit carries the object, the drawing
/// faces in the unit's direction.
/// </summary>
public sealed unsafe class ItemSyncDirectionX : LookComponent
{
    protected override void Begin()
    {
        if (Item != null && Item->FireDirection.X != 0)
            View.Stretch.X = Item->FireDirection.X > 0 == View.World.IsMirrored ? -1 : 1;
    }

    protected override void OnUpdate(float time)
    {
        if (View.Carrier is { } unit) View.Stretch.X = unit.FaceRight == View.World.IsMirrored ? -1 : 1;
    }
}
